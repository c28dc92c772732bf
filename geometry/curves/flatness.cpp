#include "geometry/curves/flatness.h"

#include <algorithm>

bool isOutsideView(const RDRenderState& view, std::span<const Vec3f> points, const ViewMargin& margin) {
  return isBeyondPlane(view.planes, points, margin);
}

bool isFlatInView(const RDRenderState& view, const BezierSeg& piece) {
  const auto [degree, p, weights] = piece;
  const Vec3f chord = p[degree] - p[0], middle = (p[0] + p[degree]) * 0.5f;
  const float depth = std::max(view.def.near, -middle.z);
  const float tolerance = view.def.perspective ? view.pixelTol[3] * depth * depth : view.pixelTol[1];
  const float length2 = dot(chord, chord);
  for (size_t i = 1; i < degree; ++i) {
    Vec3f off = p[i] - middle;
    if (length2 >= tolerance) {
      const float s = dot(p[i] - p[0], chord) / length2;
      if (!(s >= 0 && s <= 1)) return false;
      off = p[i] - p[0] - chord * s;
    }
    if (!(dot(off, off) <= tolerance)) return false;
  }
  return true;
}
