// A host adds, changes and removes elements, paints parts of its windows, stops paints and lets them go on. Painted on
// until nothing is owed, a window shows the picture that is painted at once.
#include <gtest/gtest.h>

#include <memory>
#include <random>

#include "draw/view_record.h"
#include "tests/support/sharp_lines.h"
#include "tests/view/scene.h"

namespace {

struct Kind {
  const char* name;
  void (*display)(RDView*);
  bool flat = false, sorted = false, inset = false, clone = false;
};
const auto wireframe = [](RDView* v) { rd_viewWireframe(v, 1, 0); };
const auto smooth = [](RDView* v) { rd_viewSmooth(v, 1, 0); };
const auto hiddenLine = [](RDView* v) { rd_viewRasterHLine(v, 1, 0); };
const auto withEdges = [](RDView* v) { rd_viewSmooth(v, 1, 1); };
const auto phong = [](RDView* v) { rd_viewPhong(v, 1, 0); };
const auto softened = [](RDView* v) { rd_setInternalFlags(101, 1), withEdges(v); };
const Kind kinds[] = {{"wireframe", wireframe},
                      {"smooth", smooth},
                      {"hidden lines", hiddenLine},
                      {"smooth, with edges", withEdges},
                      {"Phong", phong},
                      {"flat", wireframe, true},
                      {"flat and sorted", wireframe, true, true},
                      {"sorted", smooth, false, true},
                      {"with a viewlet", smooth, false, false, true},
                      {"cloned", wireframe, false, false, false, true},
                      {"cloned, with a viewlet", smooth, false, false, true, true},
                      {"softened by a device", softened}};

class Host {
 public:
  Host(const Kind& kind, uint32_t seed) : random_(seed) {
    const double p0[] = {0, 0, -99}, p1[] = {64, 0, -99}, p2[] = {0, 48, -99}, p3[] = {0, 0, 99};
    kind.flat ? rd_defineFrustum2d(scene_.view, p0, p1, p2, p3) : rd_defineFrustum(scene_.view, p0, p1, p2, p3, 1);
    rd_setDispListAttributes(scene_.view, kind.sorted);
    if (kind.inset) {
      const double middle[] = {32, 24, 0};
      const float paper[] = {0.9f, 1, 0.9f};
      inset_ = rd_createView();
      rd_defineFrustum(inset_, p0, p1, p2, p3, 1);
      rd_setDispListAttributes(inset_, pick(5) ? 0 : 0x100);
      rd_attachViewlet(scene_.view, inset_, middle, 32, 24, nullptr, pick(3) ? paper : nullptr);
    }
    kind.display(scene_.view), sharpenOnDevices(scene_.view);
    if (inset_) sharpenOnDevices(inset_);
    if (kind.clone) {
      clone_ = std::make_unique<Scene>();
      rd_cloneView(scene_.view, clone_->view);
    }
    for (int n = 3 + pick(9); n > 0; --n) add();
    for (Scene* window : windows()) paint(*window, 1);
  }

  void act() {
    Scene& window = *windows()[pick(windows().size())];
    const double origin[] = {double(pick(54)), double(pick(38))}, size[] = {4.0 + pick(60), 4.0 + pick(44)};
    switch (pick(18)) {
      default:
        return add();
      case 4:
        for (int n = pick(9); n > 0; --n) add();
        return;
      case 5:
      case 6:
      case 7:
        return change(pick(3));
      case 8:
        return addTo();
      case 9:
        return void(rd_paintFrame(window.view, 9, origin, size));
      case 10:
        return void(rd_timedPaint(window.view, 9, origin, size, 1, 0));
      case 11:
        return void(rd_paint(window.view, 9, origin, size, pick(2)));
      case 12:
        return void(rd_timedPaint(window.view, 9, nullptr, nullptr, pick(2), 0));
      case 13:
        return void(rd_timedPaint(window.view, 9, nullptr, nullptr, 0, 0));
      case 14:
        return void(rd_paintLast(window.view, 9, pick(3) ? nullptr : origin, pick(3) ? nullptr : size));
      case 15:
        return void(rd_paintFrame(window.view, 9, nullptr, nullptr));
      case 16:
        rd_bookmark(window.view, 1, 0);
        rd_locate(window.view, origin, 3, 0, nullptr, nullptr);
        return rd_bookmark(window.view, 1, 1);
      case 17:
        return void(rd_paint(window.view, 9, nullptr, nullptr, 0));
    }
  }

