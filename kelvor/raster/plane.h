// How values run along edges and spans: on the screen, in perspective, and for corners that were never divided.
#pragma once

#include "kelvor/raster/convert.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

// Equal ends give their value: an upright edge stays upright, and flat faces of one depth do not shine through each
// other.
inline float between(float from, float to, float t) { return from == to ? from : from * (1 - t) + to * t; }

// A point between a and b: the share of b on the screen, in lit colours, in texture coordinates; and its depth.
struct Place {
  float t, colour, texture, z;
};
struct Screen {
  const KelvorDrawState& s;
  bool outside;
  static Place place(float from, float at, float factor, float za, float zb) {
    const float t = (at - from) * factor;
    return {t, t, t, between(za, zb, t)};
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
struct Perspective : Screen {  // a texture runs evenly in space, not on the screen
  Place down(const Corner& a, const Corner& b, int row, float factor) const {
    Place p = Screen::down(a, b, row, factor);
    p.texture = b.z * p.t / p.z;
    if (outside) p.colour = p.texture;
    return p;
  }
  Place across(const Corner& a, const Corner& b, int column) const {
    Place p = Screen::across(a, b, column);
    p.texture = p.t * b.z * (1 / p.z);
    if (outside) p.colour = p.texture;
    return p;
  }
};
struct Clipped {  // corners hold x, y and w, so every share is exact
  const KelvorDrawState& s;
  bool outside;
  Place place(float from, float to, float at, float half, float wa, float wb) const {
    const float k = 1 / half, p = at * (wa * k) - from, q = (to - from) - at * ((wb - wa) * k);
    const float t = p == 0 || q == 0 ? 0 : p / q, w = between(wa, wb, t);
    return {t, outside ? t : wb * t / w, t, w};  // lit colours run as on the other planes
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
};

}  // namespace kelvor
