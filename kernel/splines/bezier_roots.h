// Where a Bezier segment meets planes, lines, points and other segments. What lies in a plane is given by its
// coordinates there: z does not count. Tolerances are squared distances.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "kernel/splines/bezier.h"

// Parameters from 0 to 1, in increasing order.
class BezierParameters {
 public:
  size_t size() const { return count_; }
  bool empty() const { return count_ == 0; }
  const float* begin() const { return values_.data(); }
  const float* end() const { return values_.data() + count_; }
  float operator[](size_t i) const { return values_[i]; }
  // Drops what does not fit, and what is not above the last one.
  void add(float t);

 private:
  std::array<float, maxBezierDegree + 1> values_;
  size_t count_ = 0;
};

// Where the Bezier polynomial of these coefficients is zero; with weights, that of their products.
BezierParameters bezierRoots(std::span<const float> coefficients, const float* weights = nullptr);

// Control points on a plane and on its sides; a segment that does not cross the plane counts whole on one side.
struct PlaneSides {
  size_t on = 0, positive = 0, negative = 0;
};
// Where dot(normal, p) = d. Adds the control points to `sides`.
BezierParameters intersectPlane(const BezierSeg& segment, Vec3f normal, float d, PlaneSides& sides);

// Where the segment crosses or touches the straight one from a to b.
BezierParameters intersectSegment(const BezierSeg& segment, Vec2f a, Vec2f b, float toleranceSq);

// A parameter whose point lies within the tolerance of p.
std::optional<float> findPointParameter(const BezierSeg& segment, Vec2f p, float toleranceSq);

// Where two segments cross or touch, ends included, in the order of the first one's parameter. Of a stretch that they
// have in common, its two ends.
struct CurveCrossing {
  float first, second;  // the parameters
};
std::vector<CurveCrossing> intersectCurve(const BezierSeg& first, const BezierSeg& second, float toleranceSq);