  void compare() {
    std::vector<Picture> pictures;
    for (Scene* window : windows()) {
      int rounds = 0;
      const bool steps = pick(2);
      do
        steps ? rd_timedPaint(window->view, 9, nullptr, nullptr, 0, 0) : rd_paint(window->view, 9, nullptr, nullptr, 0);
      while (rd_needsPaint(window->view) && ++rounds < 2000);
      ASSERT_LT(rounds, 2000) << "endless";
      rd_paintLast(window->view, 9, nullptr, nullptr);
      pictures.push_back(window->picture());
    }
    for (Scene* window : windows()) {
      paint(*window, 1);
      EXPECT_TRUE(samePicture(window->picture(), pictures[window != &scene_], 1));
    }
  }

 private:
  struct Item {
    RDElement* element;
    RDView* in;
    double x, y, w, h;
    uint32_t flags = 0;
  };

  int pick(size_t n) { return int(random_() % n); }
  const RDMatSymb* colours() {
    static constexpr uint32_t some[] = {red, green, blue, 0x20C0F0, 0xC020C0, 0x808080, 0};
    const uint32_t glass = pick(4) ? 0 : 0x80000000, line = pick(12) ? 0 : 0x60000000;
    return rd_defineMatSymb(some[pick(7)] | line, some[pick(7)] | glass, 1 + pick(2) * pick(4),
                            pick(4) ? 0 : 0xF0F0F0F0);
  }
  std::vector<Scene*> windows() { return clone_ ? std::vector{&scene_, clone_.get()} : std::vector{&scene_}; }
  static void paint(Scene& window, int restart) {
    rd_paint(window.view, 9, nullptr, nullptr, restart);
    rd_paintLast(window.view, 9, nullptr, nullptr);
  }

  void add() {
    const double w = 4 + pick(20), h = 4 + pick(20), x = pick(size_t(64 - w)), y = pick(size_t(48 - h));
    const double z = pick(40) - 20;
    const double corners[] = {x, y, z, x + w, y, z, x + w, y + h, z + 3, x, y + h, z + 3};
    RDElement* const e = rd_beginElement(scene_.cache, scene_.nextId++, nullptr);
    rd_setElemMatSymb(e, colours());
    pick(4) ? rd_addShape(e, 4, corners, pick(5) != 0) : rd_addLineStrip(e, 3, corners);
    rd_endElement(e);
    items_.push_back({e, inset_ && !pick(3) ? inset_ : scene_.view, x, y, w, h});
    rd_assignElementToView(items_.back().in, e, 0);
  }
  // More of an element: when it is assigned again, the next paint shows it.
  void addTo() {
    const Item& item = items_[size_t(pick(items_.size()))];
    if (item.flags & 1) return;
    const double x = item.x, y = item.y, more[] = {x, y, 25, x + 4, y, 25, x + 4, y + 4, 25, x, y + 4, 25};
    rd_expandElement(item.element, nullptr);
    rd_setElemMatSymb(item.element, colours());
    rd_addShape(item.element, 4, more, 1);
    rd_endElement(item.element);
    rd_assignElementToView(item.in, item.element, item.flags);
  }
  // Where something is removed (0), or hidden (1) or highlighted (2) or no longer, the host paints anew.
  void change(uint32_t how) {
    if (items_.size() < 2) return;
    const size_t which = size_t(pick(items_.size()));
    Item& item = items_[which];
    const uint32_t id = item.element->id;
    if (how == 0)
      rd_removeElementIDFromView(item.in, id, nullptr);
    else
      rd_selectElementIDsInView(item.in, 1, &id, nullptr, item.flags ^= how);
    const double origin[] = {item.x - 6, 48 - item.y - item.h - 6}, size[] = {item.w + 12, item.h + 12};
    const double corner[] = {std::max(origin[0], 0.0), std::max(origin[1], 0.0)};
    const bool all = item.in == inset_;
    for (Scene* window : windows())
      if (pick(2))
        rd_paintFrame(window->view, 9, all ? nullptr : corner, all ? nullptr : size);
      else
        rd_paint(window->view, 9, all ? nullptr : corner, all ? nullptr : size, 1);
    if (how == 0) items_.erase(items_.begin() + int(which));
  }

