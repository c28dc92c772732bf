#include "tests/geometry/any_input.h"

namespace {

void addAnyShape(AnyInput& in, RDElement* e) {
  const int n = in.below(10) ? in.below(12) : in.below(300);
  const std::vector<double> points = in.numbers(3 * n);
  const auto fill = uint16_t(in.below(3));
  switch (in.below(4)) {
    case 0:
      return rd_addTriStrip(e, n, points.data());
    case 1:
      return rd_addTriStrip2d(e, n, points.data());
    case 2:
      return rd_addShape(e, n, points.data(), fill);
    default:
      return rd_addShape2d(e, n, points.data(), fill);
  }
}

}  // namespace

TEST(Shape, TakesAnyInput) { expectAnyInputIsHarmless(addAnyShape); }

TEST(ComplexShape, TakesCallsInAnyOrder) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    const double moved[] = {1, 0, 0, 5, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 1};
    for (int i = in.below(12); i >= 0; --i) switch (in.below(10)) {
        case 0:
          rd_beginComplexShape(e, uint32_t(in.below(4)));
          break;
        case 1:
          rd_beginComplexString(e);
          break;
        case 2:
          rd_endComplex(e);
          break;
        case 3:
          rd_addDisconnect(e);
          break;
        case 4:
          in.below(2) ? rd_setPlacementTransform(e, moved) : rd_setElemMatSymb(e, in.symbology());
          break;
        case 5:
        case 6:
          addAnyShape(in, e);
          break;
        default:
          addAnyCurve(in, e);
      }
    if (in.below(4)) rd_endComplex(e);  // else it is still open at the end
  });
}
