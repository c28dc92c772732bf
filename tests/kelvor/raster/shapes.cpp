// Which pixels a triangle fills that comes near the eye or passes behind it, and how values run across a face.
#include <gtest/gtest.h>

#include <algorithm>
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

// From depth 1 to depth 0.25 the middle of the screen is a fifth of the way in space.
TEST(Shapes, LitColoursRunOnTheScreenInsideTheViewAndInSpaceAcrossItsSides) {
  for (const bool outside : {false, true}) {
    Canvas canvas(17);
    canvas.state.depthScale = 1;
    Corner corners[] = {corner(0, 0, 1), corner(16, 0, 0.25f), corner(16, 16, 0.25f), corner(0, 16, 1)};
    for (const int i : {1, 2}) corners[i].diffuse[0] = 1;
    Shape shape = face(corners, 4, canvas.state.clip);
    shape.outside = outside;
    const Features f{.target = Target::Float, .colour = Colour::Vertex, .depthWrite = true};
    perspectiveFaces[number(f)](canvas.state, shape);
    EXPECT_FLOAT_EQ(canvas.depth[5 * 17 + 8], 0.625f);
    EXPECT_FLOAT_EQ(canvas.colour[3 * (5 * 17 + 8)], outside ? 0.2f : 0.5f);
  }
}

}  // namespace
