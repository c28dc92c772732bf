// Contours of any kind go through all that regions do: some region comes out or none, and its numbers hold.
#include <gtest/gtest.h>

#include "tests/kernel/regions/outlines.h"
#include "tests/support/seeds.h"

namespace {

class Contours {
 public:
  // Two seeds of three are plain: finite numbers from -1 to 5, degrees up to 4, weights from 0.1
  // to 3. The others also draw from the odd values and go up to degree 25.
  explicit Contours(uint32_t seed) : random_(seed), plain_(seed % 3 != 0) {}

  void fill(RegionTessellator& contours) {
    for (size_t pieces = 1 + random_() % 12; pieces--;) addPiece(contours);
  }
  bool chance(uint32_t n) { return random_() % n == 0; }

 private:
  float number() {
    static constexpr float odd[] = {0, -0.0f, 1e-38f, 1e-45f, 3e38f, -3e38f, 1e20f, 1e-7f, INFINITY, NAN};
    if (!plain_ && chance(30)) return odd[random_() % std::size(odd)];
    return chance(2) ? float(random_() % 5) : std::uniform_real_distribution<float>(-1, 5)(random_);
  }

  void addPiece(RegionTessellator& contours) {
    const size_t degree = chance(2) ? 1 : 1 + random_() % (plain_ ? 4 : 25);
    std::vector<Vec3f> points;
    // Degree 3 takes 4 or 7 points, which is one or two whole pieces. Lines take 0 to 11, so an
    // empty contour and a single point occur too.
    for (size_t n = degree > 1 ? degree * (1 + random_() % 2) + 1 : random_() % 12; n--;)
      points.push_back(!points.empty() && chance(5) ? points[random_() % points.size()]
                                                    : Vec3f{number(), number(), chance(40) ? number() : 0});
    if (chance(3)) points.insert(points.end(), points.rbegin(), points.rend());
    // Starting where the previous piece ended makes chains of pieces that join exactly.
    if (chance(2) && !points.empty()) points[0] = last_;
    if (chance(3)) contours.pendingFlags = uint16_t(random_() % 64);
    std::vector<float> weights(points.size());
    for (float& w : weights) w = plain_ ? std::uniform_real_distribution<float>(0.1f, 3)(random_) : number();
    const PointArray array(points.size(), points.data());
    if (chance(8))
      contours.addClosedContour(array);
    else
      contours.addPolylineContours(degree, array, chance(3) ? weights.data() : nullptr);
    if (!points.empty()) last_ = points.back();
    if (chance(3)) addAgain(contours);
  }

  // The last piece once more, perhaps backwards.
  void addAgain(RegionTessellator& contours) {
    if (contours.contours.empty()) return;
    ContourRecord piece = contours.copy(contours.contours.back());
    if (chance(2)) piece.reverse();
    contours.contours.append(piece);
  }

  std::mt19937 random_;
  const bool plain_;
  Vec3f last_;
};

void check(const BuiltRegion& region) {
  // There is one outline entry for each triangle, and a triangle is three indices.
  ASSERT_EQ(region.outline.size() * 3, region.triangles.size());
  for (const uint32_t i : region.triangles) ASSERT_LT(i, region.points.size());
  size_t next = 0;
  for (const CurvePiece& piece : region.pieces) {
    // Pieces lie in points one behind the other without gaps. Inward adds a point after the
    // counted ones: if the first piece counts 4 and is Inward, the second has to start at 5.
    ASSERT_EQ(size_t(piece.firstPoint), next);
    next += piece.count() + (piece.word & CurvePiece::Inward ? 1 : 0);
    ASSERT_GT(piece.count(), 1u);
    ASSERT_LE(next, region.points.size());
    // A negative firstWeight stands for a piece without weights and passes. Otherwise there must
    // be a weight for each counted point.
    ASSERT_LE(piece.firstWeight < 0 ? 0 : size_t(piece.firstWeight) + piece.count(), region.weights.size());
  }
  for (const Vec3f p : region.points) ASSERT_TRUE(isFinite(p));
}

// The same contours are built twice: first as they were filled in, then after keepFront and, by
// chance, orientLoops and reduceToCubics have worked on them. The numbers must hold both times.
TEST(Fuzz, AnyContours) {
  forEachSeed(150, [](uint32_t seed) {
    Contours input(seed);
    RegionTessellator contours;
    if (input.chance(2)) contours.setPlane({});
    input.fill(contours);
    check(buildRegion(contours, {.unite = input.chance(2)}));
    outlineChains(contours);
    if (contours.contours.empty()) return;
    if (input.chance(3)) contours.orientLoops();
    if (input.chance(2)) contours.reduceToCubics(1e-4f);
    const bool closed = input.chance(2);
    contours.keepFront(closed, {0.6f, 0.8f, 0}, 2);
    check(buildRegion(contours));
  });
}

}  // namespace
