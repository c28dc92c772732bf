/*
 * Checks packGroups, which splits an index list into triangle groups, against the batch limits and
 * against its own input. Points carry their number in x, so corners read back through a group can
 * be compared with the list that went in. A second test adds up the vertices the groups span.
 */
#include "geometry/shapes/pack_groups.h"

#include <gtest/gtest.h>

#include <random>

#include "base/batch_limits.h"
#include "displaylist/generic_pool.h"

namespace {

TEST(PackGroups, KeepEveryTriangleWithinTheLimits) {
  std::mt19937 random(1);
  std::vector<Vec3f> points(50000);
  for (size_t i = 0; i < points.size(); ++i) points[i].x = float(i);
  std::vector<uint32_t> triangles;
  for (uint32_t i = 0; i + 2 < points.size(); ++i)  // neighbours, and now and then one from anywhere
    for (const uint32_t p : {i, i + 1, i % 3 ? i + 2 : uint32_t(random() % points.size())}) triangles.push_back(p);

  GenericPool pool;
  std::vector<uint32_t> packed;
  for (const TriFaceGroup& group : packGroups(pool, triangles, points)) {
    EXPECT_EQ(group.kind, TriFaceGroup::Triangles);
    EXPECT_LE(group.vertexCount(), batchLimits::vertices);
    EXPECT_LE(group.count, 3 * batchLimits::triangles);
    // lastVertex is inclusive and the loop reads points up to it, so a wrong range must end the
    // test here.
    ASSERT_LT(group.lastVertex, points.size());
    for (size_t i = 0; i < group.count; ++i) {
      ASSERT_LE(group.firstVertex + group.indices[i], group.lastVertex);
      packed.push_back(uint32_t(points[group.firstVertex + group.indices[i]].x));
    }
  }
  // Triangles may come back in another order, so they are sorted as wholes; the order of corners
  // within one still has to match.
  const auto sorted = [](const std::vector<uint32_t>& corners) {
    std::vector<std::array<uint32_t, 3>> result;
    for (size_t i = 0; i < corners.size(); i += 3) result.push_back({corners[i], corners[i + 1], corners[i + 2]});
    std::ranges::sort(result);
    return result;
  };
  EXPECT_EQ(sorted(packed), sorted(triangles));
  EXPECT_TRUE(packGroups(pool, {}, points).empty());
}

// As they come when a long outline is filled from both of its ends at once.
TEST(PackGroups, LoadEachVertexAFewTimesAtMost) {
  constexpr uint32_t n = 50000;
  std::vector<Vec3f> points(n);
  std::vector<uint32_t> triangles;
  // The two ends meet in the middle, i + 2 reaching 24999 and n - 3 - i reaching 25000, so each
  // vertex is named and a total under 100000 means fewer than two loads on average.
  for (uint32_t i = 0; i + 2 < n / 2; ++i)
    for (const uint32_t p : {i, i + 1, i + 2, n - 1 - i, n - 2 - i, n - 3 - i}) triangles.push_back(p);
  GenericPool pool;
  size_t loaded = 0;
  for (const TriFaceGroup& group : packGroups(pool, triangles, points)) loaded += group.vertexCount();
  EXPECT_LT(loaded, 2 * n);
}

}  // namespace
