#include "geometry/shapes/fringe.h"

#include "base/arcs.h"
#include "geometry/shapes/region.h"

namespace {

constexpr int deepest = 19;  // halvings of one piece

struct Walk {
  const FringeSpace& space;
  FunctionRef<void(const FringeTriangle&)> visit;
  size_t splits;  // that a piece still has

  bool stopsAt(const BezierSeg& part, int level) {
    if (level == deepest || splits == 0 || space.isFlat(part)) return true;
    --splits;
    return false;
  }

  // Between a curve that bends outwards and its chord: the triangle over the middle, and what is left on both sides.
  void outward(const BezierSeg& part, int level) {
    if (level >= space.outwardHalvings && stopsAt(part, level)) return;
    const BezierHalves halves(part);
    visit({part.points[0], halves.second.points[0], part.points[part.degree]});
    outward(halves.first, level + 1);
    outward(halves.second, level + 1);
  }

  // Between a curve that bends inwards and the apex, where its end tangents meet.
  void inward(const BezierSeg& part, Vec3f apex, int level) {
    if (stopsAt(part, level)) return visit({apex, part.points[0], part.points[part.degree]});
    const BezierHalves halves(part);
    inward(halves.first, apex, level + 1);
    inward(halves.second, apex, level + 1);
  }
};

}  // namespace

void forEachFringeTriangle(const Region& region, const FringeSpace& space,
                           FunctionRef<void(const FringeTriangle&)> visit) {
  const PointArray points = region.points.first(region.count);
  for (const CurvePiece& piece : region.pieces) {
    const size_t count = piece.count();
    if (piece.word & (CurvePiece::Straight | CurvePiece::OutlineOnly) || count < 3 || count > maxBezierDegree + 1)
      continue;
    std::array<Vec3f, maxBezierDegree + 2> placed;  // with the apex
    const bool inward = piece.word & CurvePiece::Inward;
    for (size_t i = 0; i < count + inward; ++i)
      placed[i] = space.place(to<float>(points[size_t(piece.firstPoint) + i]));
    const float* weights = piece.firstWeight < 0 ? nullptr : region.weights.data() + piece.firstWeight;
    const BezierSeg whole{count - 1, placed.data(), weights};
    if (const uint32_t steps = space.arcSteps(piece)) {
      ArcWalk arc(PieceArc(weights), steps);
      Vec3f before = placed[0];
      for (uint32_t i = 1; i <= steps; ++i) {
        const Vec3f p = i < steps ? whole.pointAt(arc.next()) : placed[count - 1];
        if (inward || i > 1) visit({inward ? placed[count] : placed[0], before, p});
        before = p;
      }
      continue;
    }
    Walk walk{space, visit, space.mostSplits};
    inward ? walk.inward(whole, placed[count], 0) : walk.outward(whole, 0);
  }
}
