// Lines wider than a pixel: their joints, dashes, sides and colours.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>

#include "base/point_array.h"
#include "kelvor/raster/coverage.h"
#include "tests/kelvor/painter.h"

namespace {

struct Scene : Painter {
  using Painter::Painter;
  void line(const std::vector<Vec3f>& points, uint32_t flags = 0, const Vec3f* colours = nullptr) {
    kelvor->setVertexArrays(points.size(), points.data(), nullptr, colours);
    kelvor->drawLineStrings(flags);
  }
  // What is painted in a row, # for a pixel.
  std::string row(int y) const {
    std::string all;
    for (int x = 0; x < width; ++x) all += depthAt(x, y) == empty ? '.' : '#';
    return all;
  }
  size_t count(uint32_t pixel) const { return size_t(std::count(word.begin(), word.end(), pixel)); }
};

constexpr uint32_t white = 0xFFFFFFFF, once = 0xFF808080;

// At half strength a pixel left out or painted twice shows.
TEST(WideLines, JointsCoverEveryPixelOnce) {
  std::mt19937 random(13);
  const auto value = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
  Scene s(128, 128);
  s.kelvor->look().blends = true, s.setColor(0, 0, 0, 0.5f);
  size_t wrong = 0;
  for (int round = 0; round < 1500; ++round) {
    const int w = 2 + round % 12;
    const float way = value(0, 6.28f), turn = value(-1.5f, 1.5f);
    const Vec3f a{value(55, 73), value(55, 73), 0},
        b = a + Vec3f{40 * std::cos(way), 40 * std::sin(way), 0},
        c = b + Vec3f{40 * std::cos(way + turn), 40 * std::sin(way + turn), 0};
    s.clear(), s.kelvor->depthWriteOff(), s.kelvor->look().width = w;
    s.line({a, b, c});
    for (int y = 0; y < s.height; ++y)
      for (int x = 0; x < s.width; ++x) {
        // Well within the band along a segment, before the joint or after it.
        const auto inside = [&](const Vec3f& p, const Vec3f& q) {
          const Vec3f u = (q - p) * (1 / length(q - p)), d = Vec3f{float(x), float(y), 0} - p;
          const float along = dot(u, d), across = std::abs(u.x * d.y - u.y * d.x);
          return along > 0.1f && along < 39.9f && across < float(w) / 2 - 0.1f;
        };
        const uint32_t pixel = s.at(x, y);
        wrong += pixel != white && pixel != once;
        wrong += pixel == white && (inside(a, b) || inside(b, c));
      }
  }
  EXPECT_EQ(wrong, 0u);
}

TEST(WideLines, ClosedOutlinesJoinWhereTheyBegan) {
  const std::vector<Vec3f> box = {{20, 20, 0}, {60, 24, 0}, {64, 60, 0}, {18, 50, 0}, {20, 20, 0}};
  Scene whole(80, 80), open(80, 80);
  for (Scene* s : {&whole, &open}) s->kelvor->look().width = 9, s->setColor(0, 0, 0);
  whole.line(box, LineFlag::Outline);
  open.line(box);
  EXPECT_EQ(whole.at(17, 17), 0xFF000000);
  EXPECT_EQ(open.at(17, 17), white);
  for (const int cut : {1, 2, 3}) {  // one segment alone joins too
    Scene pieces(80, 80);
    pieces.kelvor->look().width = 9, pieces.setColor(0, 0, 0);
    pieces.line({box.begin(), box.begin() + cut + 1}, LineFlag::Closed | LineFlag::JoinStart);
    pieces.line({box.begin() + cut, box.end()}, LineFlag::Closed | LineFlag::JoinEnd);
    EXPECT_EQ(pieces.at(17, 17), 0xFF000000) << cut;
  }

  // Transparent ones have no seam, and points that repeat make no difference.
  Scene glass(80, 80), repeated(80, 80);
  for (Scene* s : {&glass, &repeated}) {
    s->kelvor->look().width = 9, s->setColor(0, 0, 0, 0.5f);
    s->kelvor->look().blends = true, s->kelvor->depthWriteOff();
  }
  glass.line(box, LineFlag::Outline);
  EXPECT_EQ(glass.count(white) + glass.count(once), glass.word.size());
  repeated.line({box[0], box[0], box[1], box[1], box[1], box[2], box[3], box[4], box[4]}, LineFlag::Outline);
  EXPECT_EQ(repeated.word, glass.word);
}

TEST(WideLines, ShortOnesFillAPixelOfTheirLength) {
  for (const auto& [from, to] : {std::pair(10.3f, 10.6f), {10.6f, 10.3f}, {10.3f, 10.3f}}) {
    Scene s(24, 12);
    s.kelvor->look().width = 4;
    s.line({{from, 5, 0}, {to, 5, 0}});
    EXPECT_EQ(s.row(4), std::string(10, '.') + '#' + std::string(13, '.')) << from << ' ' << to;
    EXPECT_EQ(s.painted(), 4u);
  }
}

TEST(WideLines, PointsCloseTogetherChangeNothing) {
  for (const uint32_t pattern : {0u, 0xFFFF0000u}) {
    Scene coarse(160, 80), fine(160, 80);
    for (Scene* s : {&coarse, &fine}) {
      std::vector<Vec3f> points;
      for (float x = 10; x <= 150; x += s == &coarse ? 20 : 0.25f) points.push_back({x, 10 + x / 4, 0});
      s->kelvor->look().width = 6, s->kelvor->look().style = pattern, s->setColor(0, 0, 0, 0.5f);
      s->kelvor->look().blends = true, s->kelvor->depthWriteOff();
      s->line(points);
    }
    size_t different = 0;
    for (size_t i = 0; i < fine.word.size(); ++i) different += fine.word[i] != coarse.word[i];
    EXPECT_LE(different, 20u) << pattern;
  }
}

TEST(WideLines, ReachTheTipOfASharpBend) {
  const Vec3f from{10, 20, 0}, tip{60.9f, 40, 0}, to{10, 60, 0};
  Scene whole(80, 80), fine(80, 80);
  for (Scene* s : {&whole, &fine}) s->kelvor->look().width = 9, s->setColor(0, 0, 0);
  whole.line({from, tip, to});
  fine.line({from, tip + (from - tip) * 0.01f, tip, tip + (to - tip) * 0.01f, to});
  EXPECT_EQ(fine.word, whole.word);
}

// Of points in one pixel the next segment begins at the last one: a pipe that comes up and then runs on level.
TEST(WideLines, RiseWithinAPixel) {
  for (const int width : {1, 5}) {
    Scene s(44, 16);
    s.kelvor->look().width = width;
    s.line({{5, 8, -0.9f}, {5, 8, -0.1f}, {40, 8, -0.1f}});
    for (const int x : {7, 20, 38}) EXPECT_FLOAT_EQ(s.depthAt(x, 8), 0.9f) << x << ' ' << width;
  }
}

TEST(WideLines, OfNoWidthLeaveNoTrace) {
  const std::vector<Vec3f> points = {{5, 2, 0}, {20, 9, 0}, {40, 4, 0}};
  const uint16_t segment[] = {0, 2};
  for (const bool smooth : {false, true}) {
    Scene s(44, 16);
    s.kelvor->look().smoothing = smooth ? Look::Smooth : Look::Hard, s.kelvor->look().width = 0;
    s.line(points), s.kelvor->drawIndexedLines(0, 2, segment);
    EXPECT_EQ(s.painted(), 0u) << smooth;
  }
}

TEST(WideLines, Dashes) {
  Scene s(44, 16);
  s.kelvor->look().width = 4, s.kelvor->look().style = 0xFF00FF00, s.setColor(0, 0, 0);
  s.line({{0, 10, 0}, {40, 10, 0}});
  const std::string dashes = "########........########........########....";
  for (int y = 0; y < 16; ++y) {
    EXPECT_EQ(s.row(y), y >= 8 && y < 12 ? dashes : std::string(44, '.'));
    for (int x = 0; x < 44; ++x) EXPECT_EQ(s.at(x, y) == white, s.depthAt(x, y) == Painter::empty);
  }
  // Anchored to the screen, a line that begins elsewhere has its dashes in the same places, but for a pixel.
  Scene anchored(140, 16);
  anchored.kelvor->look().width = 4, anchored.kelvor->look().style = 0xFFFF0000;
  anchored.state.anchorPatterns = true, anchored.state.edgePatternScale = 2;
  anchored.line({{20, 10, 0}, {130, 10, 0}});
  for (const int x : {22, 30, 67, 94, 129}) EXPECT_NE(anchored.depthAt(x, 10), Painter::empty) << x;
  for (const int x : {18, 35, 61, 99, 125, 131}) EXPECT_EQ(anchored.depthAt(x, 10), Painter::empty) << x;
}

TEST(WideLines, SidesFadeOverAPixel) {
  float ramp[256];
  for (int i = 0; i < 256; ++i) ramp[i] = float(i);
  kelvor::KelvorDrawState state;
  state.ramp = ramp, state.smoothed = true, state.lineWidth = 4;
  EXPECT_EQ(coverage(state, 0, 0.125f), 127);
  EXPECT_EQ(coverage(state, 0, 0.5f), 1);
  EXPECT_EQ(coverage(state, 0, 0), 0);
  EXPECT_EQ(coverage(state, 0, 1), 0);
  for (const float width : {0.0f, -3.0f}) {
    state.lineWidth = width;
    EXPECT_EQ(coverage(state, NAN, NAN), 1);
  }
}

// A level line on its own is sharp, also when rounding has moved its ends; in a strip it looks like its neighbours.
TEST(WideLines, SmoothedOnesAreAsWide) {
  for (const float slope : {0.0f, 0.0005f, 0.1f})
    for (const bool strip : {false, true})
      for (const int width : {1, 2, 4, 8}) {
        Scene s(44, 24);
        s.kelvor->look().smoothing = Look::Smoothing(1), s.kelvor->look().width = width, s.setColor(0, 0, 0);
        const Vec3f from{0, 10.2f, 0}, to{30, 10.2f + 30 * slope, 0};
        strip ? s.line({from, to, {30, 40, 0}}) : s.line({from, to});
        int rows = 0, soft = 0;
        for (int y = 0; y < 24; ++y) {
          const int dark = 255 - int(s.at(12, y) & 255);
          rows += dark, soft += dark && dark < 255;
        }
        EXPECT_NEAR(rows / 255.0, width, 0.5) << slope << strip;
        EXPECT_EQ(soft > 0, strip || slope > 0.01f) << width << slope << strip;
      }
}

TEST(WideLines, SharpTipsStaySolid) {
  Scene s(80, 40);
  s.kelvor->look().width = 4, s.kelvor->look().smoothing = Look::Smoothing(1), s.kelvor->look().blends = true,
  s.setColor(0, 0, 0);
  s.line({{70, 18, 0}, {10, 20, 0}, {70, 22, 0}});
  for (int x = 11; x < 40; ++x) EXPECT_EQ(s.at(x, 20) & 0xFFFFFF, 0u) << x;
}

TEST(WideLines, AreJoinedWhereverTheyTurn) {
  for (const auto smoothing : {Look::Hard, Look::Smooth})
    for (const float apart : {20.0f, 12.0f, 6.0f, 2.0f}) {
      Scene s(80, 60);
      s.kelvor->look().width = 16, s.kelvor->look().smoothing = smoothing, s.setColor(0, 0, 0);
      s.line({{10, 30 - apart, 0}, {60, 30, 0}, {10, 30 + apart, 0}});
      EXPECT_NE(s.at(65, 30), white) << smoothing << ' ' << apart;
    }
}

TEST(WideLines, Colours) {
  const Vec3f ends[] = {{1, 0, 0}, {0, 0, 1}};
  Scene s(16, 16);
  s.useFloats(false);
  s.kelvor->look().width = 4;
  s.line({{0, 8, 0}, {10, 8, 0}}, 0, ends);
  const float* middle = &s.colour[3 * (8 * 16 + 5)];
  EXPECT_FLOAT_EQ(middle[0], 0.5f);
  EXPECT_FLOAT_EQ(middle[2], 0.5f);

  // Under lights a line keeps its colour whatever its width.
  LightRecord light;
  light.kind = LightKind::Directional, light.viewDirection = {0, 0, -1}, std::fill_n(light.colour, 3, 1.0f);
  RenderMaterial material;
  material.diffuse[0] = 0.2f, material.diffuse[1] = 0.6f, material.diffuse[2] = 0.4f;
  const Vec3f normals[] = {{0, 0, 1}, {0, 0, 1}}, points[] = {{0, 8, 0}, {15, 8, 0}};
  uint32_t colours[2];
  for (const int width : {1, 4}) {
    Scene lit(16, 16);
    lightUp(*lit.kelvor, &material, &light), lit.kelvor->look().width = width;
    lit.kelvor->setVertexArrays(2, points, normals), lit.kelvor->drawLineStrings(0);
    colours[width == 4] = lit.at(8, 8);
  }
  EXPECT_EQ(colours[0], colours[1]);
  EXPECT_NE(colours[0], white);
}

TEST(WideLines, GapsStayFreeInEveryPass) {
  const std::vector<Vec3f> points = {{0, 8, -0.5f}, {32, 8, -0.5f}};
  Scene s(32, 16, 0xFF808080);
  s.kelvor->look().width = 4, s.kelvor->look().style = 0xFF00FF00;
  s.kelvor->beginMultiplyPass(), s.kelvor->look().blends = true, s.setColor(0.5f, 1, 1), s.line(points);
  EXPECT_EQ(s.at(4, 8), 0xFF408080);
  s.kelvor->beginDepthOnlyPass(), s.line(points);
  EXPECT_FLOAT_EQ(s.depthAt(4, 8), 0.5f);
  s.kelvor->beginEqualDepthBlendPass(), s.kelvor->look().blends = true, s.setColor(1, 0, 0, 0.5f), s.line(points);
  s.kelvor->beginSoftPass();  // lines over glass wait for all of it
  EXPECT_EQ(s.at(4, 8) & 0xFFFFFF, 0xA04040u);
  EXPECT_EQ(s.at(12, 8), 0xFF808080);
  EXPECT_EQ(s.depthAt(12, 8), Painter::empty);
}

// Its middle is hidden, its side is not.
TEST(WideLines, TransparentOnesAreSeenBesideANearerOne) {
  Scene s(32, 16);
  const std::vector<Vec3f> far = {{8, 2, -0.5f}, {8, 14, -0.5f}}, near = {{10, 2, -0.2f}, {10, 14, -0.2f}};
  s.kelvor->look().width = 6;
  s.kelvor->beginDepthOnlyPass(), s.line(far), s.line(near);
  s.kelvor->beginEqualDepthBlendPass(), s.kelvor->look().blends = true;
  s.setColor(1, 0, 0, 0.5f), s.line(far);
  s.setColor(0, 0, 1, 0.5f), s.line(near);
  s.kelvor->beginSoftPass();
  EXPECT_EQ(s.at(6, 8) & 0xFFFFFF, 0xFF8080u);
  EXPECT_EQ(s.at(9, 8) & 0xFFFFFF, 0x8080FFu);
}

TEST(WideLines, InPerspectiveTheyStopInFrontOfTheEye) {
  Scene s(64, 48);
  s.perspective(1, 0.75f, 0.1f, 100);
  s.kelvor->look().width = 6, s.setColor(0, 0, 0);
  s.line({{0, 0, -2}, {1, 0, -2}, {1, 0, 5}, {-1, 0, 5}, {-1, 0, -2}, {-0.5f, 0, -2}});
  EXPECT_EQ(s.row(24), std::string(24, '#') + std::string(8, '.') + std::string(32, '#'));
}

// Where two segments meet at a sharp angle their pieces reach far back, but what is hidden of one stays hidden.
TEST(WidePieces, APartShowsNothingBesideIt) {
  const Vec3f a{100, 0, 0}, b{0, 0, 0}, next{100, 40, 0};
  kelvor::WidePieces line;
  line.setStyle(5);
  line.reset(true);
  kelvor::WidePieces::Pieces pieces;
  line.add(a, b, &next, 5, pieces);
  ASSERT_TRUE(pieces.joins);
  size_t corners = 0;
  const auto check = [&](std::span<const kelvor::PieceCorner> piece) {
    const auto cut = kelvor::WidePieces::cut({0.95f, 1, false, true}, piece, a, b);
    for (size_t i = 0; i < cut.count; ++i) EXPECT_LE(cut.corner[i].place.x, 5.001f);
    corners += cut.count;
  };
  check(pieces.quad), check(pieces.joint[0]), check(pieces.joint[1]);
  EXPECT_GE(corners, 3u);
}

// A clip parts a tight turn anywhere, but the dashes behind it stay.
TEST(WidePieces, ThePatternRunsOnOverACutAsOverAJoint) {
  std::vector<Vec3f> turn;
  for (int i = 0; i <= 20; ++i) turn.push_back({50 + 8 * std::sin(0.2f * i), 50 - 14 * std::cos(0.2f * i), 0.5f});
  kelvor::WidePieces line;
  kelvor::WidePieces::Pieces pieces;
  line.setStyle(5);
  const auto draw = [&](std::span<const Vec3f> strip) {
    for (size_t i = 0; i + 1 < strip.size(); ++i)
      line.add(strip[i], strip[i + 1], i + 2 < strip.size() ? &strip[i + 2] : nullptr, 5, pieces);
  };
  line.reset(true), draw(turn);
  const float whole = 32 * line.patternPlace();
  for (size_t cut = 1; cut + 1 < turn.size(); ++cut) {
    line.restartPattern(), line.reset(true);
    draw(std::span(turn).first(cut + 1));
    line.reset(true), line.goOn(turn[cut], turn[cut + 1]);
    draw(std::span(turn).subspan(cut));
    EXPECT_NEAR(32 * line.patternPlace(), whole, 0.1) << cut;
  }
}

}  // namespace
