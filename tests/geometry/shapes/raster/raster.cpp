// Icons, mosaics and rasters: what a host sees of their texels.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "tests/display/definition.h"
#include "tests/support/bound_view.h"

namespace {

// A texture whose texels all have colours of their own: red says the column, green the row.
std::vector<uint8_t> texels(int width, int height) {
  // Rows follow each other without filling. A byte holds these values up to column 27 and row 26;
  // a larger texture would repeat colours and no longer agree with texelColour.
  std::vector<uint8_t> rgb;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) rgb.insert(rgb.end(), {uint8_t(10 + 9 * x), uint8_t(20 + 9 * y), 99});
  return rgb;
}
// Must keep the same formula as texels(). With a blue of 99 no texel can be taken for white paper
// or for black.
uint32_t texelColour(int x, int y) { return uint32_t(10 + 9 * x) << 16 | uint32_t(20 + 9 * y) << 8 | 99; }

const RDMatSymb* black() { return rd_defineMatSymb(0, 0, 1, 0); }

// Whether each texel lies on its pixel, from a corner on.
void expectTexels(const Picture& picture, int left, int top, int width, int height) {
  // A failed ASSERT leaves only this function, and the test that called it goes on.
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) ASSERT_EQ(picture.at(left + x, top + y), texelColour(x, y)) << x << ' ' << y;
  // One pixel beyond each side must be paper, which shows a texture that is drawn too large. The
  // caller has to leave that much room around it.
  EXPECT_EQ(picture.at(left - 1, top), 0xFFFFFFu);
  EXPECT_EQ(picture.at(left + width, top), 0xFFFFFFu);
  EXPECT_EQ(picture.at(left, top - 1), 0xFFFFFFu);
  EXPECT_EQ(picture.at(left, top + height), 0xFFFFFFu);
}

}  // namespace

TEST(Icon, ShowsEachTexelOnOnePixel) {
  // Even and odd sizes of view and icon, since the middle of an icon falls between two pixels or
  // onto one.
  for (const int width : {64, 65}) {
    for (const int side : {12, 13}) {
      BoundView bound(width, 48);
      const auto image = texels(side, 9);
      rd_defineIcon(7, nullptr, side, 9, 0, 2, image.data());
      const double at[] = {20, 24, 0};
      bound.element(black(), [&](RDElement* e) { rd_addIcon(e, 7, 0, at, nullptr); });
      const Picture picture = bound.paint();
      // Finds the corner by going right along the row of the point, then down that column. This
      // works because the icon is a full rectangle without white texels.
      int left = 0;
      while (left < width && picture.at(left, 24) == 0xFFFFFF) ++left;
      int top = 0;
      while (top < 48 && picture.at(left, top) == 0xFFFFFF) ++top;
      // Rounding may move the icon by up to a pixel from its point, but after that each texel must
      // fit exactly.
      EXPECT_NEAR(left + side / 2.0, 20, 1);
      EXPECT_NEAR(top + 4.5, 24, 1);
      expectTexels(picture, left, top, side, 9);
    }
  }
}

TEST(Icon, IsFoundByTheCursorThoughItLetsLightThrough) {
  BoundView bound;
  // 64 texels are the 8 x 8 of the icon.
  const std::vector<uint32_t> image(64, 0xFF102030);
  rd_defineIcon(7, nullptr, 8, 8, 1, 1, image.data());
  const double at[] = {20, 24, 0};
  RDElement* const e = bound.element(black(), [&](RDElement* element) { rd_addIcon(element, 7, 0, at, nullptr); });
  rd_paintFrame(bound.view, 9, nullptr, nullptr);
  rd_bookmark(bound.view, 0, 0);
  EXPECT_EQ(rd_locate(bound.view, at, 1, 0, nullptr, nullptr), e);
}

