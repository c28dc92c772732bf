// What a RegionTessellator collects, and the chains that it makes of it.
#include <gtest/gtest.h>

#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"

namespace {

using Points = std::vector<Vec3f>;

void add(RegionTessellator& contours, size_t degree, const Points& points) {
  contours.addPolylineContours(degree, PointArray(points.size(), points.data()));
}

TEST(Contours, CurvesAreCutIntoPieces) {
  const Points eight = {{0}, {1}, {2}, {3}, {4}, {5}, {6}, {7}};
  struct Case {
    size_t degree, count, pieces;
  };
  for (const Case& c : {Case{1, 8, 1}, Case{3, 7, 2}, Case{3, 8, 2}, Case{3, 3, 0}, Case{2, 5, 2}, Case{1, 1, 1}}) {
    RegionTessellator contours;
    contours.pendingFlags = ContourRecord::NewLoop;
    add(contours, c.degree, {eight.begin(), eight.begin() + ptrdiff_t(c.count)});
    ASSERT_EQ(contours.contours.size(), c.pieces) << c.degree << ", " << c.count;
    if (!c.pieces) continue;
    EXPECT_EQ(contours.contours[0].flags, ContourRecord::NewLoop);
    if (c.pieces == 2) {
      EXPECT_EQ(contours.contours[1].flags, 0);
      EXPECT_EQ(contours.contours[0].last(), contours.contours[1].first());
    }
  }
}

TEST(Contours, ArcsThatGoOnBecomeOne) {
  RegionTessellator contours;
  const Points quarter = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}},
               half = {{1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {-1, 1, 0}, {-1, 0, 0}};
  const ArcRecord first{{}, {1, 0, 0}, {0, 1, 0}, 1, 1, 0, M_PI / 2};
  ArcRecord second = first;
  second.start = M_PI / 2;
  EXPECT_FALSE(contours.continuesArc(first));
  add(contours, 2, quarter);
  EXPECT_TRUE(contours.contours[0].arcMark);
  EXPECT_TRUE(contours.continuesArc(second));
  contours.extendArc(M_PI);
  EXPECT_TRUE(contours.contours.empty());
  add(contours, 2, half);
  EXPECT_EQ(contours.contours.size(), 2u);
  EXPECT_EQ(contours.loopArc->sweep, M_PI);

  second.start = M_PI, second.sweep = -M_PI / 2;
  EXPECT_FALSE(contours.continuesArc(second)) << "runs back";
  add(contours, 2, quarter);

  second.start = M_PI / 2, second.sweep = -1.6 * M_PI;
  EXPECT_FALSE(contours.continuesArc(second)) << "both are more than a whole turn";
  add(contours, 2, quarter);

  second.start = M_PI / 2, second.centre.x = 1e-9;
  EXPECT_FALSE(contours.continuesArc(second)) << "another ellipse";
  add(contours, 2, quarter);
  contours.endLoop();
  add(contours, 1, quarter);
  EXPECT_EQ(contours.contours.back().flags, ContourRecord::NewProfile);
  EXPECT_FALSE(contours.contours.back().arcMark);
  EXPECT_EQ(contours.firstLoopArc->sweep, M_PI);
  EXPECT_FALSE(contours.continuesArc(second)) << "the loop has no arc yet";
}

TEST(Contours, BecomeChains) {
  const Points line = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, next = {{2, 0, 0}, {3, 1, 0}}, far = {{3, 0, 0}, {3, 1, 0}};
  const Points cubic = {{0, 0, 0}, {0, 1, 0}, {2, 1, 0}, {2, 0, 0}};
  constexpr uint32_t straight = CurvePiece::Straight;
  struct Case {
    const char* what;
    Points first, second;
    size_t degree;
    std::vector<uint32_t> words;
    size_t points;
  };
  const Case cases[] = {{"lines that meet", line, next, 1, {3 | straight, 2 | straight}, 4},
                        {"a gap", line, far, 1, {3 | straight, 2 | straight, 2 | straight}, 5},
                        {"a cubic and a line", cubic, next, 3, {4, 2 | straight}, 5}};
  for (const Case& c : cases) {
    RegionTessellator contours;
    add(contours, c.degree, c.first);
    add(contours, 1, c.second);
    const std::vector<OutlineChain> chains = outlineChains(contours);
    ASSERT_EQ(chains.size(), 1u) << c.what;
    std::vector<uint32_t> words;
    for (const CurvePiece& piece : chains[0].pieces) words.push_back(piece.word);
    EXPECT_EQ(words, c.words) << c.what;
    EXPECT_EQ(chains[0].points.size(), c.points) << c.what;
    EXPECT_EQ(chains[0].hasCurves(), c.degree > 1) << c.what;
  }
  RegionTessellator squares;
  for (const float x : {0.0f, 5.0f})
    for (const Points& side : {Points{{x, 0, 0}, {x + 1, 0, 0}}, Points{{x + 1, 0, 0}, {x + 1, 1, 0}},
                               Points{{x + 1, 1, 0}, {x, 1, 0}}, Points{{x, 1, 0}, {x, 0, 0}}})
      add(squares, 1, side);
  EXPECT_EQ(squares.joinOpenContours(true), 0u);
  EXPECT_EQ(squares.contours[4].flags, ContourRecord::NewLoop);
  EXPECT_EQ(outlineChains(squares).size(), 2u);
}

}  // namespace
