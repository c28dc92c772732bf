// Walks pass over groups of elements that lie out of sight: after any edits the results are those of a walk that looks
// at every element.
#include <gtest/gtest.h>

#include <random>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "tests/view/scene.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

// A drawing much larger than the view, in districts, that is edited at random.
struct Town : Scene {
  std::mt19937 random;
  std::vector<RDElement*> elements;
  const bool perspective;

  Town(uint32_t seed, bool inDepth) : random(seed), perspective(inDepth) {
    const float look[] = {0, 1, 0};
    rd_setHighlightMode(view, 0, pick(3), look, look);
    const std::vector<uint32_t> texels(144, 0xFF00FF00);
    rd_defineIcon(7, "", 12, 12, 0, 0, texels.data());
    for (int i = 0; i < 500; ++i) assign(build(i / 25));
    lookAround();
  }
  int pick(int n) { return int(random() % uint32_t(n)); }

  void draw(RDElement* e, int district) {
    const double x = district % 5 * 64 + pick(40), y = district / 5 % 4 * 48 + pick(30);
    const double corners[] = {x, y, 0, x + 1 + pick(20), y, 0, x + 9, y + 1 + pick(15), double(pick(3))};
    if (!pick(30)) return rd_addIcon(e, 7, 7, corners, nullptr);
    pick(3) ? rd_addLineStrip(e, 3, corners) : rd_addShape(e, 3, corners, 1);
  }
  RDElement* build(int district) {
    RDElement* e =
        pick(8) ? rd_beginElement(cache, nextId++, nullptr) : rd_beginElement2d(cache, nextId++, nullptr, pick(5));
    rd_setElemMatSymb(e, rd_defineMatSymb(pick(30) ? red : halfRed, pick(30) ? blue : halfRed, pick(4), 0));
    draw(e, district);
    rd_endElement(e);
    elements.push_back(e);
    return e;
  }
  void assign(RDElement* e) {
    const bool moved = !pick(40);
    if (moved) rd_pushTransClip(view, 1 + uint32_t(pick(2)));
    rd_assignElementToView(view, e, pick(50) ? 0 : 1 + uint32_t(pick(2)));
    if (moved) rd_popTransClip(view);
  }
  int32_t lookAround() {
    const double x = pick(260), y = pick(160), w = pick(5) ? 20 + pick(80) : 20000, h = w * 0.75;  // or from afar
    if (!perspective) {
      const double p0[] = {x, y, -10}, p1[] = {x + w, y, -10}, p2[] = {x, y + h, -10}, p3[] = {x, y, 10};
      return rd_defineFrustum(view, p0, p1, p2, p3, 1);
    }
    const double eye[] = {x, y - w, w}, ahead[] = {double(pick(5) - 2), 3, -2}, up[] = {0, 0, 1};
    return rd_defineCamera(view, eye, ahead, up, -w / 2, w / 2, -h / 2, h / 2, 1, 9 * w, 2 * w, 1);
  }
  void edit() {
    RDElement*& e = elements[size_t(pick(int(elements.size())))];
    switch (pick(8)) {
      case 0:
        rd_deleteElement(e);
        e = elements.back();
        elements.pop_back();
        return assign(build(pick(20)));
      case 1:
        rd_expandElement(e, nullptr);
        if (pick(2)) rd_setElemMatSymb(e, rd_defineMatSymb(green, green, 1, 0));
        draw(e, pick(20));
        rd_endElement(e);
        return pick(2) ? assign(e) : void();
      case 2:
        rd_highlightElement(e, pick(2));
        return;
      case 3:
        rd_selectElementIDsInView(view, 1, &e->id, nullptr, uint32_t(pick(3)));
        return;
      case 4:
        rd_removeElementIDFromView(view, e->id, nullptr);
        return pick(2) ? assign(e) : void();
      case 5: {
        const double shift[] = {1, 0, 0, double(pick(200) - 100), 0, 1, 0, double(pick(99)), 0, 0, 1, 0};
        return rd_defineTransClip(view, 1 + uint32_t(pick(2)), 0, shift, pick(3), nullptr);
      }
      case 6:
        return rd_deleteSubElement(e, e->symbologyKey);
    }
  }
  // What a host sees of a paint. `each` has all elements visited: none is passed over when hidden edges have a width of
  // their own, or when no range is culled.
  struct Seen {
    Picture picture;
    bool owesLaterPasses;
    std::vector<uint32_t> located;
  };
  Seen look(Vec2d point, bool each) {
    RDRenderState& state = view->renderState;
    const Restore options(state.edge.hiddenOptions, each ? uint16_t(EdgeOption::Width) : state.edge.hiddenOptions);
    Seen seen;
    rd_paint(view, 9, nullptr, nullptr, 1);
    seen.owesLaterPasses = hasLaterPasses(*view);
    rd_paintLast(view, 9, nullptr, nullptr);
    seen.picture = picture();
    const Restore culling(state.rangeCulling, !each);
    rd_bookmark(view, 0, 0);
    for (uint32_t id; rd_locate(view, &point.x, 4, 0, nullptr, &id);) seen.located.push_back(id);
    return seen;
  }
};

TEST(Groups, ChangeNothingThatAHostSees) {
  for (uint32_t seed = 0; seed < 12; ++seed) {
    Town town(seed, seed % 2);
    if (seed % 3 == 2) rd_viewSmooth(town.view, 0, 0);
    for (int i = 0; i < 60; ++i) {
      for (int k = town.pick(9); k > 0; --k) town.edit();
      const int size = 4 + 2 * (i % 9);
      const std::vector<uint32_t> texels(size_t(size * size), 0xFFFF8000);
      if (i % 7 == 3) rd_defineIcon(7, "", size, size, 0, 0, texels.data());
      if (town.pick(3)) town.lookAround();
      const Vec2d point{double(town.pick(64)), double(town.pick(48))};
      const Town::Seen expected = town.look(point, true), seen = town.look(point, false);
      ASSERT_TRUE(samePicture(seen.picture, expected.picture)) << seed << " " << i;
      ASSERT_EQ(seen.owesLaterPasses, expected.owesLaterPasses) << seed << " " << i;
      ASSERT_EQ(seen.located, expected.located) << seed << " " << i;
    }
  }
}

// Highlighted elements wait for the last pass, wherever they are.
TEST(Groups, AreVisitedOnceAnElementOutOfSightIsHighlighted) {
  const auto byElement = [](Scene&, RDElement* e) { rd_highlightElement(e, 1); };
  const auto byId = [](Scene& scene, RDElement* e) { rd_selectElementIDsInView(scene.view, 1, &e->id, nullptr, 2); };
  for (void (*const highlight)(Scene&, RDElement*) : {+byElement, +byId}) {
    Scene scene;
    rd_setHighlightMode(scene.view, 0, 2, nullptr, nullptr);
    RDElement* const far = scene.square(red, 900, 900);
    scene.paint();
    EXPECT_FALSE(hasLaterPasses(*scene.view));
    highlight(scene, far);
    scene.paint();
    EXPECT_TRUE(hasLaterPasses(*scene.view));
  }
}

}  // namespace
