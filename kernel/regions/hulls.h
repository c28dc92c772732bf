// Curves in the plane of a region. Each lies in a triangle between its chord and its end tangents, and is cut until
// nothing else does: then the chord can stand for it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/vec.h"

constexpr size_t maxCurveDegree = 19;  // of curves that regions take

// A Bezier segment in doubles, its points multiplied by their weights.
template <class Point>
struct WeightedCurve {
  struct Control {
    Point at;
    double weight;
  };
  size_t degree = 1;
  std::array<Control, maxCurveDegree + 1> controls;

  Point point(size_t i) const { return controls[i].at * (1 / controls[i].weight); }
  Point pointAt(double t) const {
    WeightedCurve part = *this;
    part.restrict(0, t);
    return part.point(degree);
  }
  // The same, also backwards.
  void take(double start, double end) {
    restrict(std::min(start, end), std::max(start, end));
    if (start > end) std::reverse(controls.begin(), controls.begin() + ptrdiff_t(degree) + 1);
  }
  // Leaves the part from one parameter to another.
  void restrict(double start, double end) {
    const auto blend = [](const Control& a, const Control& b, double t) {
      return Control{a.at * (1 - t) + b.at * t, a.weight * (1 - t) + b.weight * t};
    };
    if (end < 1)
      for (size_t k = 1; k <= degree; ++k)
        for (size_t i = degree; i >= k; --i) controls[i] = blend(controls[i - 1], controls[i], end);
    if (start > 0)
      for (size_t k = 1; k <= degree; ++k)
        for (size_t i = 0; i + k <= degree; ++i) controls[i] = blend(controls[i], controls[i + 1], start / end);
  }
};
using PlaneCurve = WeightedCurve<Vec2d>;

// A part of a curve that bends one way.
struct CurveSpan {
  uint32_t curve = 0;
  double start = 0, end = 1;
  uint32_t from = 0, to = 0;  // numbers of points
  Vec2d apex;                 // where the tangents at its ends meet
  bool flat = false;          // the chord is near enough
};
struct StraightEdge {
  uint32_t from, to;
};

// Where the tangents at the ends meet, for a curve that bends one way and not too far.
std::optional<Vec2d> findApex(const PlaneCurve& curve);

// Cuts the curves, whose ends have the numbers in `ends`. Points that are shared have one number; new ones are added.
// Lengths count in the grid of the arrangement. Nothing when too many are in each other's way.
std::optional<std::vector<CurveSpan>> separateCurves(std::span<const PlaneCurve> curves,
                                                     std::span<const StraightEdge> ends,
                                                     std::span<const StraightEdge> edges, std::vector<Vec2d>& points);
