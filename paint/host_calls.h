// Between an export and its host, which is called only for what it needs: looks where something has them, and paths
// that follow each other at once.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "displaylist/cache.h"
#include "draw/render_state.h"

class HostCalls {
 public:
  // While it lives, the calls come here.
  explicit HostCalls(ExportCallbacks& exports);
  ~HostCalls();
  HostCalls(const HostCalls&) = delete;
  HostCalls& operator=(const HostCalls&) = delete;

  // Sends the last path.
  void finish() { sendPath(); }

 private:
  using Path = ExportCallbacks::Path ExportCallbacks::*;

  template <Path kind>
  static void receive(int32_t count, const uint8_t* ops, const float* points, int32_t id);
  void add(Path kind, int32_t count, const uint8_t* ops, const float* points, int32_t id);
  void sendPath();
  // What something of an element has.
  void sendLooks(int32_t id);

  static HostCalls* current;

  const DeletionsWait deletionsWait_;
  HostCalls* const outer_;  // of an export that a callback has begun
  ExportCallbacks& exports_;
  const ExportCallbacks host_;
  std::optional<ExportLooks> looks_, told_;  // that are new, and those that the host has
  int32_t toldId_ = 0;                       // the element for which it has them
  // The path that waits.
  Path kind_ = nullptr;
  int32_t id_ = 0;
  std::vector<uint8_t> ops_;
  std::vector<float> points_;
};
