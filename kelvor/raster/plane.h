// How values run along edges and spans: on the screen, in perspective, and for corners that were never divided.
#pragma once

#include <cmath>

#include "base/vec.h"
#include "kelvor/raster/convert.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

// Equal ends give their value: an upright edge stays upright, and flat faces of one depth do not shine through each
// other.
inline float between(float from, float to, float t) { return from == to ? from : from * (1 - t) + to * t; }

// Raster coordinates from x, y and w.
template <class Viewport>
Vec3f divided(const Viewport& v, float x, float y, float w) {
  return {onGrid(v.halfWidth * x / w + v.centreX), onGrid(v.halfHeight * y / w + v.centreY), v.depthScale / w};
}
// Far enough from the eye, and near enough to the view, for floats to be exact there.
inline bool isBeforeEye(const Vec3f& onRaster) { return onRaster.z > 0 && onRaster.z <= 2; }
inline bool isExact(const Vec3f& onRaster) {
  return isBeforeEye(onRaster) && std::abs(onRaster.x) <= 16384 && std::abs(onRaster.y) <= 16384;
}

// A point between a and b: the share of b on the screen and in space, and its depth.
struct Place {
  float t, inSpace, z;
};
struct Screen {
  const KelvorDrawState& s;
  static Place place(float from, float at, float factor, float za, float zb) {
    const float t = (at - from) * factor;
    return {t, t, between(za, zb, t)};
  }
  // Of an edge, for all its rows.
  static float factor(const Corner& a, const Corner& b) { return 1 / (b.y - a.y); }
  Place down(const Corner& a, const Corner& b, int row, float factor) const {
    return place(a.y, row, factor, a.z, b.z);
  }
  Place across(const Corner& a, const Corner& b, int column) const {
    return place(a.x, column, 1 / (b.x - a.x), a.z, b.z);
  }
  int column(const Corner& p) const { return snap(p.x, s.clip.left, s.clip.right); }
};
struct Perspective : Screen {
  Place down(const Corner& a, const Corner& b, int row, float factor) const {
    Place p = Screen::down(a, b, row, factor);
    p.inSpace = b.z * p.t / p.z;
    return p;
  }
  Place across(const Corner& a, const Corner& b, int column) const {
    Place p = Screen::across(a, b, column);
    p.inSpace = p.t * b.z * (1 / p.z);
    return p;
  }
};
struct Clipped {  // corners hold x, y and w, so every share is exact
  const KelvorDrawState& s;
  Place place(float from, float to, float at, float half, float wa, float wb) const {
    const float k = 1 / half, p = at * (wa * k) - from, q = (to - from) - at * ((wb - wa) * k);
    const float t = p == 0 || q == 0 ? 0 : p / q;
    return {t, t, between(wa, wb, t)};
  }
  static float factor(const Corner&, const Corner&) { return 0; }
  Place down(const Corner& a, const Corner& b, int row, float) const {
    return place(a.y, b.y, row - s.centreY, s.halfHeight, a.z, b.z);
  }
  Place across(const Corner& a, const Corner& b, int column) const {
    Place p = place(a.x, b.x, column - s.centreX, s.halfWidth, a.z, b.z);
    p.z = s.depthScale / p.z;
    return p;
  }
  int column(const Corner& p) const {
    return p.x <= -p.z  ? s.clip.left
           : p.x >= p.z ? s.clip.right
                        : snap(p.x / p.z * s.halfWidth + s.centreX, s.clip.left, s.clip.right);
  }
  // Whether faces that are not cut can have this side. Then its columns are found as theirs, or pixels would stay free
  // between them.
  bool isOnScreen(const Corner& a, const Corner& b, Corner (&ends)[2]) const {
    const Vec3f p = divided(s, a.x, a.y, a.z), q = divided(s, b.x, b.y, b.z);
    ends[0] = {p.x, p.y, p.z, {}, {}, {}}, ends[1] = {q.x, q.y, q.z, {}, {}, {}};
    return isExact(p) && isExact(q);
  }
};

}  // namespace kelvor