  std::mt19937 random_;
  Scene scene_;
  std::unique_ptr<Scene> clone_;
  RDView* inset_ = nullptr;
  std::vector<Item> items_;
};

int drawn = 0;
struct CountedSquare : RDGeom {
  void draw(RDDrawContext&) override { ++drawn; }
  GeomCode classify(GeomByType&) override { return GeomCode::Points; }
  void releaseStorage(GenericPool& pool) override { pool.free(this); }
};

TEST(Progress, OfManyInstancesOnlyTheOneThatIsAssignedAgainIsPainted) {
  Scene scene;
  RDElement* const e = rd_beginElement(scene.cache, 1, nullptr);
  const double corners[] = {0, 0, 0, 4, 0, 0, 4, 4, 0, 0, 4, 0};
  rd_addShape(e, 4, corners, 1);
  builderOf(e)->add<CountedSquare>();
  rd_endElement(e);
  const auto assign = [&](uint32_t clip) {
    const double place[] = {1, 0, 0, 15. * clip, 0, 1, 0, 20, 0, 0, 1, 0, 0, 0, 0, 1};
    rd_defineTransClip(scene.view, clip, 0, place, 0, nullptr), rd_pushTransClip(scene.view, clip);
    rd_assignElementToView(scene.view, e, 0), rd_popTransClip(scene.view);
  };
  for (const uint32_t clip : {1, 2, 3}) assign(clip);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  drawn = 0, assign(2);
  rd_paint(scene.view, 9, nullptr, nullptr, 0);
  EXPECT_EQ(drawn, 1);
}

// What hides the soft edges of a line, and lies under them, must not depend on the step in which each came.
TEST(Progress, LinesInSpaceCrossAlikeInSteps) {
  Scene scene;
  const double p0[] = {0, 0, -99}, p1[] = {64, 0, -99}, p2[] = {0, 48, -99}, p3[] = {0, 0, 99};
  rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
  for (int i = 0; i < 20; ++i) {
    const double x = i * 3, z = 20 - i, line[] = {x, 2, z, 60 - x, 46, z + 5},
                 square[] = {x, 20, -z, x + 6, 20, -z, x + 6, 26, -z, x, 26, -z};
    const uint32_t glass = i == 1 ? 0x80000000 : 0;
    scene.element(rd_defineMatSymb(0, 0xC0C000 | glass, 1 + i % 2, 0),
                  [&](RDElement* e) { i % 5 == 1 ? rd_addShape(e, 4, square, 1) : rd_addLineStrip(e, 2, line); });
  }
  for (const auto display : {rd_viewSmooth, rd_viewWireframe}) {
    display(scene.view, 0, 0);
    rd_paintFrame(scene.view, 9, nullptr, nullptr);
    const Picture whole = scene.picture();
    int steps = 1;
    for (int first = 1; rd_timedPaint(scene.view, 9, nullptr, nullptr, first, 0) == 100; first = 0) ++steps;
    rd_paintLast(scene.view, 9, nullptr, nullptr);
    EXPECT_GT(steps, 5);
    EXPECT_TRUE(samePicture(scene.picture(), whole, 1));
  }
}

// More of them wait for the faces than are painted between two questions.
TEST(Progress, ThousandsOfLinesInSpaceCrossAlikeInSteps) {
  Scene scene(300, 300);
  const double p0[] = {0, 0, -300}, p1[] = {300, 0, -300}, p2[] = {0, 300, -300}, p3[] = {0, 0, 300};
  rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
  scene.square(blue, 5, 5, 1, -250);
  for (int i = 0; i < 100; ++i)
    scene.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      for (int k = 25 * i; k < 25 * (i + 1); ++k) {
        const double x = k * 37 % 280, y = k * 53 % 280, z = k * 71 % 97,
                     line[] = {x, y, z, x + 20, y + k % 20, 97 - z};
        rd_addLineStrip(e, 2, line);
      }
    });
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture whole = scene.picture();
  for (int first = 1; rd_timedPaint(scene.view, 9, nullptr, nullptr, first, 0) == 100;) first = 0;
  EXPECT_TRUE(samePicture(scene.picture(), whole));
}

