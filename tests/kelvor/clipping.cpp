// Faces and lines that reach beyond the view, pass the eye or surround it.
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>

#include "tests/kelvor/painter.h"

namespace {

// The walls of a room around the eye, as quads that share their corners. Each pixel sees exactly one of them.
struct Room {
  static constexpr int n = 4;
  std::vector<Vec3f> corners;
  std::vector<uint16_t> quads;

  Room(const Mat3f& turn, const Vec3f& eye) {
    const auto corner = [&](int x, int y, int z) {
      const Vec3f p{float(x) - n / 2.0f, float(y) - n / 2.0f, float(z) - n / 2.0f};
      corners.push_back(turn * (p - eye));
      return uint16_t(corners.size() - 1);
    };
    for (int axis = 0; axis < 3; ++axis)
      for (const int side : {0, n})
        for (int i = 0; i < n; ++i)
          for (int j = 0; j < n; ++j)
            for (const auto& [a, b] : {std::pair{i, j}, {i + 1, j}, {i + 1, j + 1}, {i, j + 1}})
              quads.push_back(axis == 0 ? corner(side, a, b) : axis == 1 ? corner(a, side, b) : corner(a, b, side));
  }
};

Mat3f turned(float a, float b) {
  const Mat3f y{{{std::cos(a), 0, std::sin(a)}, {0, 1, 0}, {-std::sin(a), 0, std::cos(a)}}};
  const Mat3f x{{{1, 0, 0}, {0, std::cos(b), -std::sin(b)}, {0, std::sin(b), std::cos(b)}}};
  return x * y;
}

TEST(Clipping, ARoomAroundTheEyeIsPaintedOnceEverywhere) {
  Painter p(160, 120);
  p.useFloats(false);
  p.perspective(1, 0.75f, 1e-3f, 100);
  p.kelvor->look().blends = true;
  p.setColor(1, 1, 1, 0.5f);
  std::mt19937 random(7);
  std::uniform_real_distribution<float> place(-1.99f, 1.99f), angle(0, 6.28f);
  size_t wrong = 0, frames = 60;
  for (size_t frame = 0; frame < frames; ++frame) {
    p.clear();
    // Every third time the eye looks along a wall or stands level with corners.
    const Vec3f eye = frame % 3 ? Vec3f{place(random), place(random), place(random)} : Vec3f{place(random), 0, 1};
    const Room room(turned(frame % 3 ? angle(random) : 0.0f, frame % 6 ? angle(random) : 0.0f), eye);
    p.kelvor->setVertexArrays(room.corners.size(), room.corners.data());
    p.kelvor->drawIndexed(4, room.quads.size(), room.quads.data());
    for (size_t i = 0; i < p.colour.size(); i += 3) wrong += p.colour[i] != 0.5f;
  }
  EXPECT_LE(wrong, 2u) << "of " << frames * p.word.size();
}

// Triangles and quads of any order and shape that tile a rectangle, in a parallel view and on a wall facing the eye.
TEST(Clipping, ATiledRectangleIsPaintedOnceEverywhere) {
  std::mt19937 random(17);
  std::uniform_real_distribution<float> shift(-0.2f, 0.2f);
  constexpr int n = 12, step = 8;
  for (int round = 0; round < 200; ++round) {
    const bool perspective = round & 1, whole = round & 2;
    Painter p(64, 48);
    p.useFloats(false);
    if (perspective) p.perspective(32, 24, 1e-3f, 100);
    p.kelvor->look().blends = true, p.setColor(1, 1, 1, 0.5f);
    const int left = int(random() % 30) - 30, top = int(random() % 46) - 46;  // across the sides of the view
    std::vector<Vec3f> points;
    for (int i = 0; i < n * n; ++i) {
      Vec3f q{float(left + i % n * step), float(top + i / n * step), 0};
      if (!whole) q = q + Vec3f{shift(random) * step, shift(random) * step, 0};
      points.push_back(perspective ? Vec3f{q.x - 32, 24 - q.y, -1} : q);
    }
    std::vector<uint16_t> quads, triangles;
    for (int i = 0; i < n * (n - 1); ++i) {
      if (i % n == n - 1) continue;
      const int ring[] = {i, i + 1, i + n + 1, i + n}, first = int(random() % 4);
      for (int k = 0; k < 4; ++k) quads.push_back(uint16_t(ring[(first + k) % 4]));
      for (const int k : {0, 1, 2, 2, 0, 3}) triangles.push_back(uint16_t(ring[(first + k) % 4]));
    }
    p.kelvor->setVertexArrays(points.size(), points.data());
    round & 4 ? p.kelvor->drawIndexed(4, quads.size(), quads.data())
              : p.kelvor->drawIndexed(3, triangles.size(), triangles.data());
    const int margin = whole ? 0 : 2, right = left + (n - 1) * step - margin, bottom = top + (n - 1) * step - margin;
    for (int y = 0; y < 48; ++y)
      for (int x = 0; x < 64; ++x) {
        const float painted = p.colour[3 * (size_t(y) * 64 + size_t(x))];
        const bool inside = x >= left + margin && y >= top + margin && x < right && y < bottom;
        ASSERT_TRUE(painted == 0.5f || (painted == 0 && !inside)) << round << ": " << x << ' ' << y << ' ' << painted;
      }
  }
}

// Along a side that runs through the middle of pixels, whatever the sides on its other hand are.
TEST(Clipping, ACornerOnALongerSideLeavesNoPixelFree) {
  for (const bool perspective : {false, true})
    for (float to = 20; to < 60; ++to) {
      Painter p(64, 64);
      p.useFloats(false);
      if (perspective) p.perspective(32, 32, 1e-3f, 100);
      p.kelvor->look().blends = true, p.setColor(1, 1, 1, 0.5f);
      std::vector<Vec3f> points = {{3, 3, 0}, {to, to, 0}, {3, to, 0}, {to, 3, 0}, {17, 17, 0}};
      if (perspective)
        for (Vec3f& q : points) q = {q.x - 32, 32 - q.y, -1};
      constexpr uint16_t triangles[] = {0, 1, 2, 0, 4, 3, 4, 1, 3};
      p.kelvor->setVertexArrays(points.size(), points.data());
      p.kelvor->drawIndexed(3, 9, triangles);
      for (size_t i = 3; i < size_t(to); ++i) ASSERT_EQ(p.colour[3 * 65 * i], 0.5f) << to << ": " << i;
    }
}

// Seen edge-on, the sides of a quad may cross.
TEST(Clipping, AQuadOfAnyShapeCoversItsTriangles) {
  std::mt19937 random(5);
  std::uniform_real_distribution<float> place(1, 31);
  constexpr uint16_t quad[] = {0, 1, 2, 3}, triangles[] = {0, 1, 2, 2, 3, 0};
  Painter whole(32, 32), halves(32, 32);
  for (Painter* p : {&whole, &halves}) p->setColor(1, 0, 0, 1);
  for (int round = 0; round < 1000; ++round) {
    Vec3f corners[4];
    for (Vec3f& p : corners) p = {place(random), place(random), 0};
    for (Painter* p : {&whole, &halves}) p->clear(), p->kelvor->setVertexArrays(4, corners);
    whole.kelvor->drawIndexed(4, 4, quad);
    halves.kelvor->drawIndexed(3, 6, triangles);
    ASSERT_EQ(whole.word, halves.word) << round;
    ASSERT_GT(std::ranges::count(whole.word, 0xFFFF0000), 0) << round;
  }
}

// Fronts and backs of a closed solid cancel out wherever it lies beyond the near limit, across the sides too.
TEST(Clipping, AClosedSolidCountsAsNothing) {
  Painter p(96, 72);
  ASSERT_TRUE(p.kelvor->castsShadows());
  p.perspective(1, 0.75f, 0.01f, 1000);
  const auto lit = [&](auto draw) {
    std::fill(p.depth.begin(), p.depth.end(), 1e-9f);
    p.kelvor->shadowVolumePass();
    draw();
    p.kelvor->markLit({});
    return std::count(p.stencil.begin(), p.stencil.end(), 1);
  };
  std::mt19937 random(3);
  std::uniform_real_distribution<float> angle(0, 6.28f), place(-4, 4);
  for (int round = 0; round < 200; ++round) {
    const Mat3f turn = turned(angle(random), angle(random));
    const Vec3f centre{place(random), place(random), place(random) - 8};
    Vec3f corners[8];
    for (int i = 0; i < 8; ++i)
      corners[i] = turn * Vec3f{i & 1 ? 2.0f : -2.0f, i & 2 ? 1.0f : -1.0f, i & 4 ? 3.0f : -3.0f} + centre;
    const uint16_t quads[] = {0, 2, 3, 1, 4, 5, 7, 6, 0, 1, 5, 4, 2, 6, 7, 3, 0, 4, 6, 2, 1, 3, 7, 5};
    std::vector<uint16_t> triangles;
    for (int q = 0; q < 24; q += 4)
      for (const int i : {0, 1, 2, 2, 3, 0}) triangles.push_back(quads[q + (i + round) % 4]);
    p.kelvor->setVertexArrays(8, corners);
    ASSERT_EQ(
        lit([&] { round % 2 ? p.kelvor->drawIndexed(4, 24, quads) : p.kelvor->drawIndexed(3, 36, triangles.data()); }),
        96 * 72)
        << round;
  }
  const Vec3f open[] = {{-2, -1, -3}, {2, -1, -3}, {0, 2, -3}};  // a single face does count
  const uint16_t face[] = {0, 1, 2};
  p.kelvor->setVertexArrays(3, open);
  EXPECT_LT(lit([&] { p.kelvor->drawIndexed(3, 3, face); }), 96 * 72);
  EXPECT_EQ(p.stencil[36 * 96 + 48], 0);
}

// A floor from behind the eye to far away fills the lower half and nothing else.
// Each relative to its own origin, in which floats hold it exactly.
TEST(Clipping, ElementsHaveTheirCommonCornersInOnePlace) {
  std::mt19937 random(5);
  const auto value = [&] { return double(random() % 4096) / 1024; };
  for (int round = 0; round < 300; ++round) {
    const Vec3d points[] = {{20 + value(), 20 + value(), 0}, {24 + value(), 20 + value(), 0}, {22, 26 + value(), 0}};
    const Vec3d origins[] = {points[0], points[1]}, shift{0.1 * round, 0.37 * round, 0};
    Vec3f placed[2][3];
    for (int k = 0; k < 2; ++k) {
      Placement placement;
      placement.originView = origins[k] + shift;
      for (int i = 0; i < 3; ++i) placed[k][i] = placement.toView(to<float>(points[i] - origins[k]));
    }
    for (int i = 0; i < 3; ++i) EXPECT_EQ(placed[0][i], placed[1][i]);
  }
}

TEST(Clipping, AFloorUnderTheEye) {
  for (const int corners : {3, 4}) {
    Painter p(64, 48);
    p.perspective(1, 0.75f, 0.1f, 1e6f);
    p.setColor(0, 0, 0);
    const Vec3f floor[] = {{-1e5f, -1, 1e5f}, {1e5f, -1, 1e5f}, {1e5f, -1, -1e5f}, {-1e5f, -1, -1e5f}};
    const uint16_t quad[] = {0, 1, 2, 3}, triangles[] = {0, 1, 2, 2, 3, 0};
    p.kelvor->setVertexArrays(4, floor);
    p.kelvor->drawIndexed(corners, corners == 4 ? 4 : 6, corners == 4 ? quad : triangles);
    for (int y = 0; y < 48; ++y)
      for (int x = 0; x < 64; ++x) ASSERT_EQ(p.at(x, y) == 0xFF000000, y > 24) << x << ' ' << y;
  }
}

TEST(Clipping, ColoursOfALineStayInPlace) {
  const Vec3f line[] = {{-10, 3, 0}, {10, 3, 0}}, colours[] = {{1, 0, 0}, {0, 0, 1}};
  for (const int left : {0, -10})
    for (const int right : {11, 20}) {
      // The viewport moves over the line, and the target with it.
      Painter p(right - left, 8);
      p.parallel(float(left), 8, float(right), 0, 0, 1);
      p.kelvor->setVertexArrays(2, line, nullptr, colours);
      p.kelvor->drawLineStrings(0);
      EXPECT_EQ(p.at(0 - left, 3), 0xFF800080) << left << ' ' << right;
      EXPECT_EQ(p.at(10 - left, 3), 0xFF0000FF) << left << ' ' << right;
    }
}

// Lines that pass the near plane, the eye or a side show their visible part.
TEST(Clipping, LinesInPerspective) {
  struct Case {
    Vec3f a, b;
    int first, last;  // columns of the middle row
  };
  const Case cases[] = {
      {{-1, 0, -2}, {1, 0, -2}, 16, 48},   // wholly inside
      {{-9, 0, -2}, {0, 0, -2}, 0, 32},    // over the left side
      {{1, 0, -2}, {1, 0, 2}, 48, 63},     // past the eye
      {{-3, 0, 1}, {3, 0, 1}, 1, 0},       // behind it
      {{-1, 0, -200}, {1, 0, -200}, 1, 0}  // beyond the far plane
  };
  for (const Case& c : cases) {
    Painter p(64, 48);
    p.perspective(1, 0.75f, 0.1f, 100);
    const Vec3f ends[] = {c.a, c.b};
    p.kelvor->setVertexArrays(2, ends);
    p.setColor(0, 0, 0);
    p.kelvor->drawLineStrings(0);
    for (int x = 0; x < 64; ++x) EXPECT_EQ(p.at(x, 24) == 0xFF000000, x >= c.first && x <= c.last) << c.a.x << ' ' << x;
    EXPECT_EQ(p.painted(), size_t(std::max(c.last - c.first + 1, 0)));
  }
}

TEST(Clipping, LinesOfThousandsOfPointsAreNoDarker) {
  for (const uint32_t pattern : {0u, 0xF0F0F0F0u})
    for (const float beside : {0.0f, 0.5f})  // of their length, where the view cuts it off
      for (const bool perspective : {false, true}) {
        const auto ink = [&](size_t count) {
          Painter p(100, 80);
          if (perspective) p.perspective(1, 0.8f, 0.1f, 10);
          p.kelvor->look().smoothing = Look::Smooth, p.kelvor->look().style = pattern;
          p.setColor(0, 0, 0);
          std::vector<Vec3f> points(count);
          for (size_t i = 0; i < count; ++i) {
            const float at = std::lerp(-beside, 1 + beside, float(i) / float(count - 1)), depth = 1 + at / 2;
            points[i] = perspective ? Vec3f{1.6f * at - 0.8f, at - 0.5f, -1} * depth
                                    : Vec3f{10 + 80 * at, 15 + 50 * at, -depth / 4};
          }
          p.kelvor->setVertexArrays(count, points.data()), p.kelvor->drawLineStrings(0);
          return std::accumulate(p.word.begin(), p.word.end(), 0.0,
                                 [](double sum, uint32_t pixel) { return sum + 255 - (pixel & 255); });
        };
        const double expected = ink(2);
        EXPECT_GT(expected, 4000);
        for (const size_t count : {30, 5000})
          EXPECT_NEAR(ink(count) / expected, 1, 0.05) << count << ' ' << pattern << ' ' << beside << ' ' << perspective;
      }
}

TEST(Clipping, DiscsReachIntoTheView) {
  Painter p(32, 32);
  const Vec3f sides[][2] = {{{32, 0, 0}, {-1, 0, 0}}, {{0, 0, 0}, {1, 0, 0}},  {{0, 0, 0}, {0, 1, 0}},
                            {{0, 32, 0}, {0, -1, 0}}, {{0, 0, 0}, {0, 0, -1}}, {{0, 0, -1}, {0, 0, 1}}};
  for (int i = 0; i < 6; ++i) p.state.planes[i] = {sides[i][0], sides[i][1]};
  p.kelvor->look().width = 8;
  const Vec3f near{34, 16, -0.5f}, away{38, 16, -0.5f};
  p.kelvor->setVertexArrays(1, &away), p.kelvor->drawPoints();
  EXPECT_EQ(p.painted(), 0u);
  p.kelvor->setVertexArrays(1, &near), p.kelvor->drawPoints();
  EXPECT_GT(p.painted(), 0u);
}

// Their middle is filled row by row, but not where points have colours of their own.
TEST(Clipping, LargeDiscsAreWhole) {
  const Vec3f points[] = {{40, 60, -0.5f}, {300, 250, -0.25f}, {-50, 300, -0.5f}};
  const Vec3f colours[] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  for (const bool glass : {false, true})
    for (const int size : {257, 300, 601}) {
      const auto paint = [&](const Vec3f* each) {
        Painter p(400, 320);
        if (glass) p.kelvor->look().blends = true;
        p.setColor(0, 0, 1, glass ? 0.5f : 1);
        p.kelvor->look().width = size;
        p.kelvor->setVertexArrays(3, points, nullptr, each);
        p.kelvor->drawPoints();
        return std::pair(p.word, p.depth);
      };
      EXPECT_TRUE(paint(nullptr) == paint(colours)) << size << ' ' << glass;
    }
}

// The colour of a pixel depends on its place between the ends, however far these are.
TEST(Clipping, LinesKeepTheirColoursWhereTheyLeaveTheView) {
  const Vec3f lines[][2] = {
      {{-100, 20, 0}, {156, 20, 0}}, {{-20, 24, 0}, {300, 24, 0}}, {{-68, -76, 0}, {132, 124, 0}}};
  for (const auto& [from, to] : lines)
    for (const bool smoothed : {false, true})
      for (const bool back : {false, true}) {
        Painter p;
        const Vec3f ends[] = {back ? to : from, back ? from : to};
        const Vec3f colours[] = {{float(back), 0, 0}, {float(!back), 0, 0}};
        p.kelvor->look().smoothing = Look::Smoothing(smoothed);
        p.kelvor->setVertexArrays(2, ends, nullptr, colours);
        p.kelvor->drawLineStrings(0);
        for (const int x : {12, 32, 52}) {
          const float t = (float(x) - from.x) / (to.x - from.x);
          const int y = int(from.y + t * (to.y - from.y));
          EXPECT_NEAR(int(p.at(x, y) >> 16 & 255), 255 * t, 2) << from.x << smoothed << back << " at " << x;
        }
      }
}

}  // namespace
