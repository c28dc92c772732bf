// One Bezier segment, plain or rational, of degree 1 to 38: points on it, splitting, and distances along it.
#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "base/vec.h"

constexpr size_t maxSplineDegree = 19;                   // of what hosts give
constexpr size_t maxBezierDegree = 2 * maxSplineDegree;  // a curve across a patch has the sum of both its degrees
constexpr size_t maxBinomialRow = maxBezierDegree + 1;   // of distances along a segment

// binomialRows[k][i]: k over i.
inline constexpr auto binomialRows = [] {
  std::array<std::array<float, maxBinomialRow + 1>, maxBinomialRow + 1> rows{};
  std::array<double, maxBinomialRow + 2> row{1};
  for (size_t k = 0; k <= maxBinomialRow; ++k) {
    for (size_t i = 0; i <= k; ++i) rows[k][i] = float(row[i]);
    for (size_t i = k + 1; i > 0; --i) row[i] += row[i - 1];
  }
  return rows;
}();

// Bernstein values at one half.
inline constexpr auto midpointRows = [] {
  std::array<std::array<float, maxBezierDegree + 1>, maxBezierDegree + 1> rows{};
  float scale = 1;
  for (size_t k = 0; k <= maxBezierDegree; ++k, scale *= 0.5f)
    for (size_t i = 0; i <= k; ++i) rows[k][i] = binomialRows[k][i] * scale;
  return rows;
}();

// The Bernstein polynomial of these coefficients at t; their number says the degree.
float bernsteinValue(std::span<const float> coefficients, float t);

// A view of the caller's arrays: degree + 1 points and weights; without weights the segment is polynomial.
struct BezierSeg {
  size_t degree = 1;
  const Vec3f* points = nullptr;
  const float* weights = nullptr;

  Vec3f pointAt(float t) const;
  // The derivative is not multiplied by the degree: P1 - P0 at the start.
  struct PointAndTangent {
    Vec2f point, tangent;
  };
  PointAndTangent pointAndTangent2d(float t) const;
  // Control points and weights of both parts, which share the point at t. They may lie on the segment's own arrays
  // when `lower` begins where the segment does.
  void split(float t, Vec3f* points, float* splitWeights) const;
  // Raises the degree by one: writes degree + 2 points, and weights if there are any.
  void elevateDegree(Vec3f* points, float* elevatedWeights) const;
  // Writes degree + 2 coefficients of the distance from the start as a polynomial of one degree more. With a unit
  // direction, what runs along it does not count.
  void arcLengthPolynomial(float* out, const Vec3f* direction) const;
};

// A segment cut in the middle; the halves lie in here.
struct BezierHalves {
  std::array<Vec3f, 2 * maxBezierDegree + 1> points;
  std::array<float, 2 * maxBezierDegree + 1> weights;
  BezierSeg first, second;

  explicit BezierHalves(const BezierSeg& s)
      : first{s.degree, points.data(), s.weights ? weights.data() : nullptr},
        second{s.degree, points.data() + s.degree, s.weights ? weights.data() + s.degree : nullptr} {
    s.split(0.5f, points.data(), weights.data());
  }
  BezierHalves(const BezierHalves&) = delete;
  BezierHalves& operator=(const BezierHalves&) = delete;
};

// Distances at n points from the first one on; a unit direction as above.
void computeCumulativeLengths(std::span<const Vec3f> points, const Vec3f* direction, float* out);

// Gauss-Jordan elimination with full pivoting; false for a singular system. Row i of `rows` has n entries.
bool solveLinearSystem(size_t n, double* rows, double* rhs, double* x);

// A length, squared, that is nothing beside the box of the points.
float boxToleranceSq(std::span<const Vec3f> points);