// A street is seen where its middle is: what covers that takes away its rims, too, which a part may have alone.
TEST(Progress, WideLinesAreWholeAroundNewFacesAndInParts) {
  for (void (*const show)(RDView*) : {+hiddenLine, +withEdges})
    for (const auto& [width, breadth] : {std::pair(60, 0), {160, 0}, {0, 60}}) {
      Scene scene(160, 220);
      show(scene.view);
      const double way[] = {-20, 110, 0, 180, 110, 0}, origin[] = {60, 84}, size[] = {40, 4};
      scene.element(rd_defineMatSymbExt(red, 0, width, 0, breadth, breadth, 1, 0, 0),
                    [&](RDElement* e) { rd_addLineStrip(e, 2, way); });
      scene.paint();
      scene.square(blue, 70, 100, 20, -5);
      rd_paintFrame(scene.view, 9, origin, size);
      const Picture part = scene.picture();
      rd_paint(scene.view, 9, nullptr, nullptr, 0);
      const Picture rest = scene.picture(), whole = scene.paint();
      EXPECT_EQ(part.at(80, 86), whole.at(80, 86)) << width;
      EXPECT_TRUE(samePicture(rest, whole, 1)) << width;
      scene.square(blue, 110, 100, 20, -5);
      rd_paint(scene.view, 9, nullptr, nullptr, 0);
      const Picture step = scene.picture();
      EXPECT_TRUE(samePicture(step, scene.paint(), 1)) << width;
    }
}

