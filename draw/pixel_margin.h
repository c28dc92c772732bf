// How far beyond the view box so many pixels reach.
#pragma once

#include <algorithm>

#include "base/clip_params.h"
#include "draw/render_state.h"

// The longer side of a pixel: they need not be square.
inline float pixelSize(const RDRenderState& view) { return 1 / std::min(view.pixelsPerUnit[0], view.pixelsPerUnit[1]); }

inline ViewMargin pixelMargin(const RDRenderState& view, float pixels) {
  const float margin = pixels / view.pixelsPerUnit[0], heights = view.pixelsPerUnit[0] / view.pixelsPerUnit[1];
  if (!view.def.perspective) return {margin, 0, heights};
  const float perDepth = margin / view.def.distance;
  return {perDepth * view.def.near, perDepth, heights};
}
