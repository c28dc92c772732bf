#include "tests/geometry/any_input.h"

TEST(Curves, TakeAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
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
  });
}
