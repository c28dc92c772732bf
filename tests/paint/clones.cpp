// Views that show one model, and are painted and searched by turns.
#include <gtest/gtest.h>

#include "tests/view/scene.h"

namespace {

struct Clones : testing::Test {
  Scene scene, clone;

  void show() {
    rd_cloneView(scene.view, clone.view);
    scene.paint();
    look(clone.view, 30);
  }
  // What clicks find there, one after the other, while something else is done between them.
  int count(double x, double y, FunctionRef<void()> between) {
    const double at[] = {x, y};
    int found = 0;
    rd_bookmark(scene.view, 0, 0);
    for (; rd_locate(scene.view, at, 1, 0, nullptr, nullptr); ++found) between();
    rd_bookmark(scene.view, 0, 1);
    return found;
  }
};

TEST_F(Clones, AreSearchedApart) {
  for (int i = 0; i < 4; ++i) scene.square(red, 5 + i, 5, 20);
  show();
  const auto click = [&] {
    const double at[] = {10, 48 - 15};
    rd_locate(clone.view, at, 1, 0, nullptr, nullptr);
  };
  EXPECT_EQ(count(15, 5, [] {}), 4);
  EXPECT_EQ(count(15, 5, [&] { clone.paint(); }), 4);
  EXPECT_EQ(count(15, 5, click), 4);
}

// What is drawn at once looks the same, whatever else was painted since the frame began.
TEST_F(Clones, KeepTheirLightAndTheirLines) {
  const float dim[] = {0.1f, 0.1f, 0.1f}, bright[] = {0.8f, 0.8f, 0.8f};
  const double down[] = {0, 0, -1}, line[] = {40, 5, 0, 60, 5, 0};
  look(scene.view, 0);
  rd_viewSmooth(scene.view, 0, 0);
  rd_addAmbientLight(scene.view, dim);
  rd_addLight(scene.view, bright, 0, nullptr, down, 0, 0);
  RDElement* const e = scene.square(0x808080, 5, 5, 20);
  scene.element(rd_defineMatSymb(red, red, 1, 0), [&](RDElement* strip) { rd_addLineStrip(strip, 2, line); });
  show();
  const double p0[] = {0, 0, -40}, p1[] = {30, 0, 40}, p2[] = {0, 40, -40}, p3[] = {-80, 0, -10};
  ASSERT_NE(rd_defineFrustum(clone.view, p0, p1, p2, p3, 1), 15);
  rd_setRasterLineScale(clone.view, 8);
  Picture alone;
  for (const bool between : {false, true}) {
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 1), 0);
    rd_matSymb(scene.view, 0, red, red, 1, 0);
    rdi_displayLineStrip(scene.view, nullptr, 2, line);
    if (between) clone.paint();
    rdi_displayElement(scene.view, e);
    rdi_displayLineStrip(scene.view, nullptr, 2, line);
    rdi_endPaint(scene.view);
    if (!between) alone = scene.picture();
  }
  EXPECT_TRUE(samePicture(scene.picture(), alone));
  EXPECT_LT(alone.count(seenWhite), 64u * 48u);
}

}  // namespace
