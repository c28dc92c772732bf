#include "tests/geometry/any_input.h"

TEST(Shape, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    const int n = in.below(10) ? in.below(12) : in.below(300);
    const std::vector<double> points = in.numbers(3 * n);
    if (in.below(2))
      rd_addShape(e, n, points.data(), uint16_t(in.below(2)));
    else
      rd_addShape2d(e, n, points.data(), uint16_t(in.below(2)));
  });
}
