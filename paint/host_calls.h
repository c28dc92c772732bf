// Between an export and its host, which is called only for what it needs: looks where something has them, and paths
// that follow each other at once. Fills in the colour of the paper are needed only where something lies below them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "displaylist/cache.h"
#include "draw/view_record.h"
#include "paint/page_ink.h"

class HostCalls {
 public:
  // While it lives, the calls of this view's export come here. The page has this size in pixels.
  HostCalls(RDView& view, Vec2f page);
  ~HostCalls();
  HostCalls(const HostCalls&) = delete;
  HostCalls& operator=(const HostCalls&) = delete;

  std::optional<uint32_t> paper;  // the colour of fills that do nothing but hide
  PageInk ink;

  // Sends the last path.
  void finish() { sendPath(); }

 private:
  using Path = ExportCallbacks::Path ExportCallbacks::*;

  template <Path kind>
  static void receive(int32_t count, const uint8_t* ops, const float* points, int32_t id);
  void add(Path kind, std::span<const uint8_t> ops, const float* points, int32_t id);
  void append(Path kind, std::span<const uint8_t> ops, std::span<const float> points, int32_t id);
  void sendPath();
  // What something has.
  void sendLooks();
  template <class Function, class... Arguments>
  auto ask(Function function, Arguments... arguments);

  static HostCalls* current;

  const DeletionsWait deletionsWait_;
  HostCalls* const outer_;  // of an export that a callback has begun
  RDView& view_;
  const ExportCallbacks host_;
  std::optional<ExportLooks> looks_, told_;  // that are new, and those that the host has
  // The path that waits.
  Path kind_ = nullptr;
  int32_t id_ = 0;
  std::vector<uint8_t> ops_;
  std::vector<float> points_;
};
