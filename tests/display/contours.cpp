// Contours of regions, cut at a clip.
#include <numeric>

#include "kernel/regions/region_tessellator.h"
#include "tests/display/scene.h"

namespace {

// Twice the area inside closed contours of straight pieces, seen from above; holes count against it.
double area2(ContourList& contours) {
  double sum = 0;
  for (const ContourRecord& piece : contours)
    for (uint32_t i = 0; i + 1 < piece.count; ++i)
      sum += cross(Vec2d{piece.points[i].x, piece.points[i].y}, Vec2d{piece.points[i + 1].x, piece.points[i + 1].y});
  return std::abs(sum);
}
double length(ContourList& contours) {
  double sum = 0;
  for (const ContourRecord& piece : contours)
    for (uint32_t i = 0; i + 1 < piece.count; ++i) sum += length(piece.points[i + 1] - piece.points[i]);
  return sum;
}

}  // namespace

TEST(Contours, AreCutAtEachVisiblePieceAndStayAsTheyWere) {
  const Vec3f square[] = {{-30, -30, 5}, {30, -30, 5}, {30, 30, 5}, {-30, 30, 5}, {-30, -30, 5}};
  const Definition one{rectangle(0, -40, 40, 40)}, two{rectangle(-20, -10, -10, 10), rectangle(10, -40, 20, 40)},
      none{rectangle(35, 35, 40, 40)};
  Definition many;
  for (int i = 0; i < 100; ++i) {
    const int x = i % 10 * 6 - 31, y = i / 10 * 6 - 31;
    many.add(rectangle(x, y, x + 3, y + 3));
  }
  const Definition twice{rectangle(-40, -40, 40, 40), rectangle(-41, -41, 41, 41)};
  Definition slivers;
  for (int i = 0; i < 100; ++i) {
    const double from = i * 0.2 - 10;
    slivers.add({{0.6, 0.8, 0, from}, {-0.6, -0.8, 0, -from - 0.1}, {0.8, -0.6, 0, -10}, {-0.8, 0.6, 0, -10}});
  }
  const struct {
    const char* name;
    const Definition& clip;
    double area, outline;
  } cases[] = {{"half", one, 30 * 60, 30 + 60 + 30},
               {"two pieces", two, 10 * 20 + 10 * 60, 20},
               {"nothing", none, 0, 0},
               {"pieces over each other", twice, 60 * 60, 4 * 60},
               {"many pieces", many, 29 * 29, 29 + 29},
               {"slivers", slivers, 100 * 0.1 * 20, 0}};
  for (const auto& c : cases)
    for (const bool closed : {false, true}) {
      SCOPED_TRACE(c.name);
      Scene scene;
      scene.clip({&c.clip});
      RegionTessellator tessellator;
      tessellator.reset();
      tessellator.addClosedContour({5, square});
      ContourList visible = scene.display.clipRegionContours(closed, tessellator);
      for (ContourRecord& piece : visible)  // each has points of its own
        for (Vec3f& p : std::span(piece.points, piece.count)) p = p * 2.0f;
      if (closed)
        EXPECT_NEAR(area2(visible) / 8, c.area, 0.01);
      else
        EXPECT_NEAR(length(visible) / 2, c.outline, 0.01);
      EXPECT_NEAR(area2(tessellator.contours) / 2, 3600, 0.01);
      EXPECT_TRUE(scene.fx.calls.empty());
    }
}
