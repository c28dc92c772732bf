// Edges of what stands near are whole before things of other colours that end behind it.
#include <gtest/gtest.h>

#include <functional>

#include "tests/display/definition.h"
#include "tests/support/exported_picture.h"

namespace {

constexpr uint32_t pale = 0xC0E0FF, dark = 0x804040;  // edges are black before the first and light before the second

struct Room : BoundView {
  explicit Room(bool perspective) : BoundView(160, 120) {
    const double eye[] = {80, 60, 300}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
    rd_defineCamera(view, eye, ahead, up, -80, 80, -60, 60, 100, 600, 300, perspective);
    rd_viewRasterHLine(view, 0, 1);
  }
  void area(uint32_t colour, std::initializer_list<double> corners) {
    element(rd_defineMatSymb(0, colour, 1, 0),
            [&](RDElement* e) { rd_addShape(e, uint32_t(corners.size() / 3), corners.begin(), 1); });
  }
};

// Black pixels that are something else with what is added.
void expectWhole(bool perspective, const std::function<void(Room&)>& near, const std::function<void(Room&)>& far) {
  Picture painted[2], exported[2];
  for (const bool both : {false, true}) {
    Room room(perspective);
    near(room);
    if (both) far(room);
    painted[both] = room.paint(), exported[both] = exportedPicture(room, true, true);
    if (const char* folder = std::getenv("PICTURES"))
      painted[both].writePng(std::string(folder) + "/near" + std::to_string(2 * perspective + both) + ".png"),
          exported[both].writePng(std::string(folder) + "/near" + std::to_string(2 * perspective + both) + "e.png");
  }
  for (const auto& [alone, together] : {std::pair(&painted[0], &painted[1]), {&exported[0], &exported[1]}}) {
    int gaps = 0;
    for (int y = 0; y < 120; ++y)
      for (int x = 0; x < 160; ++x) gaps += alone->at(x, y) == 0 && together->at(x, y) != 0;
    EXPECT_GT(alone->count(0), 100u);
    EXPECT_EQ(gaps, 0) << (alone == &painted[0] ? "painted" : "exported") << (perspective ? " in perspective" : "");
  }
}

}  // namespace

TEST(NearEdges, OfAWallAreWholeWhereAreasEndBehindThem) {
  for (const bool perspective : {false, true})
    expectWhole(
        perspective,
        [](Room& room) {
          room.area(pale, {80.5, 5, 0, 150, 5, 0, 150, 115, 0, 77, 115, 0});
        },
        [](Room& room) {
          for (const double y : {12.0, 24.3, 36.6, 48.9})
            room.area(dark, {30, y, -20, 120, y + 5, -20, 30, y + 7, -20});
          room.area(dark, {20, 65, -20, 78.9, 65, -20, 77.8, 108, -20, 20, 108, -20});  // close beside the edge
        });
}

// A floor whose edge is cut by a clip, from the side, and the foot of a table on it.
TEST(NearEdges, OfAFloorAreWholeBeforeTheFootOfATable) {
  expectWhole(
      false,
      [](Room& room) {
        const Definition below({{{0, 0, -1, -5}}});
        rd_defineTransClip(room.view, 1, 0, nullptr, 0, below.host()), rd_pushTransClip(room.view, 1);
        const double floor[] = {10, 30, 10, 150, 30, 10, 150, 50, 10, 10, 50, 10}, back[] = {0, 0, -50};
        room.element(rd_defineMatSymb(0, pale, 1, 0), [&](RDElement* e) {
          rd_beginSweepExtrude(e, back, nullptr, 1, 1), rd_addShape(e, 4, floor, 1), rd_endSweep(e);
        });
      },
      [](Room& room) {
        const double x[] = {1, 0, 0}, z[] = {0, 0, 1}, foot[] = {80, 50, -20}, top[] = {80, 70, -20};
        room.element(rd_defineMatSymb(0, dark, 1, 0), [&](RDElement* e) { rd_addCone(e, x, z, foot, top, 10, 5, 1); });
      });
}

// Also pixel by pixel where their segments meet: else parts of a picture that are painted anew differ.
TEST(NearEdges, AreAlikeHoweverMuchOfThemIsSeen) {
  const auto paint = [](double radius, bool covered) {
    Room room(false);
    room.element(rd_defineMatSymb(0, pale, 1, 0), [&](RDElement* e) {
      const double centre[] = {70, 60, 0}, slant[] = {0.48, 0.6, 0.64};
      rd_addCircle(e, centre, slant, radius, 1);
    });
    if (covered) room.area(pale, {90, 2, 80, 158, 2, 80, 158, 118, 80, 90, 118, 80});
    return room.paint();
  };
  size_t different = 0;
  for (double radius = 25; radius < 50; radius += 0.7) {
    const Picture whole = paint(radius, false), part = paint(radius, true);
    for (size_t i = 0; i < whole.pixels.size(); ++i) different += i % 160 < 80 && whole.differsAt(i, part, 0);
  }
  EXPECT_EQ(different, 0);
}
