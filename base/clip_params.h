// Where a segment crosses the six planes of a view box: outcodes, and what part of the segment lies inside.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <type_traits>

#include "base/vec.h"

// What widens a view box on every side. Where the view grows with depth, so can the margin of the first four planes.
struct ViewMargin {
  float everywhere = 0, perDepth = 0;
  float heights = 1;  // as a part of it at the top and at the bottom, where pixels are not square
  template <class T>
  T at(uint32_t plane, const Vec3<T>& p) const {
    const T margin = plane < 4 ? everywhere - perDepth * p.z : everywhere;
    return plane == 2 || plane == 3 ? margin * heights : margin;
  }
  ViewMargin operator*(float s) const { return {everywhere * s, perDepth * s, heights}; }
  ViewMargin operator+(const ViewMargin& o) const {
    return {everywhere + o.everywhere, perDepth + o.perDepth, std::max(heights, o.heights)};
  }
};

// The signed distance of a point in view coordinates to a plane of the render state, positive inside. Those are right,
// left, top, bottom, near and far.
template <class T>
T viewBoxDistance(const Plane* planes, uint32_t k, const Vec3<T>& p, const ViewMargin& margin) {
  return dot(p - to<T>(planes[k].point), to<T>(planes[k].normal)) + margin.at(k, p);
}

// Whether all points lie beyond one plane.
inline bool isBeyondPlane(std::span<const Plane> planes, std::span<const Vec3f> points, const ViewMargin& margin = {}) {
  for (uint32_t k = 0; k < planes.size(); ++k)
    if (std::ranges::all_of(points, [&](Vec3f p) { return viewBoxDistance(planes.data(), k, p, margin) < 0; }))
      return true;
  return false;
}

// Writes the distances to all six planes. Bit k of the result is set when distance k is negative.
template <class T>
uint32_t viewBoxOutcode(const Plane* planes, const std::type_identity_t<Vec3<T>>& p, T* distances,
                        const ViewMargin& margin = {}) {
  uint32_t code = 0;
  for (uint32_t k = 0; k < 6; ++k) {
    distances[k] = viewBoxDistance<T>(planes, k, p, margin);
    if (distances[k] < 0) code |= 1u << k;
  }
  return code;
}

// The part of a segment a-b that lies inside, from b + a (a - b) to a + b (b - a).
template <class T>
struct CutParams {
  bool inside = true;  // false: no part is
  T a = 1, b = 1;
  explicit operator bool() const { return inside; }
};
using SegmentCut = CutParams<float>;

// Callers drop a segment whose two outcodes share a bit before they ask.
template <class T>
CutParams<T> cutSegment(uint32_t codeA, const T* distancesA, uint32_t codeB, const T* distancesB) {
  CutParams<T> cut;
  for (uint32_t k = 0; (codeA | codeB) >> k; ++k) {
    if (!((codeA | codeB) >> k & 1)) continue;
    const T da = distancesA[k], db = distancesB[k];
    if (codeA >> k & 1)
      cut.a = std::min(cut.a, db / (db - da));
    else
      cut.b = std::min(cut.b, da / (da - db));
    if (cut.a + cut.b <= 1) return {false, cut.a, cut.b};
  }
  return cut;
}
