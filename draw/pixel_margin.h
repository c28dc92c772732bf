// How far beyond the view box so many pixels reach.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>

#include "base/clip_params.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/render_state.h"

// The longer side of a pixel: they need not be square.
inline float pixelSize(const RDRenderState& view) { return 1 / std::min(view.pixelsPerUnit[0], view.pixelsPerUnit[1]); }

// The whole view, with so many pixels beside it.
inline std::array<Plane, 6> viewAndAround(const RDRenderState& view, float pixels) {
  std::array<Plane, 6> planes;
  std::copy_n(view.savedPlanes, planes.size(), planes.begin());
  for (size_t k = 0; k < 4; ++k) {
    Plane& side = planes[k];
    const float margin = pixels / view.pixelsPerUnit[k / 2];
    if (view.def.perspective)
      side.normal.z -= margin / view.def.distance * std::abs(side.normal[k / 2]);
    else
      side.point -= side.normal * margin;
  }
  return planes;
}

inline ViewMargin pixelMargin(const RDRenderState& view, float pixels) {
  const float margin = pixels / view.pixelsPerUnit[0], heights = view.pixelsPerUnit[0] / view.pixelsPerUnit[1];
  if (!view.def.perspective) return {margin, 0, heights};
  const float perDepth = margin / view.def.distance;
  return {perDepth * view.def.near, perDepth, heights};
}

// How far beyond the view box the middle of a line, or of a face's edge, can lie while its border is seen.
inline ViewMargin lineMargin(const RDDrawContext& context) {
  return pixelMargin(*context.renderState, std::max(context.halfWidth(), halfEdgeWidth(context)) + 0.5f);
}
