// Cutting, copying and joining the pieces of a RegionTessellator.

#include <algorithm>
#include <limits>

#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"

ContourList RegionTessellator::duplicateContours(const ContourList& list) {
  ContourList copy;
  for (const ContourRecord& piece : list) {
    ContourRecord own = newContour(piece.count, piece.kind, piece.weights);
    std::copy_n(piece.points, piece.count, own.points);
    std::copy_n(piece.points2d, piece.count, own.points2d);
    if (piece.weights) std::copy_n(piece.weights, piece.count, own.weights);
    own.flags = piece.flags, own.arcMark = piece.arcMark, own.bridge = piece.bridge, own.id = piece.id;
    copy.append(own);
  }
  return copy;
}

size_t RegionTessellator::joinOpenContours(bool detectLoops) {
  computeBounds();
  if (contours.empty() || !(tolerance >= std::numeric_limits<float>::min())) return 0;
  const auto apart = [](Vec3f a, Vec3f b, float limit) { return dot(a - b, a - b) > limit; };
  Vec3f start = contours[0].first();
  size_t gaps = 0;
  for (size_t i = 1; i < contours.size(); ++i) {
    ContourRecord& piece = contours[i];
    const Vec3f end = contours[i - 1].last();
    if (detectLoops && !apart(end, start, 16 * tolerance) && apart(piece.first(), start, 16 * tolerance))
      piece.flags = ContourRecord::NewLoop, start = piece.first();
    if (!piece.flags && apart(piece.first(), end, tolerance)) piece.flags = ContourRecord::AfterGap, ++gaps;
  }
  return gaps;
}

bool OutlineChain::hasCurves() const {
  return std::ranges::any_of(pieces, [](const CurvePiece& p) { return !(p.word & CurvePiece::Straight); });
}

std::vector<OutlineChain> outlineChains(RegionTessellator& contours) {
  contours.joinOpenContours(false);
  std::vector<OutlineChain> chains;
  if (!(contours.tolerance >= std::numeric_limits<float>::min())) return chains;
  for (const ContourRecord& piece : contours.contours) {
    if (piece.count < 2) continue;
    const std::span<const Vec3f> points(piece.points, piece.count);
    const bool begins = chains.empty() || piece.flags & ContourRecord::NewLoop;
    if (begins) chains.emplace_back().points.push_back(points[0]);
    OutlineChain& chain = chains.back();
    const auto last = [&] { return int32_t(chain.points.size()) - 1; };
    if (!begins && piece.flags & ContourRecord::AfterGap) {
      chain.pieces.push_back({last(), -1, 2 | CurvePiece::Straight});
      chain.points.push_back(points[0]);
    }
    const bool rational = piece.isCurve() && piece.weights;
    chain.pieces.push_back({last(), rational ? int32_t(chain.weights.size()) : -1,
                            piece.count | (piece.isCurve() ? 0 : uint32_t(CurvePiece::Straight))});
    chain.points.insert(chain.points.end(), points.begin() + 1, points.end());
    if (rational) chain.weights.insert(chain.weights.end(), piece.weights, piece.weights + piece.count);
  }
  return chains;
}
