#include "geometry/surfaces/sweeps/outwards.h"

#include <algorithm>
#include <utility>

bool fitPlaneFacing(RegionTessellator& contours, Vec3d way) {
  contours.planeFitted = false;
  const bool flat = contours.fitPlane();
  PlaneBasis& plane = contours.plane;
  if (dot(to<double>(plane.normal()), way) < 0) std::swap(plane.axis1, plane.axis2);
  return flat;
}

std::vector<bool> facingInwards(RegionTessellator& contours, ContourList area, Vec3d way, bool open) {
  contours.takeContours(area);
  if (!fitPlaneFacing(contours, way) && !contours.nonPlanar) return {};
  std::vector<bool> inwards;
  for (const RegionTessellator::LoopPlace& place : contours.placesOfLoops(area)) inwards.push_back(place.isTurned());
  const std::vector<ContourList::Loop> loops = area.loops();
  for (size_t i = 0; i < loops.size() && !open; ++i) {
    const Vec3f gap = loops[i].back().last() - loops[i].front().first();
    if (dot(gap, gap) > 16 * contours.tolerance) inwards[i] = false;
  }
  return inwards;
}

void turnLoops(RegionTessellator& contours, ContourList& profile, const std::vector<bool>& which) {
  // A gap is marked at the piece behind it.
  for (ContourRecord& piece : profile) piece.flags &= uint16_t(~ContourRecord::AfterGap);
  const std::vector<ContourList::Loop> loops = profile.loops();
  for (size_t i = 0; i < std::min(loops.size(), which.size()); ++i)
    if (which[i]) ContourList::reverse(loops[i]);
  contours.takeContours(std::move(profile));
  contours.joinOpenContours(false);
  profile = std::exchange(contours.contours, {});
}
