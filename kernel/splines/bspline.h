// A host's B-spline as a chain of Bezier pieces.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "base/vec.h"

// A knot vector without its first and last knot; the curve runs from 0 at `start` to 1 at `end`.
struct Knots {
  std::vector<float> values;
  size_t start, end;
};

// Piece k takes the points k * degree to (k + 1) * degree; neighbours share one. Weights are empty for a plain chain.
struct BezierChain {
  size_t degree;
  std::vector<Vec3f> points;
  std::vector<float> weights;
};

// What the host gives, normalised; a vector that does not fit is made anew from the usable values, or even. The number
// of poles may shrink to what the knots can carry.
Knots makeKnots(size_t degree, size_t& poleCount, int closure, std::span<const double> knots);

// Closure: 0 open, 1 closed, 2 periodic. As many weights as poles, or none.
BezierChain toBezier(size_t degree, int closure, std::vector<Vec3f> poles, std::vector<float> weights,
                     std::span<const double> knots);
