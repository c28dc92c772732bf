#include "geometry/shapes/ellipse.h"

#include <algorithm>
#include <numbers>

#include "base/arcs.h"
#include "geometry/shapes/texture_frame.h"

ArcRegion::ArcRegion(Vec3f centre, Vec3f axisA, Vec3f axisB, const StoredPoints& given, size_t controlCount,
                     float oddWeight, bool clockwise, bool withChord) {
  const size_t arcs = std::min(controlCount / 2, size_t(4));
  normal = normalized(cross(axisA, axisB) * (clockwise ? -1.0f : 1.0f));
  frame = ellipseFrame(centre, axisA, axisB);
  points = given;
  count = uint32_t(controlCount + withChord);
  for (size_t i = 0; i < weights_.size(); ++i) weights_[i] = i % 2 ? oddWeight : 1;
  weights = {weights_.data(), count};
  for (size_t i = 0; i < arcs; ++i) pieces_[i] = {int32_t(2 * i), int32_t(2 * i), 3};
  pieces_[arcs] = {int32_t(2 * arcs), -1, 2 | CurvePiece::Straight | CurvePiece::OutlineOnly};
  pieces_[0].word |= CurvePiece::NewRegion;
  pieces = {pieces_.data(), arcs + withChord};
  // A fan over the ends of the arcs.
  size_t n = 0;
  for (size_t i = 2; i <= arcs; ++i)
    for (const size_t corner : {size_t(0), 2 * i - 2, 2 * i}) indices_[n++] = uint16_t(corner);
  group_ = {TriFaceGroup::Triangles, uint16_t(n), indices_.data(), 0, uint32_t(2 * arcs)};
  if (n) groups = {&group_, 1};
}

EllipseRegion::EllipseRegion(Vec3f centre, Vec3f axisA, Vec3f axisB)
    : ArcRegion(centre, axisA, axisB, {points_.data()}, 9, float(std::numbers::sqrt2 / 2)) {
  std::array<float, 9> ownWeights;
  computeArcControlPoints(centre, axisA, axisB, 0.0f, float(2 * std::numbers::pi), 9, points_.data(),
                          ownWeights.data());
  points_[8] = points_[0];
  fill = 1;
}