TEST(Progress, LinesOfALeastWidthAreWholeAtTheBorderAndInSteps) {
  constexpr uint32_t leastWidth = 8;
  for (const auto& display : {+wireframe, +withEdges}) {
    Scene scene;
    display(scene.view);
    rd_setViewAttributes(scene.view, rd_getViewAttributes(scene.view) | leastWidth);
    rd_setLTrueMinWidth(scene.view, 20);
    const auto add = [&](double y) {
      const double ends[] = {10, y, 0, 50, y, 0};
      return scene.element(rd_defineMatSymbExt(red, red, 0, 0, 0.5, 0.5, 1, 0, 0),
                           [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
    };
    add(-6);
    EXPECT_EQ(scene.paint().at(30, 1), seenRed);
    RDElement* const line = add(28);
    rd_accumulateRegion(scene.view, 1);
    rd_paint(scene.view, 9, nullptr, nullptr, 0);
    double corner[2], size[2];
    ASSERT_EQ(rd_haveRegion(scene.view, corner, size), 1);
    EXPECT_LE(corner[1], 18);
    const Picture step = scene.picture();
    EXPECT_TRUE(samePicture(step, scene.paint()));
    const double at[] = {30, 20};
    rd_bookmark(scene.view, 0, 0);
    EXPECT_EQ(rd_locate(scene.view, at, 0.5, 0, nullptr, nullptr), line);
  }
}

TEST(Progress, HighlightsThatWidenLinesAreWholeInStepsAndParts) {
  constexpr uint32_t colourAndWidth = 0x11, highlighted = 2;
  for (const auto& display : {+wireframe, +withEdges}) {
    Scene scene;
    display(scene.view);
    rd_setHighlightOverride(scene.view, rd_defineMatSymb(red, red, 21, 0), colourAndWidth, 0);
    const double ends[] = {10, 24, 0, 50, 24, 0}, corner[] = {20, 15}, size[] = {20, 3};
    RDElement* const line =
        scene.element(rd_defineMatSymb(blue, blue, 1, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, ends); });
    scene.paint();
    rd_assignElementToView(scene.view, line, highlighted);
    rd_paint(scene.view, 9, nullptr, nullptr, 0);
    const Picture step = scene.picture(), whole = scene.paint();
    EXPECT_EQ(whole.at(30, 16), seenRed);
    EXPECT_TRUE(samePicture(step, whole));
    rd_paintFrame(scene.view, 9, corner, size);
    EXPECT_TRUE(samePicture(scene.picture(), whole));
  }
}

// They are painted when all else is there, and would take as long without a question.
TEST(Progress, AsksWhileThousandsOfLinesAreLeftThatWaitedForFaces) {
  Scene scene;
  const double p0[] = {0, 0, -99}, p1[] = {64, 0, -99}, p2[] = {0, 48, -99}, p3[] = {0, 0, 99};
  rd_defineFrustum(scene.view, p0, p1, p2, p3, 1);
  scene.square(blue, 5, 5, 30, -50);
  for (int i = 0; i < 3500; ++i) {
    const double x = i % 60, z = i % 40, line[] = {x, 2, z, 60 - x, 46, z, x / 2, 20, z};
    scene.element(rd_defineMatSymb(uint32_t(i) * 4711 % 0xFFFFFF, 0, 3, 0),
                  [&](RDElement* e) { rd_addLineStrip(e, 3, line); });
  }
  addElement<SlowGeometry>(scene);
  rd_paintFrame(scene.view, 9, nullptr, nullptr);
  const Picture whole = scene.picture();
  int steps = 1;
  for (int first = 1; rd_timedPaint(scene.view, 9, nullptr, nullptr, first, 500) == 100; first = 0, ++steps)
    EXPECT_EQ(rd_needsPaint(scene.view), 1);
  if (!rd_isContextAccelerated(scene.view)) { EXPECT_GT(steps, 1); }
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
  EXPECT_TRUE(samePicture(scene.picture(), whole, 1));
}

// What a host draws between two steps may go with the next one: then it has to know.
TEST(Progress, TellsWhereAStepTakesAwayWhatWasDrawnAtOnce) {
  for (const bool anew : {true, false}) {
    Scene scene;
    withEdges(scene.view);
    const double band[] = {2, 46, 0, 60, 2, 0};
    if (!anew) scene.square(green, 4, 4), scene.paint();
    for (int i = 0; i < 6; ++i) scene.square(red, i < 3 ? 4 : 46, i < 3 ? 30 : 6, 8);
    ASSERT_EQ(rd_timedPaint(scene.view, 9, nullptr, nullptr, anew, 0), 100);
    ASSERT_EQ(rdi_beginPaint(scene.view, 9, nullptr, nullptr, 0), 0);
    rd_matSymb(scene.view, 0, blue, 0, 3, 0), rdi_displayLineStrip(scene.view, nullptr, 2, band);
    rdi_endPaint(scene.view);
    for (bool more = true; more;) {
      const Picture before = scene.picture();
      rd_accumulateRegion(scene.view, 1);
      more = rd_timedPaint(scene.view, 9, nullptr, nullptr, 0, 0) == 100;
      double corner[2] = {}, size[2] = {};
      rd_haveRegion(scene.view, corner, size), rd_accumulateRegion(scene.view, 0);
      const Picture after = scene.picture();
      for (int y = 0; y < 48; ++y)
        for (int x = 0; x < 64; ++x) {
          const bool within = x >= corner[0] && y >= corner[1] && x < corner[0] + size[0] && y < corner[1] + size[1];
          ASSERT_TRUE(within || after.at(x, y) == before.at(x, y)) << x << ", " << y;
        }
    }
  }
}

TEST(Progress, EndsWhileAnElementIsReplacedAfterEachStep) {
  Scene scene;
  std::vector<RDElement*> squares;
  for (int i = 0; i < 9; ++i)
    addElement<SlowGeometry>(scene), squares.push_back(scene.square(i % 2 ? red : blue, i, i, 40));
  int steps = 0;
  do {
    ASSERT_LT(steps, 60) << "endless";
    rd_assignElementToView(scene.view, squares[size_t(steps % 3)], 0);
  } while (rd_timedPaint(scene.view, 9, nullptr, nullptr, !steps++, 700) == 100);
  EXPECT_GT(steps, 5);
  EXPECT_EQ(rd_needsPaint(scene.view), 0);
  const Picture last = scene.picture();
  EXPECT_TRUE(samePicture(last, scene.paint()));
}

TEST(Progress, EndsWithThePictureThatIsPaintedAtOnce) {
  for (const Kind& kind : kinds)
    for (uint32_t seed = 0; seed < 60 && !testing::Test::HasFailure(); ++seed) {
      SCOPED_TRACE(testing::Message() << kind.name << ", seed " << seed);
      Host host(kind, seed);
      for (uint32_t n = 3 + seed % 10; n > 0; --n) host.act();
      host.compare();
    }
}

}  // namespace