// In its own colours, which the element's do not darken; a highlight with a colour tints it.
TEST(Icon, ShowsItsOtherTextureWhileHighlighted) {
  BoundView bound;
  const std::vector<uint32_t> usual(64, 0xFF102030), other(64, 0xFFC080FF);
  rd_defineIcon(7, nullptr, 8, 8, 0, 1, usual.data());
  rd_defineIcon(8, nullptr, 8, 8, 0, 1, other.data());
  const double at[] = {20, 24, 0};
  RDElement* const e = bound.element(black(), [&](RDElement* element) { rd_addIcon(element, 7, 8, at, nullptr); });
  EXPECT_EQ(bound.paint().at(20, 24), 0x102030u);
  rd_highlightElement(e, 1);
  EXPECT_EQ(bound.paint().at(20, 24), 0xC080FFu);
  const float cyan[] = {0, 1, 1};
  rd_setHighlightMode(bound.view, 0, 0, cyan, cyan);
  // The highlight multiplies each channel: cyan takes the red of 0xC080FF away and keeps green and
  // blue.
  EXPECT_EQ(bound.paint().at(20, 24), 0x0080FFu);
}

// It goes by the line colour alone, in each display, also where a highlight leaves the fills out.
TEST(Icon, IsSeenWhereTheFillIsNot) {
  const std::vector<uint32_t> image(64, 0xFF102030);
  rd_defineIcon(7, nullptr, 8, 8, 0, 1, image.data());
  const float cyan[] = {0, 1, 1};
  for (const bool highlighted : {false, true})
    for (void (*const display)(RDView*, int32_t, uint32_t) : {rd_viewWireframe, rd_viewSmooth, rd_viewRasterHLine}) {
      BoundView bound;
      display(bound.view, 0, 0);
      rd_setHighlightMode(bound.view, 0, 1, cyan, cyan);
      const double at[] = {20, 24, 0};
      // The high byte 0xFF makes the second colour wholly transparent, so nothing but the first
      // can bring the icon out.
      const RDMatSymb* const look = highlighted ? black() : rd_defineMatSymb(0, 0xFF000000, 1, 0);
      rd_highlightElement(bound.element(look, [&](RDElement* e) { rd_addIcon(e, 7, 0, at, nullptr); }), highlighted);
      // All 8 x 8 pixels must have the exact colour; under the cyan highlight 0x102030 loses its
      // red.
      EXPECT_EQ(bound.paint().count(highlighted ? 0x002030 : 0x102030), 64u) << highlighted;
    }
}

TEST(Icon, LiesOverFillsThatAreHighlightedToo) {
  const std::vector<uint32_t> image(64, 0xFF102030);
  rd_defineIcon(7, nullptr, 8, 8, 0, 1, image.data());
  BoundView bound;
  const double at[] = {20, 24, 0}, ground[] = {0, 0, 0, 64, 0, 0, 64, 48, 0, 0, 48, 0};
  // The ground fills the whole view at the icon's own depth and comes first. If it won anywhere,
  // fewer than 64 pixels would be left to the icon.
  rd_highlightElement(bound.element(black(), [&](RDElement* e) { rd_addShape(e, 4, ground, 1); }), 1);
  rd_highlightElement(bound.element(black(), [&](RDElement* e) { rd_addIcon(e, 7, 0, at, nullptr); }), 1);
  const float cyan[] = {0, 1, 1};
  rd_setHighlightMode(bound.view, 0, 2, cyan, cyan);
  rd_paintFrame(bound.view, 9, nullptr, nullptr);
  EXPECT_EQ(bound.picture().count(0x002030), 64u);
}

TEST(Icon, TurnsWithItsDirectionAndKeepsItsSize) {
  BoundView bound(64, 64);
  const auto image = texels(20, 8);
  rd_defineIcon(7, nullptr, 20, 8, 0, 2, image.data());
  const double at[] = {32, 32, 0}, up[] = {0, -1, 0};  // y runs down in this view
  bound.element(black(), [&](RDElement* e) { rd_addIcon(e, 7, 0, at, up); });
  const Picture turned = bound.paint();
  // The icon's rows now run upward: texel (0, 0) lies at (28, 41) and texel (19, 0) at (28, 22).
  // The whole takes 8 x 20 pixels around (32, 32).
  for (int y = 0; y < 8; ++y)
    for (int x = 0; x < 20; ++x) ASSERT_EQ(turned.at(28 + y, 41 - x), texelColour(x, y)) << x << ' ' << y;
  EXPECT_EQ(turned.count(0xFFFFFF), 64u * 64 - 20 * 8);

  // In perspective too.
  const double near = 10, far = 100, centre[] = {0, 0, 0}, ahead[] = {0, 0, -1}, above[] = {0, 1, 0};
  // The second point is twice as far away, yet the icon must cover the same 20 x 8 pixels, from
  // (32 - 10, 32 - 4) on. A far plane at 101 keeps the point at -100 in view.
  for (const double z : {-50.0, -100.0}) {
    BoundView deep(64, 64);
    rd_defineCamera(deep.view, centre, ahead, above, -32, 32, -32, 32, near, far + 1, 50, 1);
    const double place[] = {0, 0, z};
    deep.element(black(), [&](RDElement* e) { rd_addIcon(e, 7, 0, place, nullptr); });
    const Picture picture = deep.paint();
    expectTexels(picture, 22, 28, 20, 8);
  }
}

