// In which order the lines of a page come, where displays with edges show them.
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "page/hidden_lines.h"

namespace {

// The colours of the lines in the order in which they are sent, a letter each.
std::string* sent;

std::string order(bool perspective, std::initializer_list<std::array<float, 4>> lines) {
  std::string colours;
  sent = &colours;
  ExportCallbacks host;
  host.symbology.function = [](uint32_t line, uint32_t, int32_t, uint32_t, int32_t, int32_t) { *sent += char(line); };
  host.curves.function = [](int32_t, const uint8_t*, const float*, int32_t) {};
  HiddenLines waiting;
  const uint8_t ops[] = {'m', 'l'};
  for (const auto& [turn, depth, start, end] : lines) {
    const ExportLooks looks{uint32_t('a' + int(turn)), 0, 1};
    const Vec3f points[] = {{10, start, depth * 1e-4f}, {200, end, depth * 1e-4f}};
    waiting.add(looks, nullptr, 1, true, ops, points, 0, uint32_t(turn));
  }
  waiting.orderAsDrawn(perspective);
  waiting.send(host);
  return colours;
}

}  // namespace

// Each line has its turn in the list, its depth, and where it starts and ends. The larger depth is nearer.
TEST(LineOrder, IsThatOfTheWindow) {
  EXPECT_EQ(order(false, {{1, 5, 50, 50}, {0, 5, 50, 50}}), "ab") << "edges that two faces share";
  EXPECT_EQ(order(false, {{1, 2, 50, 50}, {0, 5, 50, 50}}), "ba") << "outlines that stand in a row";
  EXPECT_EQ(order(false, {{1, 2, 50, 50}, {0, 5, 20, 90}}), "ab") << "lines that cross";
  EXPECT_EQ(order(true, {{1, 2, 50, 50}, {0, 5, 50, 50}}), "ab") << "in perspective";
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
  waiting.orderAsDrawn(false);
  waiting.send(host);  // it went along them for as many pixels as numbers can tell
}
