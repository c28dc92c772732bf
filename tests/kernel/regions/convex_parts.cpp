/*
 * Grows random regions out of triangles, divides each with convexParts and checks at random points
 * that as many parts lie around a point as Cover counts there. Both sides read the same
 * BuiltRegion, so the test compares two divisions of one region and not the triangles that went
 * in.
 */
#include "kernel/regions/convex_parts.h"

#include <gtest/gtest.h>

#include "tests/kernel/regions/outlines.h"
#include "tests/support/seeds.h"

namespace {

// As a solid's faces lie on the screen: sides run along each other but for the rounding, and leave slits.
TEST(ConvexParts, CoverAllOfARegion) {
  forEachSeed(300, [](uint32_t seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> anywhere(-1, 1);
    const auto place = [&] { return Vec2f{anywhere(random), anywhere(random)}; };
    RegionTessellator contours;
    contours.setPlane({});
    const auto add = [&](Vec2f a, Vec2f b, Vec2f c) {
      // The sign of the cross product decides whether b or c comes second, so a triangle that is
      // not flat runs counter-clockwise.
      const Vec2f corners[] = {a, cross(b - a, c - a) > 0 ? b : c, cross(b - a, c - a) > 0 ? c : b};
      contours.pendingFlags = ContourRecord::NewLoop;
      contours.addClosedContour({3, corners});
    };
    Vec2f a = place(), b = place();
    for (int i = 0; i < 6; ++i) {
      const Vec2f top = place(), on = a + (b - a) * std::abs(anywhere(random));
      add(a, b, place()), add(a, on, top), add(on, b, top);
      a = on, b = top;
    }
    const BuiltRegion region = buildRegion(contours, {.unite = true, .solid = true, .leftovers = false});
    const Cover cover(region);
    const std::vector<ConvexPart> parts = convexParts(region);
    for (int i = 0; i < 300; ++i) {
      const Vec2d p{anywhere(random), anywhere(random)};
      int count = 0;
      bool isNear = false;
      for (const ConvexPart& part : parts) {
        double least = 1;
        for (size_t k = 0, n = part.corners.size(); k < n; ++k) {
          const Vec3f from = region.points[part.corners[k].point], to = region.points[part.corners[(k + 1) % n].point];
          least = std::min(least, side({from.x, from.y}, {to.x, to.y}, p));
        }
        // In a convex counter-clockwise part the least side value is positive just for points
        // inside. Near zero, rounding decides, and the point is skipped.
        count += least > 0, isNear |= std::abs(least) < 1e-5;
      }
      if (isNear) continue;
      ASSERT_EQ(count, cover.at(p)) << p.x << ", " << p.y;
    }
  });
}

}  // namespace
