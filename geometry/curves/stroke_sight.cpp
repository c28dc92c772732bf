#include "geometry/curves/stroke_sight.h"

#include <algorithm>

// How far along a segment in space lies what is seen at a share of it.
static float inSpace(float share, float z0, float z1) { return (share / z1) / ((1 - share) / z0 + share / z1); }

StrokeVertex StrokeSight::seenIn(const RibbonPlane& plane, const StrokeVertex& v) const {
  if (!style_.facesEye) return v;
  const Vec3f p = plane.p + seenIn(plane, v.p - plane.p);
  const float size = style_.perspective ? p.z / std::min(v.p.z, -view_.def.near) : 1;  // the pattern grows with it
  return {p, v.u * size, v.v * size, v.q * size};
}

StrokeVertex StrokeSight::between(const StrokeVertex& from, const StrokeVertex& to, float share) const {
  return mix(from, to, style_.perspective ? inSpace(share, from.p.z, to.p.z) : share);
}

bool StrokeSight::cross(Vec3f a0, Vec3f a1, Vec3f b0, Vec3f b1, float& t, float& s) const {
  const auto seen = [&](Vec3f p) { return style_.perspective ? Vec2f{p.x / p.z, p.y / p.z} : Vec2f{p.x, p.y}; };
  const Vec2f a = seen(a1) - seen(a0), b = seen(b1) - seen(b0), between = seen(b0) - seen(a0);
  float divisor = ::cross(a, b), forT = ::cross(between, b), forS = ::cross(between, a);
  if (divisor < 0) divisor = -divisor, forT = -forT, forS = -forS;
  const auto share = [divisor](float x) { return !(x > 0) ? 0 : x >= divisor ? 1 : x / divisor; };
  t = share(forT), s = share(forS);
  const bool inside = t > 0 && t < 1 && s > 0 && s < 1;
  if (style_.perspective) t = inSpace(t, a0.z, a1.z), s = inSpace(s, b0.z, b1.z);
  return inside;
}

void StrokeSight::unite(StrokeVertex& a, StrokeVertex& b) const {
  const Vec3f place = (a.p + b.p) * 0.5f;
  for (StrokeVertex* const end : {&a, &b})
    end->p = style_.perspective ? place * (end->p.z / place.z) : Vec3f{place.x, place.y, end->p.z};
}

float StrokeSight::halfPixel2(float z) const {
  z = std::min(z, -view_.def.near);
  return style_.perspective ? view_.pixelTol[3] * z * z : view_.pixelTol[1];
}
