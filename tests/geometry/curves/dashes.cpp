// What lies along wide lines.
#include <gtest/gtest.h>

#include "tests/support/bound_view.h"

namespace {

// Segments shorter than the line is wide: the pieces of ribbon between them are twisted.
TEST(Dashes, OfTwistedRibbon) {
  const double corners[] = {23, 7, 0, 27, 20, 0, 33, 19, 0, 32, 7, 0};
  const float dashes[] = {4, 8, 1, 2};
  rd_defineLineDashLengths(1, 2, dashes);
  rd_defineLineFinishes(1, 0, 1, 0);
  for (int width = 4; width < 16; ++width) {
    BoundView bound;
    bound.element(rd_defineFullMatSymb(0, 0, width, 0, 0, 0, 0, nullptr, 1, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 4, corners); });
    const Picture picture = bound.paint();
    EXPECT_GT(picture.pixels.size() - picture.count(0xFFFFFF), size_t(8 * width));
  }
}

// Only one half of it is seen, and nothing at the other side of the line.
TEST(LineTexture, DoesNotRepeatAcrossTheLine) {
  std::vector<uint8_t> alpha(64);
  std::fill_n(alpha.begin(), 32, uint8_t(255));
  rd_defineTexture(7, nullptr, 8, 8, 1, 5, alpha.data());
  rd_setLineTexture(2, 7);
  const double ends[] = {10, 20, 0, 50, 20, 0};
  BoundView bound;
  bound.element(rd_defineFullMatSymb(0, 0, 12, 0, 0, 0, 0, nullptr, 2, 0),
                [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
  rd_paintFrame(bound.view, 9, nullptr, nullptr);
  const Picture picture = bound.picture();
  EXPECT_EQ(picture.at(30, 15), 0xFFFFFFu);
  EXPECT_EQ(picture.at(30, 26), 0u);  // the last row
}

}  // namespace
