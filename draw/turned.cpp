// Areas of the window on plots, where a view may be drawn turned around the middle of its viewport.

#include <algorithm>
#include <cmath>
#include <vector>

#include "draw/projection.h"

namespace {

// What of a convex outline lies on one side of a limit of x or y: above it for a side of 1, below it for -1.
std::vector<Vec2d> cut(const std::vector<Vec2d>& outline, double Vec2d::*axis, double limit, double side) {
  std::vector<Vec2d> kept;
  for (size_t i = 0; i < outline.size(); ++i) {
    const Vec2d a = outline[i], b = outline[(i + 1) % outline.size()];
    const double da = side * (a.*axis - limit), db = side * (b.*axis - limit);
    if (da >= 0) kept.push_back(a);
    if ((da >= 0) != (db >= 0)) kept.push_back(a + (b - a) * (da / (da - db)));
  }
  return kept;
}

struct Bounds {
  Vec2d low{HUGE_VAL, HUGE_VAL}, high{-HUGE_VAL, -HUGE_VAL};

  void add(Vec2d p) {
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  // The pixels that it touches, by more than rounding errors on a large page.
  Rect pixels() const {
    constexpr double least = 1.0 / 64;
    const int32_t x = toPixel(std::floor(low.x + least)), y = toPixel(std::floor(low.y + least));
    return {x, y, toPixel(std::ceil(high.x - least)) - x, toPixel(std::ceil(high.y - least)) - y};
  }
};

}  // namespace

Rect boxOfTurned(const RDRenderState& state, const float (&matrix)[4], const Rect& r) {
  const Rect& v = state.viewport;
  const Vec2f centre{float(v.x) + float(v.w) / 2, float(v.y) + float(v.h) / 2};
  const Vec2f from{float(r.x), float(r.y)}, to{from.x + float(r.w), from.y + float(r.h)};
  Bounds box;
  for (const Vec2f corner : {from, {to.x, from.y}, to, {from.x, to.y}}) {
    const Vec2f offset = corner - centre, moved = turned(matrix, Vec2f{offset.x, -offset.y});
    box.add({centre.x + moved.x, centre.y - moved.y});
  }
  return box.pixels();
}

std::vector<Vec2d> seenBox(const RDRenderState& state, const Rect& area) {
  const ViewDefinition& def = state.def;
  const Rect& v = state.viewport;
  const double sx = state.pixelsPerUnit[0], sy = state.pixelsPerUnit[1];
  const Vec2d middle{(double(def.xMin) + def.xMax) / 2, (double(def.yMin) + def.yMax) / 2};
  const auto turn = [&](const float(&matrix)[4], Vec2d p) {
    return state.plotRotated ? middle + turnedInView(state, matrix, p - middle) : p;
  };
  const auto seen = [&](int32_t x, int32_t y) {
    return turn(state.plotInverse, {(x - v.x) / sx + def.xMin, def.yMax - (y - v.y) / sy});
  };
  const int32_t right = area.x + area.w, bottom = area.y + area.h;
  std::vector<Vec2d> outline = {seen(area.x, area.y), seen(right, area.y), seen(right, bottom), seen(area.x, bottom)};
  const Vec2d from = boxPoint(def, state.seen.from), to = boxPoint(def, state.seen.to);
  outline = cut(outline, &Vec2d::x, from.x, 1);
  outline = cut(outline, &Vec2d::x, to.x, -1);
  outline = cut(outline, &Vec2d::y, to.y, 1);
  outline = cut(outline, &Vec2d::y, from.y, -1);
  for (Vec2d& corner : outline) {
    const Vec2d p = turn(state.plotMatrix, corner);
    corner = {(p.x - def.xMin) * sx + v.x, (def.yMax - p.y) * sy + v.y};
  }
  return outline;
}

Rect clipToBox(const RDRenderState& state, const Rect& area) {
  const std::vector<Vec2d> outline = seenBox(state, area);
  if (outline.size() < 3) return {};
  Bounds box;
  for (const Vec2d& corner : outline) box.add(corner);
  return intersection(area, box.pixels());
}
