// Cutting, copying and joining the pieces of a RegionTessellator.

#include <algorithm>
#include <array>
#include <limits>

#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"
#include "kernel/splines/bezier_shape.h"

// Whether a cubic runs where the arc does, whatever lies between their control points: much of that is along the curve,
// and on a page of a million pixels floats leave some that no halving takes away.
static bool follows(const CubicFit& fit, const BezierSeg& arc, float maximumError) {
  const auto& q = fit.points;
  const BezierSeg cubic{3, q.data()};
  return std::ranges::all_of(std::array{0.25f, 0.75f}, [&](float t) {
    const float s = 1 - t;
    const Vec3f along = (q[1] - q[0]) * (s * s) + (q[2] - q[1]) * (2 * s * t) + (q[3] - q[2]) * (t * t);
    const Vec3f astray = cross(cubic.pointAt(t) - arc.pointAt(t), along);
    return dot(astray, astray) <= maximumError * dot(along, along);
  });
}

ContourRecord RegionTessellator::copy(const ContourRecord& piece) {
  const ContourRecord room = newContour(piece.count, piece.kind, piece.weights);
  ContourRecord own = piece;
  own.points = std::copy_n(piece.points, piece.count, room.points) - piece.count;
  own.points2d = std::copy_n(piece.points2d, piece.count, room.points2d) - piece.count;
  own.weights = piece.weights ? std::copy_n(piece.weights, piece.count, room.weights) - piece.count : nullptr;
  return own;
}

ContourList RegionTessellator::duplicateContours(const ContourList& list) {
  ContourList all;
  for (const ContourRecord& piece : list) all.append(copy(piece));
  return all;
}

ContourRecord RegionTessellator::line(std::span<const Vec3f> points, uint32_t id) {
  ContourRecord piece = newContour(points.size(), 1, false);
  std::ranges::copy(points, piece.points);
  std::ranges::transform(points, piece.points2d, [this](Vec3f p) { return plane.flat(p); });
  piece.id = id;
  return piece;
}

std::pair<ContourRecord, ContourRecord> RegionTessellator::parts(const ContourRecord& curve, float t) {
  const size_t n = curve.kind;
  std::array<Vec3f, 2 * maxBezierDegree + 1> points;
  std::array<float, 2 * maxBezierDegree + 1> weights;
  curve.segment().split(t, points.data(), weights.data());
  const auto part = [&](size_t from) {
    ContourRecord piece = newContour(n + 1, n, curve.weights);
    std::copy_n(&points[from], n + 1, piece.points);
    std::transform(piece.points, piece.points + n + 1, piece.points2d, [this](Vec3f p) { return plane.flat(p); });
    if (piece.weights) std::copy_n(&weights[from], n + 1, piece.weights);
    piece.id = curve.id, piece.arcMark = curve.arcMark;
    return piece;
  };
  std::pair<ContourRecord, ContourRecord> both{part(0), part(n)};
  both.first.flags = curve.flags;
  return both;
}

void RegionTessellator::reduceToCubics(float maximumError) {
  ContourList reduced;
  const auto reduce = [&](auto& self, const ContourRecord& piece, int depth) -> void {
    if (!piece.isCurve()) return reduced.append(piece);
    const CubicFit fit = approxCubic(piece.segment());
    const bool isNear =
        fit.error <= maximumError || (piece.kind == 2 && follows(fit, piece.segment(), maximumError / 16));
    if (!isNear && depth < 11) {
      const auto [first, second] = parts(piece, 0.5f);
      self(self, first, depth + 1), self(self, second, depth + 1);
      return;
    }
    ContourRecord cubic = newContour(4, 3, false);
    std::ranges::copy(fit.points, cubic.points);
    std::ranges::transform(fit.points, cubic.points2d, [this](Vec3f p) { return plane.flat(p); });
    cubic.flags = piece.flags, cubic.id = piece.id, cubic.arcMark = piece.arcMark;
    reduced.append(cubic);
  };
  for (const ContourRecord& piece : contours) reduce(reduce, piece, 0);
  contours = std::move(reduced);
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
    if (piece.flags & ContourRecord::LoopStart)
      start = piece.first();
    else if (detectLoops && !apart(end, start, 16 * tolerance) && apart(piece.first(), start, 16 * tolerance))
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
