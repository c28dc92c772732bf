// A host's B-spline as a chain of Bezier pieces.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"

// A knot vector without its first and last knot; the curve runs from 0 at `start` to 1 at `end`.
struct Knots {
  std::vector<float> values;
  size_t start, end;
  double low = 0, high = 1;  // what the host calls 0 and 1; these two where its own knots were of no use
};

// Piece k takes the points k * degree to (k + 1) * degree; neighbours share one. Weights are empty for a plain chain.
struct BezierChain {
  size_t degree;
  std::vector<Vec3f> points;
  std::vector<float> weights;
  std::vector<size_t> gaps;  // pieces that only lead to where the curve goes on
};

// What the host gives, normalised; a vector that describes no curve from end to end is made anew from the usable
// values, or even. The number of poles may shrink to what the knots can carry.
Knots makeKnots(size_t degree, size_t& poleCount, int closure, std::span<const double> knots);

// The same for an open curve whose knots are given once each, with their multiplicities: 1 without an array.
Knots makeKnots(size_t degree, size_t poleCount, std::span<const double> distinct, const int32_t* multiplicities);

// How a row of poles becomes Bezier pieces; all rows of a net go the same way.
class SplineRow {
 public:
  // Of the poles given, `poleCount` are read, without the last one where it repeats the first of a closed curve.
  SplineRow(size_t degree, Knots knots, size_t poleCount, int closure, bool repeatsFirst);

  BezierChain convert(std::span<const Vec3f> poles, std::span<const float> weights) const;
  // Many rows at once: from a point to the next, and from a row to the next. Weights may be null.
  struct Steps {
    size_t point = 1, row = 0;
  };
  void convert(size_t rows, const Vec3f* poles, const float* weights, Steps from, Vec3f* points, float* pointWeights,
               Steps to) const;
  // That a row becomes.
  size_t pointCount() const;
  // The parameters where pieces meet, with both ends. A gap begins and ends at the same one.
  std::vector<float> breaks() const;
  const Knots& knots() const { return knots_; }

 private:
  // Calls visit(m, gap) for each piece: its first knot, and whether it begins elsewhere than the one before ended.
  template <class F>
  void forEachPiece(F visit) const;

  size_t degree_;
  Knots knots_;
  size_t count_, before_ = 0, behind_ = 0;  // poles, and how many of them are read again at both ends
};

// Closure: 0 open, 1 closed, 2 periodic. As many weights as poles, or none.
BezierChain toBezier(size_t degree, int closure, const std::vector<Vec3f>& poles, const std::vector<float>& weights,
                     std::span<const double> knots);
