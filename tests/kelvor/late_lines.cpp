// What of a line is seen in the depths of a picture.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>

#include "kelvor/late_lines.h"
#include "kelvor/line_crowd.h"
#include "kelvor/raster/features.h"

using namespace kelvor;

namespace {

constexpr int width = 40, height = 20;

// The parts of a line over depths: "+0-12" for what is seen, with its first and last column, "-12-40" for the rest.
std::string partsOf(const std::function<float(int, int)>& depth, std::vector<Vec3f> line, int lineWidth = 1,
                    float layer = 0) {
  std::vector<float> plane;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) plane.push_back(depth(x, y) + layer);
  LineLook look;
  look.state.target = {.width = width, .height = height, .depth = plane.data()};
  look.state.depthOffset = layer;
  look.state.view = look.state.clip = {0, 0, width, height};
  look.width = lineWidth;
  LateLines lines;
  lines.add(line, nullptr, lines.use(look), LateLines::noLook, LateLines::Strip);
  LineParts found;
  found.find(lines, 0);
  std::string text;
  for (const LineParts::Part& p : found.parts) {
    const auto column = [&](const LineParts::Spot& s) {
      return std::to_string(
          int(std::lround(line[s.segment].x + (line[s.segment + 1].x - line[s.segment].x) * s.share)));
    };
    text += (text.empty() ? "" : " ") + std::string(p.place == LineParts::Place::Seen ? "+" : "-") + column(p.from) +
            ".." + column(p.to);
  }
  return text;
}

}  // namespace

TEST(LateLines, AreSeenWhereNoSurfaceLiesBeforeTheirMiddle) {
  // A surface that rises steeply to the right and down, and a line in it, between the middles of pixels.
  const auto slope = [](float x, float y) { return 0.2f + 0.01f * x + 0.007f * y; };
  const auto onSlope = [&](float x, float y, float behind) { return Vec3f{x, y, slope(x, y) - behind}; };
  const auto floor = [&](int x, int y) { return slope(float(x), float(y)); };
  const std::vector<Vec3f> in{onSlope(3.4f, 2.3f, 0), onSlope(30.6f, 15.8f, 0)};
  const struct {
    const char* name;
    std::function<float(int, int)> depth;
    std::vector<Vec3f> line;
    const char* parts;
  } cases[] = {
      {"in a surface", floor, in, "+3..31"},
      {"two pixels below it", floor, {onSlope(3, 3, 0.036f), onSlope(30, 15, 0.036f)}, "-3..30"},
      {"behind a wall",
       [](int x, int) { return x >= 12 && x < 20 ? 0.9f : 0; },
       {{2, 5, 0.5f}, {30, 5, 0.5f}},
       "+2..11 -12..19 +20..30"},
      {"behind a wire", [](int x, int) { return x == 12 ? 0.9f : 0; }, {{2, 5, 0.5f}, {30, 5, 0.5f}}, "+2..30"},
      {"behind a wall with a crack",
       [](int x, int) { return x == 12 ? 0 : 0.9f; },
       {{2, 5, 0.5f}, {30, 5, 0.5f}},
       "-2..30"},
      {"round a corner",
       [](int, int y) { return y > 8 ? 0.9f : 0; },
       {{2, 5, 0.5f}, {20, 5, 0.5f}, {20, 15, 0.5f}},
       "+2..20 -20..20"},
      {"across the picture, behind a wall where it enters",
       [](int x, int) { return x < 20 ? 0.9f : 0; },
       {{-60, -40, 0.5f}, {100, 60, 0.5f}},
       "--60..19 +20..100"},
  };
  for (const auto& c : cases) EXPECT_EQ(partsOf(c.depth, c.line), c.parts) << c.name;
}

TEST(LateLines, ReachIntoThePictureWithTheirJoints) {
  const std::vector<Vec3f> above{{5, -60, 0.5f}, {20, -13, 0.5f}, {35, -60, 0.5f}, {300, -60, 0.5f}};
  EXPECT_EQ(partsOf([](int, int) { return 0.9f; }, above, 9), "+5..300");
}

TEST(LateLines, AreWholeInTheirSurfaceInEveryLayer) {
  const auto gentle = [](float x, float y) { return 0.2f + 1e-5f * x + 7e-6f * y; };
  const auto ground = [&](int x, int y) { return gentle(float(x), float(y)); };
  for (const float layer : {0.0f, -2.0f, -128.0f, -257.0f, 257.0f})
    EXPECT_EQ(partsOf(ground, {{3.4f, 2.3f, gentle(3.4f, 2.3f)}, {30.6f, 15.8f, gentle(30.6f, 15.8f)}}, 1, layer),
              "+3..31")
        << layer;
}

TEST(LateLines, OfAnyCoordinatesAreLookedThroughInNoTime) {
  const auto wall = [](int x, int) { return x < 20 ? 0.9f : 0; };
  for (const float far : {1e5f, 1e9f, 1e30f})
    EXPECT_EQ(partsOf(wall, {{-far, 5, 0.5f}, {far, 5, 0.5f}}).substr(0, 1), "-") << far;
}

// Of a crowd only those stay that are seen, or would be if faces came before these.
TEST(LateLines, AreForgottenWhereOthersHideThem) {
  std::vector<float> plane(size_t(width) * height, 0.3f);
  LineLook red, blue, glass;
  red.state.target = {.width = width, .height = height, .depth = plane.data()};
  red.state.view = red.state.clip = {0, 0, width, height};
  blue = glass = red;
  blue.state.packedColour = 0xFF, glass.features = Ask::Blend;
  const struct {
    const char* name;
    const LineLook& look;
    float x, length, depth;
    bool stays;
  } cases[] = {
      {"covered by one of another colour", red, 10, 0.7f, 0.5f, false},
      {"the nearest", blue, 10.1f, 0.7f, 0.6f, true},
      {"there twice", red, 10, 0.7f, 0.55f, false},
      {"painted last, though farther away", red, 10.2f, 0.7f, 0.55f, true},
      {"shines through", glass, 10, 0.7f, 0.5f, true},
      {"behind faces and lines", red, 10, 0.7f, 0.1f, false},
      {"behind faces, the nearest line there", red, 32, 0.7f, 0.1f, true},
      {"a long one", red, 14, 16, 0.4f, true},
      {"beside the picture", red, -60, 5, 0.9f, false},
  };
  LateLines lines;
  for (const auto& c : cases) {
    const Vec3f line[] = {{c.x, 5, c.depth}, {c.x + c.length, 5.2f, c.depth}};
    lines.add(line, nullptr, lines.use(c.look), LateLines::noLook, 0);
  }
  lines.shown = 3;
  LineParts found;
  for (uint32_t i = 0; i < std::size(cases); ++i) found.find(lines, i);
  const std::vector<LateLines::Line> all = lines.lines;
  const std::vector<Vec3f> places = lines.places;
  thinOut(lines, {&found, 1});
  size_t left = 0;
  for (size_t i = 0; i < std::size(cases); ++i) {
    const bool stays = left < lines.lines.size() && lines.of(lines.lines[left])[0] == places[all[i].first];
    EXPECT_EQ(stays, cases[i].stays) << cases[i].name;
    left += stays;
  }
  EXPECT_EQ(left, lines.lines.size());
  EXPECT_EQ(lines.shown, 1u);
}
