// Windows whose frames are open at the same time, and looks at their pictures meanwhile: each frame ends with the
// picture that it has alone.
#include <gtest/gtest.h>

#include <array>
#include <random>

#include "tests/support/seeds.h"
#include "tests/view/scene.h"

namespace {

// A window with elements that its host draws one after the other.
struct Drawn : Scene {
  std::vector<RDElement*> elements;
  size_t next = 0;

  explicit Drawn(std::mt19937& random) {
    const auto pick = [&](uint32_t n) { return int(random() % n); };
    const int display = pick(7);
    if (display == 1 || display == 2) rd_viewRasterHLine(view, 1, display == 2);
    if (display == 3 || display == 4) rd_viewSmooth(view, 1, display == 4);
    if (display > 4) rd_viewPhong(view, 1, display == 6);
    const double p0[] = {0, 0, -99}, p1[] = {64, 0, -99}, p2[] = {0, 48, -99}, p3[] = {0, 0, 99};
    rd_defineFrustum(view, p0, p1, p2, p3, 1);
    for (int n = 2 + pick(5); n > 0; --n) {
      const double w = 4 + pick(40), h = 4 + pick(30), x = pick(60), y = pick(40), z = pick(40) - 20;
      const double corners[] = {x, y, z, x + w, y, z, x + w, y + h, z + 3, x, y + h, z + 3};
      constexpr uint32_t colours[] = {red, green, blue, 0x808080, halfRed};
      const uint32_t colour = colours[pick(5)];
      RDElement* const e = rd_beginElement(cache, nextId++, nullptr);
      rd_setElemMatSymb(e, rd_defineMatSymb(colour & 0xFFFFFF, colour, 1 + pick(3), 0));
      pick(3) ? rd_addShape(e, 4, corners, 1) : rd_addLineStrip(e, 3, corners);
      rd_endElement(e);
      elements.push_back(e);
    }
  }
  void begin() {
    next = 0;
    EXPECT_EQ(rdi_beginPaint(view, 9, nullptr, nullptr, 1), 0);
  }
  bool draw() {
    if (next < elements.size()) rdi_displayElement(view, elements[next]);
    return ++next < elements.size();
  }
  Picture end() {
    rdi_showTransparent(view);
    EXPECT_EQ(rdi_endPaint(view), 0);
    return picture();
  }
  void look(int how) {
    std::array<uint8_t, 64 * 48 * 4> bytes;
    if (how == 0) rdi_showProgress(view);
    if (how == 1) rd_refresh(view, 8, 1, nullptr, nullptr);
    if (how == 2) rd_readPixels(view, 8, 0, 0, 1, 256, 64, 48, 1, bytes.data());
  }
};

TEST(Turns, LeaveEachPictureAsItIsAlone) {
  forEachSeed(60, [](uint32_t seed) {
    std::mt19937 random(seed);
    Drawn first(random), second(random);
    Drawn* const windows[] = {&first, &second};
    std::vector<Picture> alone;
    for (Drawn* w : windows) {
      w->begin();
      while (w->draw()) {}
      alone.push_back(w->end());
    }
    for (Drawn* w : windows) w->begin();
    for (bool more = true; more;) {
      Drawn& w = *windows[random() % 2];
      w.look(int(random() % 6));
      w.draw();
      more = first.next < first.elements.size() || second.next < second.elements.size();
    }
    for (size_t i = 0; i < 2; ++i) {
      const Picture seen = windows[i]->end();
      EXPECT_TRUE(samePicture(seen, alone[i], 1));
    }
  });
}

}  // namespace
