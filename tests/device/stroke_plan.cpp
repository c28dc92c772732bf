// In which steps strokes are drawn. No device is needed.
#include <gtest/gtest.h>

#include <ostream>
#include <variant>
#include <vector>

#include "device/strokes.h"

using device::LineTest;
using device::Strokes;
using Step = Strokes::Step;

namespace device {
static void PrintTo(const Step& s, std::ostream* out) {
  *out << s.from << '-' << s.to << " part " << int(s.part) << " alike " << int(s.alike) << (s.hides ? " hides" : "")
       << (s.covers ? " covers" : "") << (s.apart ? " apart" : "") << (s.wholly ? " wholly" : "");
}
}  // namespace device

namespace {

constexpr uint32_t black = 0xFF000000;

// Ten pixels in a row.
Strokes::Thin line(float z, float slope = 0) {
  Strokes::Thin t{};
  t.z = z, t.dz = slope, t.m = 9.3f, t.flags = Strokes::AlongX | Strokes::Smooth | 10u << 16;
  t.full = t.scale = 1, t.pattern = ~0u, t.bits = 32, t.from = t.to = black;
  return t;
}
Strokes::Mask mask(float z, uint32_t flags, float slope = 0) {
  return {.x = 2,
          .y = 9,
          .width = 4,
          .height = 1,
          .z = z,
          .dzdx = slope,
          .dzdy = 0,
          .flags = flags,
          .colour = black,
          .pitch = 1,
          .middle = {}};
}
Strokes::Mask character(float z) { return mask(z, 0); }
Strokes::Mask roundEnd(float z, float slope) { return mask(z, Strokes::Line, slope); }
Strokes::Face face(uint32_t colour = black) {
  return {{0, 9, 9, 0}, {0, 0, 9, 9}, {0.4f, 0.4f, 0.4f, 0.4f}, {colour, colour, colour, colour}};
}

using AnyStroke = std::variant<Strokes::Thin, Strokes::Mask, Strokes::Face>;
struct Row {
  const char* name;
  std::vector<AnyStroke> strokes;
  Strokes::Task task;
  std::vector<Step> steps;
  bool areAreas = false;
};

TEST(StrokePlan, LeavesNoHaloInFewSteps) {
  using enum Strokes::Part;
  using enum Strokes::Alike;
  const std::vector<AnyStroke> crossing = {line(0.5f, 0.01f), line(0.4f)}, manyFaces(500, face()),
                               manyLines(500, line(0.5f)), textAmongLines = {line(0.5f), character(0.5f), line(0.5f)};
  const Row rows[] = {
      {"lines in one plane", {line(0.5f), line(0.5f)}, {}, {{0, 2, All, Solid}}},
      {"fills behind them come later",
       {line(0.5f), line(0.5f)},
       {.more = true},
       {{0, 2, All, Solid, false}, {0, 2, Depth, Solid}}},
      {"the nearer one came first",
       {line(0.5f), line(0.4f)},
       {.more = true},
       {{0, 1, All, Solid, false}, {0, 1, Depth, Solid}, {1, 2, All, Solid, false}, {1, 2, Depth, Solid}}},
      {"lines in space",
       crossing,
       {.loose = 0},
       {{1, 2, Deep, Solid, true, false, false, true},
        {0, 1, Deep, Solid},
        {1, 2, All, Solid, false},
        {1, 2, Depth, Solid},
        {0, 1, Soft, Solid, false}}},
      {"lines in planes along the screen", {line(0.5f), line(0.4f)}, {.loose = 0}, {{0, 2, All, Solid}}},
      {"glass behind lines in space comes later",
       {line(0.5f, 0.01f), line(0.4f, 0.01f)},
       {.more = true, .loose = 0},
       {{0, 2, Deep, Solid}, {0, 2, Soft, Solid, false}, {0, 2, Depth, Solid}}},
      {"round ends in space",
       {roundEnd(0.5f, 0.01f), roundEnd(0.5f, -0.01f), roundEnd(0.4f, 0)},
       {.loose = 0},
       {{2, 3, Deep, None, true, false, false, true},
        {0, 2, Deep},
        {2, 3, All, None, false},
        {2, 3, Depth},
        {0, 2, Soft, None, false}}},
      {"characters", {character(0.5f), character(0.5f)}, {}, {{0, 2, All, None, false}, {0, 2, Depth}}},
      {"a character behind another",
       {character(0.5f), character(0.4f)},
       {},
       {{0, 1, All, None, false}, {0, 1, Depth}, {1, 2, All, None, false}, {1, 2, Depth}}},
      {"a fill under a line", {face(), line(0.5f)}, {}, {{0, 2, All}}},
      {"fills and their outlines",
       {face(), line(0.4f), face(), line(0.4f)},
       {},
       {{0, 4, All, None, false}, {0, 4, Depth}},
       true},
      {"many fills", manyFaces, {}, {{0, 500, All, Faces, true, true}}},
      {"depths alone", {line(0.5f)}, {.colours = false, .more = true}, {{0, 1, Depth, Solid}}},
      {"marks", crossing, {.hides = false, .more = true, .loose = 0}, {{0, 2, All, Solid}}},
      {"edges", crossing, {.test = LineTest::Seen, .loose = 0}, {{0, 2, All, Solid}}},
      {"edges before more",
       crossing,
       {.test = LineTest::Seen, .more = true},
       {{0, 2, All, Solid, false}, {0, 2, Depth, Solid}}},
      {"many edges, which go on asking whether they are seen",
       manyLines,
       {.test = LineTest::Seen, .more = true},
       {{0, 500, All, Solid, false}, {0, 500, Depth, Solid}}},
      {"a character among edges under the last of them", textAmongLines, {.test = LineTest::Seen}, {{0, 3, All}}},
      {"the middle of edges alone", textAmongLines, {.test = LineTest::Middle, .colours = false}, {{0, 2, All}}},
      {"characters without edges, which ask nothing",
       {character(0.5f), character(0.4f)},
       {.test = LineTest::Seen},
       {{0, 2, All, None, true, false, true}}},
      {"characters that lie over all edges",
       {line(0.5f), character(0.5f), character(0.5f)},
       {.test = LineTest::Seen},
       {{0, 1, All}, {1, 3, All, None, true, false, true}}},
  };
  const device::View view{.projection = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, .viewport = {0, 0, 96, 64}};
  for (const Row& row : rows) {
    Strokes strokes;
    for (const AnyStroke& any : row.strokes) std::visit([&](const auto& stroke) { strokes.add(stroke); }, any);
    if (row.areAreas) strokes.layAreas();
    EXPECT_EQ(strokes.plan(row.task, 0, strokes.count(), view, {96, 64}).steps, row.steps) << row.name;
  }
}

}  // namespace
