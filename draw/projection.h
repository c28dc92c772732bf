// Between a view, its projection and the pixels of its window.
#pragma once

#include <algorithm>
#include <cstdint>

#include "draw/render_state.h"

// Pixels and sizes in pixels lie within this, so that a few of them can be added up.
constexpr int32_t farPixel = 1 << 29;
// A number of the host as a pixel: cut toward zero and held in range; NaN is 0.
inline int32_t toPixel(double value) {
  return value > -farPixel ? int32_t(std::min<double>(value, farPixel)) : value <= -farPixel ? -farPixel : 0;
}

// The full view's planes, for restoreViewBounds.
inline void savePlanes(RDRenderState& state) {
  std::copy_n(state.planes, 6, state.savedPlanes);
  state.sidePlaneRect = state.viewport;
}

// Between paints, once the viewport has another size: a parallel view has room for a pixel's size before its front and
// behind its back.
void followViewport(RDRenderState& state);
void updateProjection(RDRenderState& state);
// Brings what is drawn nearer by less than can be seen: it lies over its like, whose depths are rounded otherwise.
void drawOverItself(RDRenderState& state);
// Pixels as units, for screen-aligned drawing.
void updatePixelProjection(RDRenderState& state);

// A point of the view's box, given by the parts of it that lie on the left and above.
inline Vec2d boxPoint(const ViewDefinition& def, Vec2f part) {
  const auto between = [](double a, double b, double t) { return a * (1 - t) + b * t; };
  return {between(def.xMin, def.xMax, part.x), between(def.yMax, def.yMin, part.y)};
}

// Turns a place in the view, as its pixels are turned on a plot: in a viewlet units need not be as high as wide there.
template <class T>
Vec2<T> turnedInView(const RDRenderState& state, const float (&matrix)[4], Vec2<T> p) {
  const T height = T(state.pixelsPerUnit[1]) / T(state.pixelsPerUnit[0]);
  p = turned(matrix, Vec2<T>{p.x, p.y * height});
  return {p.x, p.y / height};
}

// What of an area of the window lies in the view's box, which may be turned on a plot.
Rect clipToBox(const RDRenderState& state, const Rect& area);
// The outline of that part, in pixels. Below three corners there is none.
std::vector<Vec2d> seenBox(const RDRenderState& state, const Rect& area);
// The box around a rectangle that one of the matrices of a turned plot turns around the viewport's middle.
Rect boxOfTurned(const RDRenderState& state, const float (&matrix)[4], const Rect& r);
// So many pixels to the right and up it is painted aside, because pixels are seen at their upper left corner: so it has
// the very pixels of an upright one.
Vec2f asideOfTurned(const RDRenderState& state);
// The way from there to the middle of a pixel, to the right and down.
Vec2f intoPixel(const RDRenderState& state);
