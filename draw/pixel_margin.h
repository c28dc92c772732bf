// How far beyond the view box so many pixels reach.
#pragma once

#include "base/clip_params.h"
#include "draw/render_state.h"

inline ViewMargin pixelMargin(const RDRenderState& view, float pixels) {
  const float margin = pixels / view.pixelsPerUnit[0];
  if (!view.def.perspective) return {margin};
  const float perDepth = margin / view.def.distance;
  return {perDepth * view.def.near, perDepth};
}
