#include "paint/hosts_turn.h"

#include "draw/depth_range.h"

HostsTurn::HostsTurn(RDView& painted)
    : viewlet_((painted.parent ? painted.parent : &painted)->currentViewlet, nullptr),
      context_(painted.drawContext),
      layer_(context_.depthOffset) {
  enterLayer(0);
}

void HostsTurn::enterLayer(int32_t layer) {
  context_.depthOffset = layer;
  if (layer_ && !context_.vectorMode) applyDepthOffset(context_);
}
