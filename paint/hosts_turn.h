// The host, asked amid the paint or export of a view.
#pragma once

#include <cstdint>

#include "base/restore.h"
#include "view/view.h"

// While it lives, what the host does is neither for the viewlet nor for the layer that is being painted.
class HostsTurn {
 public:
  explicit HostsTurn(RDView& painted);
  ~HostsTurn() { enterLayer(layer_); }
  HostsTurn(const HostsTurn&) = delete;
  HostsTurn& operator=(const HostsTurn&) = delete;

 private:
  void enterLayer(int32_t layer);

  const Restore<RDView*> viewlet_;
  RDDrawContext& context_;
  const int32_t layer_;
};
