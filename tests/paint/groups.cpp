// Walks pass over groups of elements that lie out of sight: after any edits the results are those of a walk that looks
// at every element.
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "tests/display/definition.h"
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
    int clips = pick(9) ? 0 : 1 + pick(2);
    for (int i = 0; i < clips; ++i) rd_pushTransClip(view, 1 + uint32_t(pick(3)));
    rd_assignElementToView(view, e, pick(50) ? 0 : 1 + uint32_t(pick(2)));
    for (; clips; --clips) rd_popTransClip(view);
  }
  // Upright or not, a part or all but one, or everything.
  Definition section() {
    const double x = pick(200), y = pick(120), w = 9 + pick(60), h = 9 + pick(60);
    switch (pick(4)) {
      case 0:
        return {rectangle(x, y, x + w, y + h)};
      case 1:
        return {{{-1, 0, 0, -x}}, {{1, 0, 0, x + w}}, {{0, -1, 0, -y}}, {{0, 1, 0, y + h}}};
      case 2:
        return {{{w, h, 0, w * x + h * y}, {-1, 0.1, 0.2, -x - w}}};
    }
    return {};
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
        const double turn = pick(3) ? 0 : pick(7), c = std::cos(turn), s = std::sin(turn);
        const double place[] = {c, -s, 0, double(pick(200) - 100), s, c, 0, double(pick(99)), 0, 0, 1, 0};
        return rd_defineTransClip(view, 1 + uint32_t(pick(3)), !pick(9), place, pick(3), section().host());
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

TEST(Groups, ShowEdgesThatReachIntoTheView) {
  Scene scene;
  rd_viewSmooth(scene.view, 0, 1);
  rd_setEdgeStyle(scene.view, 0, 16, 0, nullptr, 0);
  RDElement* const beside = scene.square(red, -44, 4, 40);
  const double at[] = {1, 24};
  EXPECT_NE(scene.paint().at(1, 24), seenWhite);
  rd_bookmark(scene.view, 0, 0);
  EXPECT_EQ(rd_locate(scene.view, at, 0.5, 0, nullptr, nullptr), beside);
}

// One drawing stands in many places of a sheet, a small part in each. A click looks for it where it is seen.
TEST(Groups, AreSearchedWhereClipsLeaveSomething) {
  static int drawn;
  struct Counted : RDGeom {
    void draw(RDDrawContext&) override { ++drawn; }
    GeomCode classify(GeomByType&) override { return GeomCode::Points; }
    void releaseStorage(GenericPool& pool) override { pool.free(this); }
  };
  Scene scene(400, 300);
  RDElement* const e = rd_beginElement(scene.cache, 1, nullptr);
  builderOf(e)->setOriginOnce(Vec3d());
  builderOf(e)->add<Counted>();
  const Vec3f ends[] = {{-1000, -1000, 0}, {1000, 1000, 0}};
  e->growRange(2, ends);
  rd_endElement(e);
  for (uint32_t i = 0; i < 40; ++i) {
    const double place[] = {0, -1, 0, 25 + i % 8 * 50.0, 1, 0, 0, 25 + i / 8 * 50.0, 0, 0, 1, 0};
    rd_defineTransClip(scene.view, 1 + i, 0, place, 0, Definition{rectangle(-20, -20, 20, 20)}.host());
    rd_pushTransClip(scene.view, 1 + i), rd_assignElementToView(scene.view, e, 0), rd_popTransClip(scene.view);
  }
  scene.paint();
  const double point[] = {125, 75};
  const auto searched = [&] {
    drawn = 0, rd_bookmark(scene.view, 0, 0), rd_locate(scene.view, point, 1, 0, nullptr, nullptr);
    return drawn;
  };
  EXPECT_EQ(searched(), 1);
  rd_defineClip(scene.view, 1, nullptr);
  EXPECT_EQ(searched(), 2) << "it is whole in one place now";
}

}  // namespace
