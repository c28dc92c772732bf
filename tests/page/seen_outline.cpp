#include "page/seen_outline.h"

#include <gtest/gtest.h>

#include "tests/support/exported_path.h"

namespace {

std::vector<std::vector<Vec2f>> taken(SeenOutline& outline) {
  const auto path = outline.take();
  EXPECT_TRUE(path);
  if (!path || path->ops.empty()) return {};
  return linesOfPath(int32_t(path->ops.size()), path->ops.data(), &path->points[0].x);
}

}  // namespace

// Viewers that draw outlines, too, would show it.
TEST(SeenOutline, HasNoSpikeWhereOthersNearlyMeet) {
  SeenOutline outline;
  const SeenOutline::Other others[] = {{{{{2, 10, 1}, {100, 10, 1}, {2, -100, 1}}}, true},
                                       {{{{2, 10.004f, 1}, {100, 10.004f, 1}, {2, 100, 1}}}, true}};
  outline.add({{{0, 0, 0}, {20, 0, 0}, {0, 20, 0}}}, {{0, 0}, {20, 20}}, others);
  const auto loops = taken(outline);
  ASSERT_EQ(loops.size(), 1u);
  for (const Vec2f& p : loops[0]) EXPECT_LE(p.x, 2) << p.y;
}

// Parts of rows that lie above or beside each other have no border between them.
TEST(SeenOutline, LeadsAroundCells) {
  struct Shape {
    const char* name;
    std::vector<PageBox> boxes;
    size_t loops, corners;
    double area;
  };
  const Shape shapes[] = {
      {"one", {{{0, 0}, {3, 1}}}, 1, 4, 3},
      {"a step", {{{0, 0}, {3, 1}}, {{1, 1}, {5, 2}}}, 1, 8, 7},
      {"side by side", {{{0, 0}, {3, 1}}, {{3, 0}, {5, 1}}, {{0, 1}, {5, 2}}}, 1, 4, 10},
      {"a ring", {{{0, 0}, {3, 1}}, {{0, 1}, {1, 2}}, {{2, 1}, {3, 2}}, {{0, 2}, {3, 3}}}, 2, 8, 8},
      {"touching", {{{0, 0}, {1, 1}}, {{1, 1}, {2, 2}}}, 2, 8, 2},
      {"apart", {{{0, 0}, {1, 1}}, {{2, 0}, {3, 1}}}, 2, 8, 2},
  };
  SeenOutline outline;
  for (const Shape& shape : shapes) {
    SCOPED_TRACE(shape.name);
    for (const PageBox& box : shape.boxes) outline.add(box);
    const std::vector<std::vector<Vec2f>> loops = taken(outline);
    size_t corners = 0;
    double area = 0;
    for (const std::vector<Vec2f>& loop : loops) {
      corners += loop.size();
      for (size_t i = 0; i < loop.size(); ++i) area += cross(loop[i], loop[(i + 1) % loop.size()]) / 2;
    }
    EXPECT_EQ(loops.size(), shape.loops);
    EXPECT_EQ(corners, shape.corners);
    EXPECT_DOUBLE_EQ(area, shape.area) << "counter-clockwise around it, clockwise around holes";
  }
}
