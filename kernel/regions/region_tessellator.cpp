#include "kernel/regions/region_tessellator.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr double turn = 2 * 3.141592653589793;

}  // namespace

void ContourRecord::reverse() {
  std::reverse(points, points + count);
  std::reverse(points2d, points2d + count);
  if (weights) std::reverse(weights, weights + count);
}

void ContourRecord::makeChord() {
  points[1] = points[count - 1], points2d[1] = points2d[count - 1];
  if (weights) weights[0] = weights[1] = 1;
  count = 2, kind = 1;
}

ContourList ContourList::cut(size_t from) {
  ContourList rest;
  if (from >= size()) return rest;
  rest.pieces_.assign(begin() + ptrdiff_t(from), end());
  pieces_.resize(from);
  return rest;
}

void ContourList::reverse(Loop loop) {
  if (loop.empty()) return;
  const uint16_t flags = std::exchange(loop.front().flags, uint16_t(0));
  std::reverse(loop.begin(), loop.end());
  for (ContourRecord& piece : loop) piece.reverse();
  loop.front().flags = flags;
}

std::vector<ContourList::Loop> ContourList::loops() {
  std::vector<Loop> result;
  for (size_t first = 0, i = 1; i <= size(); ++i)
    if (i == size() || pieces_[i].flags & ContourRecord::LoopStart)
      result.push_back(Loop(pieces_).subspan(first, i - first)), first = i;
  return result;
}

void RegionTessellator::reset() {
  contours.clear(), altContours.clear();
  pendingFlags = 0, pendingArcMark_ = false;
  loopCount = 0, loopArc.reset(), firstLoopArc.reset();
  arcsInLoop_ = 0, arcContour_ = 0;
  tolerance = 0, bounded_ = planeFitted = planar = nonPlanar = false;
  memory_.clear();
}

ContourRecord RegionTessellator::newContour(size_t n, size_t kind, bool weighted) {
  ContourRecord contour;
  contour.count = uint32_t(n);
  contour.kind = uint16_t(kind);
  contour.points = memory_.array<Vec3f>(n);
  contour.points2d = memory_.array<Vec2f>(n);
  if (weighted) contour.weights = memory_.array<float>(n);
  return contour;
}

bool RegionTessellator::continuesArc(const ArcRecord& arc) {
  pendingArcMark_ = true;
  if (arcsInLoop_) {
    const ArcRecord& last = lastArc_;
    const double gap = std::remainder(last.start + last.sweep - arc.start, turn);
    if (last.centre == arc.centre && last.xAxis == arc.xAxis && last.yAxis == arc.yAxis &&
        last.xRadius == arc.xRadius && last.yRadius == arc.yRadius && std::abs(gap) < 0.00004 * turn &&
        !(last.sweep * arc.sweep < 0) && std::abs(last.sweep + arc.sweep) < 1.00004 * turn &&
        lastArcEnd_ == contours.size())
      return true;  // one that runs back would take away from it, and no arc has more than a whole turn
  }
  lastArc_ = arc, arcContour_ = contours.size(), lastArcEnd_ = 0;
  if (!arcsInLoop_++) loopArc = arc;
  return false;
}

void RegionTessellator::extendArc(double sweep) {
  lastArc_.sweep = sweep;
  if (arcsInLoop_ == 1) loopArc->sweep = sweep;
  if (arcContour_ < contours.size()) pendingFlags = contours[arcContour_].flags;
  contours.cut(arcContour_);
}

void RegionTessellator::endLoop() {
  if (!loopCount++ && arcsInLoop_) firstLoopArc = loopArc;
  pendingFlags = ContourRecord::NewProfile;
  pendingArcMark_ = false, arcsInLoop_ = 0;
}

void RegionTessellator::computeBounds() {
  if (std::exchange(bounded_, true) || contours.empty()) return;
  boxMin = boxMax = contours[0].points[0];
  for (const ContourRecord& contour : contours)
    for (const Vec3f p : std::span(contour.points, contour.count))
      for (size_t k = 0; k < 3; ++k) boxMin[k] = std::min(boxMin[k], p[k]), boxMax[k] = std::max(boxMax[k], p[k]);
  const Vec3f extent = (boxMax - boxMin) * 1e-6f;
  tolerance = dot(extent, extent);
}

bool RegionTessellator::fitPlane() {
  if (planeFitted) return planar;
  computeBounds();
  std::vector<PointRun> runs;
  runs.reserve(contours.size());
  for (const ContourRecord& contour : contours)
    runs.push_back({{contour.points, contour.count}, (contour.flags & ContourRecord::LoopStart) != 0});
  const int fit = ::fitPlane(runs, plane);
  planeFitted = true, planar = fit > 0, nonPlanar = fit < 0;
  return planar;
}

void RegionTessellator::projectContours() {
  for (const ContourRecord& contour : contours)
    std::transform(contour.points, contour.points + contour.count, contour.points2d,
                   [this](Vec3f p) { return plane.flat(p); });
}
