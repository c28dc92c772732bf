// Display lists as they are painted: clips, tables and deletions, with the host changing lists in the middle of a
// paint.
#include <gtest/gtest.h>

#include "displaylist/multi_mat.h"
#include "tests/support/seeds.h"
#include "tests/view/scene.h"

namespace {

void definition(std::byte* place, double x0, double x1) {
  auto* piece = reinterpret_cast<ClipDefinitionPiece*>(place);
  *piece = {2, nullptr};
  piece->planes[0] = {{1, 0, 0}, x0, 0};
  piece->planes[1] = {{-1, 0, 0}, -x1, 0};
}

TEST(Painted, ClipsAndTransformsFollowTheirDefinition) {
  Scene s;
  alignas(8) std::byte place[16 + 2 * sizeof(ClipDefinitionPlane)];
  const auto* piece = reinterpret_cast<ClipDefinitionPiece*>(place);
  double rows[16] = {1, 0, 0, 10, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  definition(place, 0, 15);
  rd_defineTransClip(s.view, 1, 0, rows, 0, piece);
  rd_pushTransClip(s.view, 1);
  s.square(red, 0, 0, 30);
  rd_popTransClip(s.view);
  s.square(blue, 0, 35, 10);
  EXPECT_EQ(s.paint().count(seenRed), 15u * 30);
  EXPECT_EQ(s.at(12, 5), seenRed);
  EXPECT_EQ(s.at(27, 5), seenWhite);
  definition(place, 5, 25);
  rd_defineClip(s.view, 1, piece);
  EXPECT_EQ(s.paint().count(seenRed), 20u * 30);
  EXPECT_EQ(s.at(12, 5), seenWhite);
  rows[3] = 20;
  rd_defineTransClip(s.view, 1, 0, rows, 0, nullptr);
  EXPECT_EQ(s.paint().count(seenRed), 30u * 30);
  EXPECT_EQ(s.at(49, 5), seenRed);
  EXPECT_EQ(s.at(5, 40), seenBlue);
}

TEST(Painted, ALampLightsAnElementInEachOfItsPlaces) {
  Scene s;
  rd_viewSmooth(s.view, 0, 0);
  const float light[] = {1, 1, 1};
  const double lamp[] = {35, 5, -100}, ahead[] = {0, 0, 1};  // lights a circle of 15 pixels
  rd_addLight(s.view, light, 0, lamp, ahead, 0.3, 0.3);
  RDElement* const e = s.makeSquare(red, 0, 0);
  for (const uint32_t place : {0, 1}) {
    const double rows[16] = {1, 0, 0, place * 30.0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    rd_defineTransClip(s.view, place + 1, 0, rows, 0, nullptr);
    rd_pushTransClip(s.view, place + 1);
    rd_assignElementToView(s.view, e, 0);
    rd_popTransClip(s.view);
  }
  s.paint();
  EXPECT_GT(s.at(35, 5) >> 16, (s.at(5, 5) >> 16) + 50) << "the second place is lit, the first one is not";
}

TEST(Painted, TablesAndSubElementsChangeTheLooks) {
  Scene s;
  RDElement* e = rd_beginElement(s.cache, 1, nullptr);
  for (uintptr_t key : {1, 2}) {
    const double x = double(key) * 12, corners[] = {x, 0, 0, x + 10, 0, 0, x + 10, 10, 0, x, 10, 0};
    rd_setMatSymbIndex(e, key);
    rd_addShape(e, 4, corners, 1);
  }
  rd_endElement(e);
  RDMultiMatTable* table = rd_createMultiMatTable();
  table->setEntry(1, rd_defineMatSymb(red, red, 1, 0));
  table->setEntry(2, rd_defineMatSymb(blue, blue, 1, 0));
  rd_selectMultiMatTable(s.view, table);
  rd_assignElementToView(s.view, e, 0);
  s.paint();
  EXPECT_EQ(s.at(15, 5), seenRed);
  EXPECT_EQ(s.at(30, 5), seenBlue);
  rd_deleteSubElement(e, 1);
  s.paint();
  EXPECT_EQ(s.at(15, 5), seenWhite);
  EXPECT_EQ(s.at(30, 5), seenBlue) << "what is left keeps its looks";
  rd_deleteMultiMatTable(table);
}

TEST(Painted, ProjectDepthHoldsForWhatIsAssignedAfterIt) {
  for (const double offset : {0.5, 0.0, -0.5}) {
    Scene s;
    rd_viewSmooth(s.view, 0, 0);
    s.square(red, 5, 5, 20, offset < 0 ? 5 : -5);
    s.paint();
    rd_projectDepth(s.view, offset);
    s.square(blue, 5, 5, 20, 0);
    rd_projectDepth(s.view, 0);
    EXPECT_EQ(s.paint().count(offset > 0 ? seenRed : seenBlue), 0u) << offset;
  }
}

// In displays with edges.
TEST(Painted, LinesInANearerLayerHideThoseInTheirPlace) {
  const double eye[] = {0, 0, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  for (const bool perspective : {false, true})
    for (const bool nearestFirst : {false, true}) {
      Scene s;
      rd_viewSmooth(s.view, 0, 1), rd_setViewAttributes(s.view, 0);
      rd_defineCamera(s.view, eye, ahead, up, -32, 32, -24, 24, 10, 200, 100, perspective);
      for (const bool near : {nearestFirst, !nearestFirst, false}) {
        const double z = near && !perspective ? -20 : 0, bend[] = {-20, -10, z, 20, -10, z, 20, 15, z, -20, 5, z};
        RDElement* const e = rd_beginElement(s.cache, s.nextId++, nullptr);
        rd_setElemMatSymb(e, rd_defineMatSymb(near ? red : blue, 0, 1, 0));
        rd_addLineStrip(e, 4, bend);
        rd_endElement(e);
        rd_projectDepth(s.view, near ? 0.5 : 0);
        rd_assignElementToView(s.view, e, 0);
      }
      const Picture picture = s.paint();
      EXPECT_GT(picture.count(seenRed), 90u) << perspective << nearestFirst;
      EXPECT_EQ(picture.count(seenBlue), 0u) << perspective << nearestFirst;
    }
}

TEST(Painted, AReopenedElementKeepsItsLooks) {
  Scene s;
  RDElement* e = rd_beginElement(s.cache, 1, nullptr);
  const auto add = [&](uint32_t colour, double x) {
    const double corners[] = {x, 0, 0, x + 10, 0, 0, x + 10, 10, 0, x, 10, 0};
    rd_setElemMatSymb(e, rd_defineMatSymb(colour, colour, 1, 0));
    rd_addShape(e, 4, corners, 1);
  };
  add(red, 0);
  add(blue, 12);
  rd_endElement(e);
  rd_assignElementToView(s.view, e, 0);
  rd_expandElement(e, nullptr);
  add(green, 24);
  add(red, 36);
  for (const bool closed : {false, true}) {
    if (closed) rd_endElement(e);
    s.paint();
    EXPECT_EQ(s.at(5, 5), seenRed);
    EXPECT_EQ(s.at(16, 5), seenBlue);
    EXPECT_EQ(s.at(28, 5), seenWhite) << "not in the view yet";
    EXPECT_EQ(s.at(40, 5), seenRed);
  }
  rd_assignElementToView(s.view, e, 0);
  s.paint();
  EXPECT_EQ(s.at(16, 5), seenBlue);
  EXPECT_EQ(s.at(28, 5), seenGreen);
}

TEST(Painted, AnyPartOfAnOpenElementMayGrow) {
  Scene s;
  RDElement* const e = rd_beginElement(s.cache, 1, nullptr);
  const auto add = [&](uintptr_t key, double x) {
    const double corners[] = {x, 0, 0, x + 10, 0, 0, x + 10, 10, 0, x, 10, 0};
    rd_setSubElemMatSymb(e, key, rd_defineMatSymb(red, red, 1, 0));
    rd_addShape(e, 4, corners, 1);
  };
  for (uintptr_t key = 1; key <= 300; ++key) add(key, 1000);
  rd_endElement(e);
  rd_assignElementToView(s.view, e, 0);
  rd_expandElement(e, nullptr);
  EXPECT_EQ(s.paint().count(seenRed), 0u);
  add(150, 0);
  EXPECT_EQ(s.paint().count(seenRed), 100u);
}

TEST(Painted, AnElementThatIsEditedInPlaceStaysThere) {
  Scene s;
  RDElement* const below = s.square(red, 0, 0, 30);
  s.square(blue, 20, 20, 30);
  s.paint();
  rd_deleteSubElement(below, uintptr_t(below->matSymb));
  rd_expandElement(below, nullptr);
  rd_setElemMatSymb(below, rd_defineMatSymb(red, red, 1, 0));
  constexpr double corners[] = {0, 0, 0, 25, 0, 0, 25, 25, 0, 0, 25, 0};
  rd_addShape(below, 4, corners, 1);
  rd_endElement(below);
  EXPECT_EQ(s.paint().count(seenRed), 25u * 25 - 5 * 5);
}

// After so many changes their count is the one of the last paint again.
TEST(Painted, ClipsCutWhatIsThereAfterAnyNumberOfChanges) {
  Scene s;
  alignas(8) std::byte place[16 + 2 * sizeof(ClipDefinitionPlane)];
  const auto* piece = reinterpret_cast<ClipDefinitionPiece*>(place);
  definition(place, 0, 50);
  rd_defineTransClip(s.view, 1, 0, nullptr, 0, piece);
  rd_pushTransClip(s.view, 1);
  RDElement* const e = s.square(red, 0, 0, 30);
  s.paint();
  definition(place, 0, 10);
  for (int i = 0; i < 65536; ++i) rd_defineClip(s.view, 1, piece);
  EXPECT_EQ(s.paint().count(seenRed), 10u * 30);
  constexpr double corners[] = {0, 30, 0, 30, 30, 0, 30, 40, 0, 0, 40, 0};
  definition(place, 0, 50);
  rd_defineClip(s.view, 1, piece);
  s.paint();
  for (int i = 1; i <= 65536; ++i) {
    rd_expandElement(e, nullptr);
    if (i == 65536) rd_addShape(e, 4, corners, 1);
    rd_endElement(e);
  }
  EXPECT_EQ(s.paint().count(seenRed), 40u * 30);
}

// Clips lose the elements that bound them while all lists are being looked through.
TEST(Painted, AClipGetsAnyNumberOfNewBounds) {
  Scene s;
  RDElement* bound = s.makeSquare(blue, 0, 0, 10);
  rd_defineTransClipFill(s.view, 1, 0, nullptr, 0, bound);
  rd_pushTransClip(s.view, 1);
  s.square(red, 0, 0, 30);
  for (int i = 0; i <= 32768; ++i) {
    rd_deleteElement(bound);
    bound = s.makeSquare(blue, 0, 0, 20);
    rd_defineClipFill(s.view, 1, bound);
  }
  EXPECT_EQ(s.paint().count(seenRed), 20u * 20);
}

// That view records what is drawn, and paints nothing.
TEST(Painted, ClipsCutWhileAnotherViewCaptures) {
  Scene s, other;
  alignas(8) std::byte place[16 + 2 * sizeof(ClipDefinitionPlane)];
  definition(place, 0, 15);
  rd_defineTransClip(s.view, 1, 0, nullptr, 0, reinterpret_cast<ClipDefinitionPiece*>(place));
  rd_pushTransClip(s.view, 1);
  s.square(red, 0, 0, 30);
  ASSERT_EQ(rdi_beginPaintCapture(other.view), 0);
  EXPECT_EQ(s.paint().count(seenRed), 15u * 30);
  rdi_endPaint(other.view);
}

// As when a host drags an element that both views show.
TEST(Painted, ClipsMoveInAllOpenFrames) {
  Scene s, other;
  RDElement* const e = s.makeSquare(red, 5, 5);
  double rows[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  rd_defineTransClip(s.view, 1, 0, rows, 0, nullptr);
  ASSERT_EQ(rd_cloneView(s.view, other.view), 0);
  for (RDView* const view : {s.view, other.view}) {
    ASSERT_EQ(rdi_beginPaint(view, 9, nullptr, nullptr, 1), 0);
    rd_pushTransClip(view, 1);
  }
  for (const double x : {0, 20}) {
    rows[3] = x;
    rd_defineTransClip(s.view, 1, 0, rows, 0, nullptr);
    for (RDView* const view : {s.view, other.view}) rdi_displayElement(view, e);
  }
  for (const Scene* const each : {&s, &other}) {
    rd_popTransClip(each->view), rdi_endPaint(each->view);
    EXPECT_EQ(each->picture().count(seenRed), 200u);
  }
}

// Only the paint that still has to draw its glass keeps that.
TEST(Painted, ACacheThatIsDeletedGoesFromAllViews) {
  Scene shows, draws;
  RDCache* const file = rd_createCache(0);
  const auto add = [&](uint32_t colour, uint32_t id) {
    const double corners[] = {5, 5, 0, 25, 5, 0, 25, 25, 0, 5, 25, 0};
    RDElement* const e = rd_beginElement(file, id, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(colour, colour, 1, 0)), rd_addShape(e, 4, corners, 1), rd_endElement(e);
    return e;
  };
  rd_assignElementToView(shows.view, add(red, 7), 0);
  rdi_beginPaint(draws.view, 9, nullptr, nullptr, 1);
  rdi_displayElement(draws.view, add(halfRed, 8));
  rdi_endPaint(draws.view);
  rd_deleteCache(file);
  EXPECT_EQ(rd_checkElementIDInView(shows.view, 7, nullptr), 0);
  EXPECT_EQ(shows.paint().count(seenWhite), 64u * 48);
  rd_paintLast(draws.view, 9, nullptr, nullptr);
}

// Pushed for what is drawn at once, it may stay for many paints.
TEST(Painted, ATemporaryClipHoldsUntilItIsPopped) {
  Scene s;
  RDElement* const wide = s.makeSquare(red, 0, 0, 40);
  rdi_pushTransClipFill(s.view, 0, nullptr, 0, s.makeSquare(blue, 10, 10));
  for (const size_t seen : {100u, 100u, 1600u}) {
    if (seen > 100) rd_popTransClip(s.view);
    rdi_beginPaint(s.view, 9, nullptr, nullptr, 1);
    rdi_displayElement(s.view, wide);
    rdi_endPaint(s.view);
    EXPECT_EQ(s.picture().count(seenRed), seen);
  }
}

TEST(Painted, GlassThatIsEditedAmidAPaintIsShownAsItWas) {
  Scene s;
  RDElement* const pane = s.square(halfRed, 0, 0);
  s.paint();
  rd_expandElement(pane, nullptr);
  const double corners[] = {20, 0, 0, 30, 0, 0, 30, 10, 0, 20, 10, 0};
  rd_setElemMatSymb(pane, rd_defineMatSymb(blue, blue, 1, 0));
  rd_addShape(pane, 4, corners, 1);
  rd_endElement(pane);
  rd_paintLast(s.view, 9, nullptr, nullptr);
  EXPECT_NE(s.at(5, 5), seenWhite);
  EXPECT_EQ(s.at(25, 5), seenWhite);
}

TEST(Painted, RemovedElementsMissTheLaterPasses) {
  Scene s;
  RDElement* first = s.square(halfRed, 0, 0);
  s.square(halfRed, 12, 0);
  s.paint();
  rd_removeElementIDFromView(s.view, first->id, nullptr);
  rd_paintLast(s.view, 9, nullptr, nullptr);
  EXPECT_EQ(s.at(5, 5), seenWhite);
  EXPECT_NE(s.at(16, 5), seenWhite);
}

Scene* painting = nullptr;
RDElement* victims[3];

TEST(Painted, DeletionsFromTheProgressCallback) {
  Scene s;
  painting = &s;
  victims[0] = s.square(red, 0, 0);
  victims[1] = s.square(0x80FF0000, 12, 0);  // waits for the transparent pass when the callback comes
  addElement<SlowGeometry>(s);
  victims[2] = s.square(red, 24, 0);
  s.square(blue, 36, 0);
  const auto removeAll = []() -> int32_t {
    for (RDElement* e : victims) rd_deleteElement(e);
    painting->square(green, 48, 0);
    return 0;
  };
  EXPECT_EQ(rd_paintCB(s.view, 2, nullptr, nullptr, 1, removeAll), 0);
  EXPECT_EQ(s.at(28, 5), seenWhite);
  EXPECT_EQ(s.at(40, 5), seenBlue);
  s.paint(2);
  for (int x : {5, 16, 28}) EXPECT_EQ(s.at(x, 5), seenWhite) << x;
  EXPECT_EQ(s.at(50, 5), seenGreen);
  // The cache itself, with all that is being painted.
  EXPECT_EQ(rd_paintCB(s.view, 2, nullptr, nullptr, 1, []() -> int32_t { return rd_deleteCache(painting->cache), 0; }),
            0);
  EXPECT_EQ(s.paint().count(seenWhite), size_t(64 * 48));
}

// Other threads may still be at the meshes that a host deletes, and builds anew, in the middle of a paint.
TEST(Painted, MeshesAreSeenThatWereDeletedAfterTheirTurn) {
  static uint32_t id = 99;
  static RDCache* cache;
  static std::vector<RDElement*> elements;
  const auto pyramid = [](double x, double y) {
    static constexpr int32_t faces[] = {1, 2, 5, 2, 3, 5, 3, 4, 5, 4, 1, 5};
    const double corners[] = {x, y, 0, x + 4, y, 0, x + 4, y + 4, 0, x, y + 4, 0, x + 2, y + 2, 8};
    RDElement* const e = rd_beginElement(cache, ++id, nullptr);
    rd_setElemMatSymb(e, rd_defineMatSymb(red, red, 1, 0));
    rd_addIndexPolys(e, 3, 12, faces, nullptr, nullptr, corners, nullptr, nullptr, 0);
    rd_endElement(e);
    return e;
  };
  static const auto build = [=](double from) {
    elements.clear();
    for (int i = 0; i < 192; ++i) elements.push_back(pyramid(from + i % 16 * 4, i / 16 * 4));
  };
  const RDProgressCallback changes[] = {[]() -> int32_t { return 0; },
                                        []() -> int32_t {
                                          for (RDElement* e : elements) rd_deleteElement(e);
                                          return build(100), 0;
                                        },
                                        []() -> int32_t { return rd_resetCache(cache), build(100), 0; }};
  Picture untouched;
  for (const RDProgressCallback change : changes) {
    Scene s;
    cache = s.cache;
    rd_viewSmooth(s.view, 0, 0);
    build(0);
    for (RDElement* e : elements) rd_assignElementToView(s.view, e, 0);
    addElement<SlowGeometry>(s), addElement<SlowGeometry>(s);  // the host is asked between them
    EXPECT_EQ(rd_paintCB(s.view, 9, nullptr, nullptr, 1, change), 0);
    if (change == changes[0]) untouched = s.picture();
    EXPECT_TRUE(samePicture(s.picture(), untouched));
  }
  EXPECT_EQ(untouched.count(seenWhite), 0u);
}

// All in one: lists change between and during paints, immediate and captured ones too.
class Host : public Scene {
 public:
  explicit Host(uint32_t seed) : random_(seed) { current_ = this; }

  void step() {
    definition(place_, pick(20), 20 + pick(40));
    RDElement* e = all_[pick(uint32_t(all_.size()))];
    const uint32_t colour = pick(3) ? 0xFF << 8 * pick(3) : 0x80000000 + pick(0xFFFFFF);
    switch (pick(26)) {
      case 0:
      case 1:
      case 2:
      case 3:
        all_.push_back(square(colour, pick(60), pick(40), 1 + pick(30)));
        return;
      case 4:
        return rd_deleteElement(e);
      case 5:
        rd_removeElementIDFromView(view, pick(nextId), nullptr);
        return;
      case 6:
        return rd_assignElementToView(view, e, pick(4));
      case 7:
        return rd_defineTransClip(view, 1 + pick(3), 0, rows_, 0, piece_);
      case 8:
        return rd_defineTransClipFill(view, 1 + pick(3), 0, rows_, 0, e);
      case 9:
        rd_pushTransClip(view, 1 + pick(3));
        return;
      case 10:
        return rd_popTransClip(view);
      case 11:
        return pick(2) ? rd_selectAltList(view) : rd_selectMainList(view);
      case 12:
      case 13:
        rd_paintCB(view, pick(2) ? 9 : 2, nullptr, nullptr, pick(2), callback);
        return;
      case 14:
        rd_paintLast(view, 9, nullptr, nullptr);
        return;
      case 15:
        pick(2) ? rdi_beginPaint(view, 9, nullptr, nullptr, pick(2)) : rdi_beginPaintCapture(view);
        return;
      case 16:
      case 17:
        rdi_displayElement(view, e);
        return;
      case 18:
        return rdi_pushTransClip(view, 0, rows_, 0, piece_);
      case 19:
        return rdi_pushTransClipFill(view, 0, rows_, 0, e);
      case 20:
        rdi_endPaint(view);
        return;
      case 21: {
        const double range[] = {double(pick(60)), 0, -1, 60, 40, 1};
        return pick(2) ? void(rdi_pushBoundingRange(view, range)) : rdi_popBoundingRange(view);
      }
      case 22:
        return pick(8) ? rd_setElemWireMode(e, pick(2), pick(2)) : rd_resetCache(cache);
      case 23:
        rd_expandElement(e, nullptr);
        rd_setMatSymbIndex(e, pick(3));
        rd_endElement(e);
        return;
      case 24:
        return addElement<SlowGeometry>(*this);
      case 25:
        return pick(8) ? rd_deleteSubElement(e, pick(3)) : rd_resetView(view);
    }
  }

 private:
  static int32_t callback() {
    for (int i = 0; i < 3; ++i) current_->step();
    return current_->pick(8) == 0;
  }
  uint32_t pick(uint32_t n) { return uint32_t(random_() % n); }

  static inline Host* current_ = nullptr;
  std::mt19937 random_;
  std::vector<RDElement*> all_ = {nullptr};
  alignas(8) std::byte place_[16 + 2 * sizeof(ClipDefinitionPlane)];
  const ClipDefinitionPiece* piece_ = reinterpret_cast<ClipDefinitionPiece*>(place_);
  double rows_[16] = {1, 0, 0, 1, 0, 1, 0, 2, 0, 0, 1, 0, 0, 0, 0, 1};
};

TEST(Painted, FuzzAroundPaints) {
  forEachSeed(4, [](uint32_t seed) {
    Host host(seed);
    for (int i = 0; i < 300; ++i) host.step();
    rdi_endPaint(host.view);
    rd_resetView(host.view);
    rd_selectMainList(host.view);
    host.square(red, 0, 0);
    EXPECT_EQ(host.paint().count(seenRed), 100u) << "the next paint is right";
  });
}

}  // namespace
