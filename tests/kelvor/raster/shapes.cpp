// Which pixels a triangle fills that comes near the eye or passes behind it, and how values run across a face.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "kelvor/raster/fill.h"

namespace {

using namespace kelvor;

struct Canvas {
  int size;
  std::vector<float> depth, colour;
  KelvorDrawState state;

  explicit Canvas(int n) : size(n), depth(size_t(n) * n, -257), colour(3 * depth.size()) {
    state.target = {n, n, depth.data(), nullptr, nullptr, colour.data(), nullptr};
    state.clip = {0, 0, n, n};
    state.centreX = state.centreY = state.halfWidth = state.halfHeight = float(n) / 2;
    state.depthScale = 1.0f / 64, state.farthest = 1e-6f, state.depthTestOffset = 258;
  }
  // A row for each line, # for a painted pixel.
  std::string text() const {
    std::string all;
    for (int y = 0; y < size; ++y, all += '\n')
      for (int x = 0; x < size; ++x) all += depth[size_t(y) * size + x] == -257 ? '.' : '#';
    return all;
  }
  void clipped(const Corner& a, const Corner& b, const Corner& c) {
    const Shape shape = clippedTriangle(a, b, c, turning(a, b, c) > 0, state);
    clippedFaces[number({.depthWrite = true})](state, shape);
  }
};

Corner corner(float x, float y, float z) { return {x, y, z, {}, {}, {}}; }

TEST(Shapes, TrianglesNearTheEye) {
  struct Case {
    std::vector<Corner> corners;  // x, y and w
    const char* filled;
  };
  const Case cases[] = {
      {{corner(-2, -0.5f, 1), corner(0.5f, -0.5f, 1), corner(0.5f, 0.5f, 1)},
       "........\n........\n######..\n######..\n.#####..\n....##..\n........\n........\n"},
      {{corner(-0.5f, 0, 1), corner(1, 0, -1), corner(-1, 0.5f, -1)},
       "........\n........\n........\n........\n..######\n########\n########\n########\n"},
      {{corner(-2, -0.5f, 1), corner(0.5f, -0.5f, 1), corner(0.5f, 0.5f, 1), corner(-2, 0.5f, 1)},
       "........\n........\n######..\n######..\n######..\n######..\n........\n........\n"},
      {{corner(-2, -2, 0), corner(0, -1, 1), corner(0, 1, 2), corner(-2, 0, 1)},
       "####....\n####....\n####....\n####....\n####....\n####....\n........\n........\n"},
      {{corner(-1, 1, -1), corner(1, 1, -1), corner(1, 1, 3), corner(-1, 1, 3)},
       "........\n........\n........\n........\n........\n........\n..####..\n.######.\n"},
  };
  for (const Case& c : cases) {
    Canvas canvas(8);
    canvas.clipped(c.corners[0], c.corners[1], c.corners[2]);
    if (c.corners.size() == 4) canvas.clipped(c.corners[2], c.corners[3], c.corners[0]);
    EXPECT_EQ(canvas.text(), c.filled);
  }
}

// A rectangle on whole pixels has straight sides and one depth.
TEST(Shapes, UprightEdgesStayUpright) {
  for (int left = 1; left < 200; left += 7)
    for (const float w : {0.3f, 0.7f}) {
      Canvas canvas(256);
      const Corner corners[] = {corner(float(left), 3, w), corner(float(left) + 50, 3, w),
                                corner(float(left) + 50, 230, w), corner(float(left), 230, w)};
      screenFaces[number({.depthWrite = true})](canvas.state, face(corners, 4, canvas.state.clip));
      EXPECT_EQ(std::count(canvas.depth.begin(), canvas.depth.end(), w), 50 * 227) << left;
      for (int y = 3; y < 230; ++y) ASSERT_EQ(canvas.depth[size_t(y) * 256 + left], w) << left << ' ' << y;
    }
}

// As on round solids that are seen from very near.
TEST(Shapes, NarrowFacesThatLeadFarOutKnowTheirFront) {
  const Corner a = corner(-352353, -108030, 1), b = corner(1204.2f, 96098.4f, 1);
  int wrong = 0;
  for (int x = 0; x < 700; ++x) {
    const double along = (x - double(a.x)) / (double(b.x) - a.x), y = a.y + (double(b.y) - a.y) * along;
    const Corner c = corner(float(x), float(y + (x % 2 ? 0.01 : -0.01)), 1);
    const Corner corners[] = {a, b, c};
    wrong += face(corners, 3, {0, 0, 700, 500}).clockwise != (turning(a, b, c) > 0);
  }
  EXPECT_EQ(wrong, 0);
}

// The road for faces near the eye fills just the pixels that the common one fills: neighbours may take either.
TEST(Shapes, TwoRoadsOnePicture) {
  std::mt19937 random(11);
  const auto value = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
  size_t different = 0, filled = 0;
  for (int round = 0; round < 6000; ++round) {
    // A parallelogram in space, mostly across a side of the view.
    const float x = value(-3, 2), y = value(-3, 2), w = value(2, 6);
    const float ax = value(0.1f, 3), ay = value(-1, 1), aw = value(-1, 1);
    const float bx = value(-1, 1), by = value(0.1f, 3), bw = value(-1, 1);
    const Corner corners[] = {corner(x, y, w), corner(x + ax, y + ay, w + aw),
                              corner(x + ax + bx, y + ay + by, w + aw + bw), corner(x + bx, y + by, w + bw)};
    Canvas divided(64), undivided(64);
    Corner screen[4];
    for (int i = 0; i < 4; ++i) {
      const Corner& c = corners[i];
      const Vec3f p = kelvor::divided(divided.state, c.x, c.y, c.z);
      screen[i] = corner(p.x, p.y, p.z);
    }
    perspectiveFaces[number({.depthWrite = true})](divided.state, face(screen, 4, divided.state.clip));
    undivided.clipped(corners[0], corners[1], corners[2]);
    undivided.clipped(corners[2], corners[3], corners[0]);
    for (size_t i = 0; i < divided.depth.size(); ++i) {
      const float a = divided.depth[i], b = undivided.depth[i];
      different += (a == -257) != (b == -257) || std::abs(a - b) > 1e-5f, filled += a != -257;
    }
  }
  EXPECT_GT(filled, 1000000u);
  EXPECT_EQ(different, 0u);
}

// From depth 1 to depth 0.25 the middle of the screen is a fifth of the way in space.
TEST(Shapes, LitColoursRunEvenlyInSpace) {
  Canvas canvas(17);
  canvas.state.depthScale = 1;
  Corner corners[] = {corner(0, 0, 1), corner(16, 0, 0.25f), corner(16, 16, 0.25f), corner(0, 16, 1)};
  for (const int i : {1, 2}) corners[i].diffuse[0] = 1;
  const auto check = [&](const Routines<Fill>& fills, const Shape& shape) {
    std::fill(canvas.depth.begin(), canvas.depth.end(), -257.0f);
    fills[number({.target = Target::Float, .colour = Colour::Vertex, .depthWrite = true})](canvas.state, shape);
    EXPECT_FLOAT_EQ(canvas.depth[5 * 17 + 8], 0.625f);
    EXPECT_FLOAT_EQ(canvas.colour[3 * (5 * 17 + 8)], 0.2f);
  };
  check(perspectiveFaces, face(corners, 4, canvas.state.clip));
  for (Corner& c : corners) c = {(c.x / 8.5f - 1) / c.z, (c.y / 8.5f - 1) / c.z, 1 / c.z, {}, {c.diffuse[0]}, {}};
  check(clippedFaces, clippedTriangle(corners[0], corners[1], corners[2], true, canvas.state));
}

}  // namespace
