// Elliptical arcs as rational quadratic pieces.
#pragma once

#include <cmath>
#include <cstddef>

#include "base/rings.h"
#include "base/vec.h"

// n control points and weights (n odd, at least 3) of the arc centre + a cos(t) + b sin(t) from `start` over `sweep`.
// Even points lie on the arc with weight 1; odd ones are the middle control points of pieces that span two steps.
template <class T>
void computeArcControlPoints(const Vec3<T>& centre, const Vec3<T>& a, const Vec3<T>& b, T start, T sweep, size_t n,
                             Vec3<T>* points, T* weights) {
  if (n < 2) return;
  const T step = sweep / T(n - 1), c = std::cos(std::abs(step));
  const T scale[] = {1, 1 / c}, weight[] = {1, c};
  for (size_t i = 0; i < n; ++i) {
    const T angle = start + T(i) * step, s = scale[i % 2];
    points[i] = centre + a * (std::cos(angle) * s) + b * (std::sin(angle) * s);
    weights[i] = weight[i % 2];
  }
}

// What a rational quadratic piece is of its ellipse.
class PieceArc {
 public:
  explicit PieceArc(const float* weights)
      : skew_(std::sqrt(double(weights[2]) / weights[0])), cosine_(weights[1] / (weights[0] * skew_)) {}
  explicit operator bool() const { return cosine_ > 0 && cosine_ < 1; }  // else a parabola or a hyperbola
  double sweep() const { return 2 * std::acos(cosine_); }

  // The whole ellipse, without segments.
  Ring ring(const Vec3f* points) const {
    const Vec3d first = to<double>(points[0]), corner = to<double>(points[1]), last = to<double>(points[2]);
    const Vec3d middle = (first + last) * 0.5;
    const double slope2 = 1 / (cosine_ * cosine_) - 1;
    const Vec3d centre = middle - (corner - middle) * (1 / slope2);
    return {to<float>(centre), to<float>(first - centre), to<float>((corner - first) * (1 / std::sqrt(slope2)))};
  }

 private:
  friend class ArcWalk;
  double skew_, cosine_;
};

// The parameters of a piece between equal steps around the centre of its ellipse.
class ArcWalk {
 public:
  ArcWalk(const PieceArc& arc, size_t steps)
      : skew_(arc.skew_), end_(std::sqrt((1 + arc.cosine_) / (1 - arc.cosine_))), cos_(arc.cosine_) {
    const double step = arc.sweep() / double(steps);
    stepCos_ = std::cos(step), stepSin_ = std::sin(step), sin_ = -std::sqrt(1 - cos_ * cos_);
  }
  float next() {
    const double c = cos_;
    cos_ = c * stepCos_ - sin_ * stepSin_, sin_ = sin_ * stepCos_ + c * stepSin_;
    const double s = (1 + sin_ / (1 + cos_) * end_) / 2;
    return float(s / (s + skew_ * (1 - s)));
  }

 private:
  double skew_, end_, cos_, sin_, stepCos_, stepSin_;
};