TEST(Icon, TurnsWithDirectionsOfAnyLength) {
  const auto image = texels(20, 8);
  for (const double unit : {1e-20, 0.001, 1000.0}) {  // of the plan, in those of the view
    BoundView bound(64, 64);
    rd_defineIcon(7, nullptr, 20, 8, 0, 2, image.data());
    const double place[] = {unit, 0, 0, 0, 0, unit, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    // Dividing by the unit brings the point back to (32, 32) in the view. The direction gets the
    // length of the unit there; for 1e-20 its square is 1e-40, below the normal range of a float.
    const double at[] = {32 / unit, 32 / unit, 0}, up[] = {0, -1, 0};
    RDElement* const e = rd_beginElement2d(bound.cache, 9, place, 0);
    rd_addIcon(e, 7, 0, at, up);
    rd_endElement(e);
    rd_assignElementToView(bound.view, e, 0);
    EXPECT_EQ(bound.paint().at(28, 41), texelColour(0, 0)) << unit;
  }
  // Towards the eye of a view that is turned there is none, but for rounding.
  BoundView bound(64, 64);
  rd_defineIcon(7, nullptr, 20, 8, 0, 2, image.data());
  // The eye is at -10 times the direction ahead, so it looks straight at the origin, where the
  // icon lies. Seen from there its direction is a point, and what rounding leaves of it must not
  // turn the icon.
  const double eye[] = {30, 50, 70}, ahead[] = {-3, -5, -7}, above[] = {0, 0, 1}, at[] = {0, 0, 0};
  rd_defineCamera(bound.view, eye, ahead, above, -32, 32, -32, 32, 1, 200, 50, 0);
  bound.element(black(), [&](RDElement* e) { rd_addIcon(e, 7, 0, at, ahead); });
  expectTexels(bound.paint(), 22, 28, 20, 8);
}

TEST(Icon, LiesAtTheDepthOfAFlatElement) {
  const auto image = texels(8, 8);
  // The black area lies at z = 0 and the eye is on the side of larger z. At 5 the icon is in front
  // of it, at -5 it is hidden. Texel (4, 4) has a colour of its own, so it counts once or not at
  // all.
  for (const double depth : {-5, 5}) {
    BoundView bound;
    rd_defineIcon(7, nullptr, 8, 8, 0, 2, image.data());
    const double p0[] = {0, 0, -10}, p1[] = {64, 0, -10}, p2[] = {0, 48, -10}, near[] = {0, 0, 10};
    rd_defineFrustum2d(bound.view, p0, p1, p2, near);
    const double at[] = {20, 20, 0}, corners[] = {5, 5, 0, 35, 5, 0, 35, 35, 0, 5, 35, 0};
    RDElement* const e = rd_beginElement2d(bound.cache, 9, nullptr, depth);
    rd_addIcon(e, 7, 0, at, nullptr);
    rd_endElement(e);
    rd_assignElementToView(bound.view, e, 0);
    bound.element(black(), [&](RDElement* area) { rd_addShape(area, 4, corners, 1); });
    EXPECT_EQ(bound.paint().count(texelColour(4, 4)), depth > 0 ? 1u : 0u);
  }
}

// Its point lies outside, and it stays until its last pixel has left, also among a thousand elements.
TEST(Icon, IsSeenAtTheRimOfTheView) {
  const auto image = texels(16, 16);
  for (const int others : {0, 1000}) {
    BoundView bound;
    rd_defineIcon(7, nullptr, 16, 16, 0, 2, image.data());
    // These lines are far outside and add no pixel; they only make the list long.
    for (int i = 0; i < others; ++i) {
      const double line[] = {-500, -500, 0, -490, -490, 0};
      bound.element(black(), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
    }
    // The icon reaches from x = -15 to x = 1, so just one column of 16 pixels is in view.
    const double at[] = {-7, 20, 0};
    bound.element(black(), [&](RDElement* e) { rd_addIcon(e, 7, 0, at, nullptr); });
    EXPECT_EQ(64u * 48 - bound.paint().count(0xFFFFFF), 16u);
  }
}

// On whatever side its point lies.
TEST(Icon, IsCutByAClip) {
  const std::vector<uint32_t> image(16 * 16, 0xFF102030);
  rd_defineIcon(7, nullptr, 16, 16, 0, 1, image.data());
  const Definition clip{{{{1, 0, 0, 30}}}};  // what lies beyond x = 30
  for (const double x : {20, 26, 30, 34, 40}) {
    BoundView bound;
    rd_defineTransClip(bound.view, 5, 0, nullptr, 0, clip.host());
    rd_pushTransClip(bound.view, 5);
    const double at[] = {x, 24, 0};
    bound.element(black(), [&](RDElement* e) { rd_addIcon(e, 7, 0, at, nullptr); });
    // The right edge lies at x + 8, and what is beyond 30 stays, up to the full 16 columns. At x =
    // 26 the point itself is cut off, but 4 columns remain and give 64 pixels; at 20 none do.
    EXPECT_EQ(bound.paint().count(0x102030), size_t(std::clamp(x + 8 - 30, 0.0, 16.0)) * 16) << x;
  }
}

// Those that follow each other and look alike are painted together, those with a point beside them are not.
TEST(Icon, LooksTheSameInARowAndAlone) {
  for (unsigned seed = 0; seed < 12; ++seed) {
    const auto paint = [&](bool alone) {
      // Both paints start from the same seed and must draw the same numbers in the same order. So
      // no draw may depend on whether the icons are alone, or the scenes would differ by more than
      // that.
      std::mt19937 random(seed);
      const auto pick = [&](unsigned n) { return random() % n; };
      BoundView bound(160, 120);
      std::vector<uint32_t> image(15 * 15);
      for (uint32_t id = 5; id < 8; ++id) {
        // The product wraps at 32 bits and leaves 0x40, 0x80 or 0xC0 in the high byte. Joined with
        // the shifted 0xFF this makes the high byte 0xFF or 0x7F for icon 5, 0xFF or 0x80 for icon
        // 6, and 0xFF for icon 7.
        for (uint32_t& texel : image)
          texel = 0xFF000000 >> (id == 6 ? 24 * pick(2) : pick(2)) | (0x40102030 * id + pick(64));
        // The widths are 7, 11 and 15, all with 15 rows, so the narrower icons use only the first
        // part of the texels.
        rd_defineIcon(id, nullptr, int32_t(3 + 4 * (id - 4)), 15, id > 5, id == 7 ? 1 : 6, image.data());
      }
      // The seeds mix the settings: 1, 4, 7 and 10 have a camera, 3, 7 and 11 the smooth display,
      // so 7 has both.
      const bool deep = seed % 3 == 1;
      const double eye[] = {80, 60, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
      if (deep) rd_defineCamera(bound.view, eye, ahead, up, -80, 80, -60, 60, 10, 200, 100, 1);
      if (seed % 4 == 3) rd_viewSmooth(bound.view, 0, 13);
      const float light[] = {0, 1, 0};
      rd_setHighlightMode(bound.view, 0, seed % 2, light, light);
      const RDMatSymb* const looks[] = {black(), rd_defineMatSymb(0x600000FF, 0xFF, 1, 0)};
      unsigned look = 0, texture = 5, flags = 0;
      for (uint32_t i = 0; i < 1500; ++i) {
        // Look, texture and flags are each drawn anew about once in 20 icons. In between they
        // stay, which gives rows of icons that are alike, of many lengths.
        if (!pick(20)) look = pick(2);
        if (!pick(20)) texture = 5 + pick(3);
        if (!pick(20)) flags = 2 * pick(2);
        const double at[] = {double(pick(180)) - 10, double(pick(140)) - 10, double(pick(20))},
                     along[] = {1, pick(9) / 3., 0};
        RDElement* const e = rd_beginElement(bound.cache, i + 1, nullptr);
        rd_setElemMatSymb(e, looks[look]);
        rd_addIcon(e, texture, 0, at, pick(20) ? nullptr : along);
        const double outside[] = {-500, -500, 0};
        // The point is out of sight and changes no pixel, but it keeps the icon from being painted
        // together with its neighbours.
        if (alone) rd_addPoints(e, 1, outside, nullptr);
        rd_endElement(e);
        rd_assignElementToView(bound.view, e, flags);
      }
      rd_paintFrame(bound.view, 9, nullptr, nullptr);
      return bound.picture();
    };
    EXPECT_TRUE(samePicture(paint(false), paint(true))) << seed;
  }
}

TEST(Mosaic, FillsEachCellWithItsTexture) {
  BoundView bound;
  const auto image = texels(8, 8);
  rd_defineTile(3, nullptr, 8, 8, 0, 2, image.data());
  // The ids go row by row, and 2 x 2 cells need 3 x 3 points. Only the first and the last cell
  // have a texture; the other two must stay paper.
  const uint32_t ids[] = {3, 99, 0, 3};  // one is not defined
  const double points[] = {8, 8, 0, 16, 8, 0, 24, 8, 0, 8, 16, 0, 16, 16, 0, 24, 16, 0, 8, 24, 0, 16, 24, 0, 24, 24, 0};
  const double beside[] = {30, 8, 0, 40, 8, 0, 40, 24, 0, 30, 24, 0};
  bound.element(black(), [&](RDElement* e) {
    rd_addMosaic(e, 2, 2, ids, points);
    rd_addShape(e, 4, beside, 1);  // painted first; the mosaic keeps its own colours
  });
  const Picture picture = bound.paint();
  for (int y = 0; y < 8; ++y)
    for (int x = 0; x < 8; ++x) {
      ASSERT_EQ(picture.at(8 + x, 8 + y), texelColour(x, y)) << x << ' ' << y;
      ASSERT_EQ(picture.at(16 + x, 16 + y), texelColour(x, y));
      ASSERT_EQ(picture.at(16 + x, 8 + y), 0xFFFFFFu);
      ASSERT_EQ(picture.at(8 + x, 16 + y), 0xFFFFFFu);
    }
}

// Each texel lies on one pixel, also turned and mirrored; and where texels are blended, as those of an image are that
// is one tile and has smaller levels.
TEST(Mosaic, IsSharpInItsOwnSizeHoweverItLies) {
  const auto image = texels(8, 8);
  rd_defineTile(3, nullptr, 8, 8, 0, 2, image.data());
  const uint32_t id = 3;
  for (const bool blended : {false, true})
    for (int turn = 0; turn < 8; ++turn) {
      SCOPED_TRACE(turn);
      // Where column x and row y lie, from 0 to 8.
      const auto place = [turn](int x, int y) {
        // Bit 4 swaps the axes, bit 1 mirrors x and bit 2 mirrors y, which makes all eight ways to
        // lie on the grid. With turn 5 the corner (8, 0) becomes (0, 8) and lands on (24, 24).
        if (turn & 4) std::swap(x, y);
        return std::pair(16 + (turn & 1 ? 8 - x : x), 16 + (turn & 2 ? 8 - y : y));
      };
      std::vector<double> points;
      for (int i = 0; i < 4; ++i) {
        const auto [x, y] = place(i % 2 * 8, i / 2 * 8);
        points.insert(points.end(), {double(x), double(y), 0});
      }
      BoundView bound;
      bound.element(black(), [&](RDElement* e) {
        if (!blended) return rd_addMosaic(e, 1, 1, &id, points.data());
        RDMultiResImage* const whole = rd_defineMultiResImage(points.data(), 8, 8, 8, 8, 0, 2, 0, 2);
        rd_addImageTile(e, whole, 0, 0, 0, 8, 24, 8, 8, image.data());
      });
      const Picture picture = bound.paint();
      for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x) {
          const auto [x0, y0] = place(x, y);
          // The pixel is named by the smaller corner, and mirroring swaps which one that is. With
          // turn 1 column 0 reaches from 24 down to 23, so its pixel is 23.
          const auto [x1, y1] = place(x + 1, y + 1);
          ASSERT_EQ(picture.at(std::min(x0, x1), std::min(y0, y1)), texelColour(x, y)) << x << ' ' << y;
        }
    }
}

// Its element's own lines and fills are transparent, and wait for a later pass.
TEST(Mosaic, KeepsItsColoursOnPaperAndHasShadows) {
  BoundView bound;
  const std::vector<uint8_t> grey(16 * 16 * 3, 200);
  rd_defineTexture(3, nullptr, 16, 16, 0, 2, grey.data());
  const uint32_t id = 3;
  const double corners[] = {0, 0, 0, 64, 0, 0, 0, 48, 0, 64, 48, 0};
  const RDMatSymb* const white = rd_defineMatSymb(0xFFFFFF, 0xFFFFFF, 1, 0);
  bound.element(white, [&](RDElement* e) { rd_addMosaic(e, 1, 1, &id, corners); });
  const float night[] = {0, 0, 0.3f};
  rd_defineBGColor(bound.view, night);
  rd_viewRasterHLine(bound.view, 0, 0);
  // 200 is 0xC8. Neither the white of the element nor the dark background may change it.
  EXPECT_EQ(bound.paint().at(30, 20), 0xC8C8C8u);

  const float bright[] = {1, 1, 1};
  const double down[] = {1, 0, 1};  // the eye looks along z
  rd_viewPhong(bound.view, 0, 0);
  rd_addSolarLight(bound.view, bright, down);
  bound.element(white, [](RDElement* e) {
    const double plate[] = {10, 10, -20, 20, 10, -20, 20, 20, -20, 10, 20, -20};
    rd_addShape(e, 4, plate, 1);
  });
  const Picture picture = bound.paint();
  EXPECT_EQ(picture.at(50, 20), 0xC8C8C8u);
  // The light moves as far along x as along z. The plate is 20 in front, so its shadow lies 20
  // further right, from x = 30 to 40, and there 200 falls to 100. The pixel at x = 50 is beyond
  // it.
  EXPECT_EQ(picture.at(35, 15), 0x646464u);
}

TEST(Mosaic, IsSeenBesideTransparentFills) {
  BoundView bound;
  const std::vector<uint32_t> image(64, 0xFF102030);
  rd_defineTile(3, nullptr, 8, 8, 0, 1, image.data());
  const uint32_t id = 3, glass[] = {0x80000000, 0x80FFFFFF};
  const double points[] = {8, 8, 0, 16, 8, 0, 8, 16, 0, 16, 16, 0};
  RDGradientFill* const gradient = rd_defineGradientFill(0, 0, 1, 2, glass, nullptr, nullptr, nullptr);
  bound.element(rd_defineFullMatSymb(0x80000000, 0, 1, 0, 0, 0, 0, gradient, 0, 0),
                [&](RDElement* e) { rd_addMosaic(e, 1, 1, &id, points); });
  // The exact texel colour shows that the mosaic was neither left out with the transparent colours
  // of its element nor mixed with them.
  EXPECT_EQ(bound.paint().at(12, 12), 0x102030u);
}

// A raster drawn at once, and one that waits in a capture, look like a stored one. So does the capture in a clone that
// outlives its view.
TEST(TransientRaster, LooksLikeAStoredOne) {
  const auto image = texels(12, 10);
  const double corners[] = {20, 10, 0, 32, 10, 0, 20, 20, 0, 32, 20, 0};
  const double flat[] = {20, 10, 32, 10, 20, 20, 32, 20};
  const auto draw = [&](RDView* view, bool twoD) {
    if (twoD)
      rdi_displayTransientRaster2d(view, nullptr, flat, 0, 12, 10, 0, 2, image.data(), 0);
    else
      rdi_displayTransientRaster(view, nullptr, corners, 0, 12, 10, 0, 2, image.data());
  };
  for (const bool twoD : {false, true}) {
    BoundView bound;
    rdi_beginPaint(bound.view, 9, 0, 0, 1);
    draw(bound.view, twoD);
    rdi_endPaint(bound.view);
    // Drawn while the paint was open, so the picture is read as it is. The captured raster below
    // needs a paint of its own before it can be seen.
    expectTexels(bound.picture(), 20, 10, 12, 10);
    BoundView captured;
    rdi_beginPaintCapture(captured.view);
    draw(captured.view, twoD);
    rdi_endPaint(captured.view);
    expectTexels(captured.paint(), 20, 10, 12, 10);
    BoundView clone;
    ASSERT_EQ(rd_cloneView(captured.view, clone.view), 0);
    // The view goes before the clone paints, so the clone must hold the captured raster by itself.
    rd_deleteView(captured.view);
    expectTexels(clone.paint(), 20, 10, 12, 10);
  }
}

// What is captured next may go into the same element, which another list has then.
TEST(TransientRaster, StaysInACaptureThatGoesOnInTheOtherList) {
  const auto image = texels(12, 10);
  BoundView bound;
  rdi_beginPaintCapture(bound.view);
  for (const double x : {20.0, 40.0}) {
    const double corners[] = {x, 10, 0, x + 12, 10, 0, x, 20, 0, x + 12, 20, 0};
    rdi_displayTransientRaster(bound.view, nullptr, corners, 0, 12, 10, 0, 2, image.data());
    // The first raster goes into the list that is current at the start, the second into the other
    // one, all within one capture.
    rd_selectAltList(bound.view);
  }
  rdi_endPaint(bound.view);
  bound.paint();
  // The second paint is the one that is checked, so the raster has to outlast being painted.
  expectTexels(bound.paint(), 20, 10, 12, 10);
}

TEST(TransientRaster, WaitsWhileTheOtherListIsInUse) {
  const std::vector<uint8_t> grey(4 * 8 * 8, 0x80);
  const double corners[] = {20, 10, 28, 10, 20, 18, 28, 18};
  // The plus turns the lambda into a plain function pointer, so that both entries of the list have
  // one type.
  for (const auto use : {+[](RDView* view) { rd_paintFrame(view, 9, nullptr, nullptr); }, +rd_resetAltList}) {
    BoundView bound;
    rdi_beginPaint(bound.view, 9, nullptr, nullptr, 1);
    rdi_displayTransientRaster2d(bound.view, nullptr, corners, 0, 8, 8, 1, 1, grey.data(), 0);
    rdi_endPaint(bound.view);
    // The other list is painted or emptied between the paint and its last pass. Back in the main
    // list, that pass must still find the raster.
    rd_selectAltList(bound.view);
    use(bound.view);
    rd_selectMainList(bound.view);
    EXPECT_EQ(rd_paintLast(bound.view, 9, nullptr, nullptr), 0);
    EXPECT_EQ(bound.picture().at(24, 14), 0xB9B9B9u);
  }
}

TEST(Raster, BadInputAddsNothing) {
  BoundView bound;
  const auto image = texels(4, 4);
  rd_defineIcon(7, nullptr, 4, 4, 0, 2, image.data());
  const double at[] = {NAN, 0, 0}, inside[] = {10, 10, 0};
  const double points[] = {0, 0, 0, 9, 0, 0, 0, 9, 0, 9, INFINITY, 0};
  const uint32_t id = 7;
  bound.element(black(), [&](RDElement* e) {
    // Each call has one thing wrong: no element, no point, a point or a direction that is not a
    // number, an icon that this test does not define, an endless corner, no rows, too many cells,
    // no points.
    rd_addIcon(nullptr, 7, 0, inside, nullptr);
    rd_addIcon(e, 7, 0, nullptr, nullptr);
    rd_addIcon(e, 7, 0, at, nullptr);
    rd_addIcon(e, 7, 0, inside, at);
    rd_addIcon(e, 8, 0, inside, nullptr);
    rd_addMosaic(e, 1, 1, &id, points);
    rd_addMosaic(e, 0, 1, &id, points);
    // This asks for 2 to the 60th cells, a product that becomes 0 in 32 bits, while there are
    // points for just one.
    rd_addMosaic(e, 1 << 30, 1 << 30, &id, points);
    rd_addMosaic(e, 1, 1, &id, nullptr);
  });
  rdi_beginPaint(bound.view, 9, 0, 0, 1);
  rdi_displayIcon(bound.view, 7, at, nullptr);
  rdi_displayIcon(bound.view, 8, inside, nullptr);
  rdi_displayTransientRaster(bound.view, nullptr, points, 0, 4, 4, 0, 2, image.data());
  // There are no bytes and only one corner here, so the width of 0 has to be noticed before either
  // is read.
  rdi_displayTransientRaster(bound.view, nullptr, inside, 0, 0, 4, 0, 2, nullptr);
  rdi_endPaint(bound.view);
  // Not one pixel of the 64 x 48 may differ from paper, whether the bad input went into an element
  // or was drawn at once.
  EXPECT_EQ(bound.picture().count(0xFFFFFF), 64u * 48);
}
