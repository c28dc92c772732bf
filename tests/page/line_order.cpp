// In which order the lines of a page come, where displays with edges show them.
#include <gtest/gtest.h>

#include <string>

#include "page/hidden_lines.h"

namespace {

// The colours of the lines in the order in which they are sent, a letter each.
std::string* sent;

struct Line {
  char colour;
  uint32_t turn;  // in the list
  float depth;    // the larger one is nearer
  Vec2f from, to;
};

// A wall hides what is farther than 3 on the right of x = 100.
std::string order(std::initializer_list<Line> lines, bool hasWall = false) {
  std::string colours;
  sent = &colours;
  ExportCallbacks host;
  host.symbology.function = [](uint32_t line, uint32_t, int32_t, uint32_t, int32_t, int32_t) { *sent += char(line); };
  host.curves.function = [](int32_t, const uint8_t*, const float*, int32_t) {};
  HiddenLines waiting;
  constexpr float unit = 1e-4f;
  const Vec3f wall[] = {{100, 0, 3 * unit}, {300, 0, 3 * unit}, {300, 200, 3 * unit}, {100, 200, 3 * unit}};
  if (hasWall) waiting.faces.add(wall);
  const uint8_t ops[] = {'m', 'l'};
  for (const Line& l : lines) {
    const Vec3f points[] = {{l.from.x, l.from.y, l.depth * unit}, {l.to.x, l.to.y, l.depth * unit}};
    waiting.add({uint32_t(l.colour), 0, 1}, nullptr, 1, true, ops, points, 0, l.turn);
  }
  waiting.orderAsDrawn();
  waiting.send(host);
  return colours;
}

}  // namespace

TEST(LineOrder, IsThatOfTheWindow) {
  const Vec2f left{10, 50}, right{200, 50};
  EXPECT_EQ(order({{'b', 1, 5, left, right}, {'a', 0, 5, left, right}}), "ab") << "edges that two faces share";
  EXPECT_EQ(order({{'b', 1, 2, left, right}, {'a', 0, 5, left, right}}), "ba") << "outlines that stand in a row";
  EXPECT_EQ(order({{'b', 1, 2, left, right}, {'a', 0, 5, {10, 20}, {200, 90}}}), "ab") << "lines that cross";
  const Line edge{'a', 0, 3, {100, 0}, {100, 200}}, behind{'b', 1, 2, left, right};
  EXPECT_EQ(order({edge, behind}, true), "bab") << "the end of a line at the edge of what hides it";
}

TEST(LineOrder, LinesStraightIntoTheDepthTakeNoTime) {
  const ExportCallbacks host;
  HiddenLines waiting;
  const uint8_t ops[] = {'m', 'l', 'l', 'l'};
  for (const uint32_t colour : {1, 2}) {
    const float y = 50 * float(colour);
    const Vec3f points[] = {{10, y, 0}, {100, y, 0}, {100, y, 1e-3f}, {200, y, 1e-3f}};
    waiting.add(ExportLooks{colour, 0, 1}, nullptr, 1, true, ops, points, 0, colour);
  }
  waiting.orderAsDrawn();
  waiting.send(host);  // it went along them for as many pixels as numbers can tell
}
