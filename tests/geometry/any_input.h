// Random input for the functions that add geometry: whatever they get, the element closes, and it is painted, located
// and exported without harm.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cfloat>
#include <limits>
#include <random>
#include <vector>

#include "tests/support/bound_view.h"
#include "tests/support/seeds.h"

struct AnyInput {
  std::mt19937 random;
  bool sane = true;  // else odd numbers are among the coordinates

  int below(int n) { return int(random() % uint32_t(n)); }
  double number() {
    constexpr double odd[] = {0, -0.0, 1e-300, 1e-20, -1e7, 1e12, 1e30, -1e39, 1e300, DBL_MAX, -DBL_MAX, INFINITY, NAN};
    if (!sane && below(12) == 0) return odd[below(std::size(odd))];
    return below(3) ? below(20) * 10 - 50 : (random() % 100000) * 0.002;
  }
  std::vector<double> numbers(int n) {
    std::vector<double> all(size_t(std::max(n, 1)));
    for (double& x : all) x = number();
    // Points that repeat are the rule in drawings.
    if (n > 6 && below(3) == 0) std::copy_n(all.begin(), 3, all.end() - 3);
    return all;
  }
  const RDMatSymb* symbology() {
    const uint32_t extended = below(3) ? uint32_t(101 + below(3)) : 0;
    float dashes[6];
    for (float& length : dashes) length = below(9) ? float(below(30)) : float(number());
    if (extended) {
      rd_defineLineDashLengths(extended, uint32_t(below(4)), dashes);
      rd_defineLineFinishes(extended, uint32_t(below(8)), uint32_t(below(8)), number());
    }
    const double width = below(2) ? below(30) : 0, other = below(2) ? width : number();
    return rd_defineMatSymbExt(0x0000C0, 0xFFC080, below(5), below(3) ? 0 : 0xFF18FF18, width, other, below(2),
                               extended, 0);
  }
};

// Points, a line string, an arc or a spline.
inline void addAnyCurve(AnyInput& in, RDElement* e) {
  const bool flat = in.below(2);
  const int n = in.below(10) ? in.below(12) : in.below(500), order = in.below(6) ? 2 + in.below(5) : in.below(25) - 5;
  const std::vector<double> points = in.numbers(3 * n + 3), weights = in.numbers(n + 1), knots = in.numbers(n + 50);
  const std::vector<double> a = in.numbers(9), b = in.numbers(9);
  const double *p = points.data(), *w = in.below(2) ? weights.data() : nullptr;
  const double *start = in.below(3) ? &a[7] : nullptr, *sweep = in.below(3) ? &a[8] : nullptr;
  const int closure = in.below(3), fill = in.below(2);
  const int knotCount = in.below(2) ? 0 : in.below(2) ? n + (closure ? 2 * order - 3 : order - 2) : in.below(n + 50);
  const std::vector<uint8_t> colours(size_t(3 * n) + 1, 100);
  switch (in.below(8)) {
    case 0:
      return flat ? rd_addLineStrip2d(e, n, p) : rd_addLineStrip(e, n, p);
    case 1:
      return flat ? rd_addPoints2d(e, n, p, fill ? colours.data() : nullptr)
                  : rd_addPoints(e, n, p, fill ? colours.data() : nullptr);
    case 2:
      return flat ? rd_addArcEllipse2d(e, p, fill ? &b[0] : nullptr, &b[1], a[0], a[1], start, sweep, fill)
                  : rd_addArcEllipse(e, p, fill ? &b[0] : nullptr, &b[1], &b[4], a[0], a[1], start, sweep, fill);
    case 3:
      return rd_addCircle(e, p, &b[0], a[0], fill);
    case 4:
      return rd_addArc(e, p, &b[0], &b[3], a[0], a[1], a[2], a[3]);
    case 5:
      return flat ? rd_addBezier2d(e, order, n, p, w, fill) : rd_addBezier(e, order, n, p, w, fill);
    default:
      return flat ? rd_addBSpline2d(e, order, closure, n, std::min(knotCount, n + 50), p, w, fill, knots.data())
                  : rd_addBSpline(e, order, closure, n, std::min(knotCount, n + 50), p, w, fill, knots.data());
  }
}

// `add` puts something into an open element.
template <class Add>
void expectAnyInputIsHarmless(Add add) {
  const double eye[] = {32, 24, -40}, direction[] = {0.1, 0.3, 1}, up[] = {0, -1, 0}, point[] = {32, 24, 0};
  const auto run = [&](uint32_t seed) {
    AnyInput input{std::mt19937(seed)};
    input.sane = input.below(2);
    BoundView view;
    if (input.below(3) == 0) rd_defineCamera(view.view, eye, direction, up, -32, 32, -24, 24, 5, 1000, 40, 1);
    if (input.below(3) == 0) rd_viewSmooth(view.view, 0, 0);
    RDElement* e =
        input.below(2) ? rd_beginElement(view.cache, 1, nullptr) : rd_beginElement2d(view.cache, 1, nullptr, 5);
    rd_setElemMatSymb(e, input.symbology());
    for (int i = input.below(4); i >= 0; --i) add(input, e);
    rd_endElement(e);
    rd_assignElementToView(view.view, e, 0);
    view.paint(), view.paint();
    double hits[3];
    rdi_locateElement(view.view, e, point, 5, 1, hits, nullptr);
    const auto ignore = [](int32_t, const uint8_t*, const float*, int32_t) {};
    if (input.below(2) && rd_assignPlot(view.view, 64, 48, 0, 0, 0, 0, 0, 0, 1, 64, 48, nullptr) == 0)
      rd_paintExportPlot2(view.view, 0, ignore, nullptr, nullptr, ignore, ignore, ignore, ignore, nullptr, nullptr,
                          nullptr);
  };
  forEachSeed(150, run, 1);
}
