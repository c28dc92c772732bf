// Dashes of wide lines whose segments are shorter than they are wide: the pieces of ribbon between them are twisted.
#include <gtest/gtest.h>

#include "tests/support/bound_view.h"

namespace {

TEST(Dashes, OfTwistedRibbon) {
  const double corners[] = {23, 7, 0, 27, 20, 0, 33, 19, 0, 32, 7, 0};
  const float dashes[] = {4, 8, 1, 2};
  rd_defineLineDashLengths(1, 2, dashes);
  rd_defineLineFinishes(1, 0, 1, 0);
  for (int width = 4; width < 16; ++width) {
    BoundView bound;
    bound.element(rd_defineFullMatSymb(0, 0, width, 0, 0, 0, 0, nullptr, 1, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 4, corners); });
    EXPECT_GT(bound.paint().count(0), size_t(8 * width));
  }
}

}  // namespace
