#include "geometry/surfaces/trim_levels.h"

#include <cmath>

#include "geometry/surfaces/trim_loops.h"
#include "kernel/regions/region_tessellator.h"

namespace {

constexpr size_t few = 40;  // corners of all polygons that are not worth thinning

size_t cornerCount(const ContourList& contours) {
  size_t n = 0;
  for (const ContourRecord& c : contours) n += c.isCurve() ? 0 : c.count;
  return n;
}

// Leaves out corners that come within the error of the line between others, and keeps both ends.
void thinOut(ContourRecord& polygon, Vec2f speed, float error) {
  const std::span<Vec3f> points(polygon.points, polygon.count);
  const auto place = [&](size_t i) { return Vec2f{points[i].x * speed.x, points[i].y * speed.y}; };
  size_t kept = 1;
  Vec2f start = place(0), left, right;  // between these directions a line passes all corners since the start
  float farthest = 0;
  for (size_t i = 1; i < points.size(); ++i) {
    Vec2f way = place(i) - start;
    float distance = length(way);
    const bool passes = farthest == 0 || (cross(right, way) >= 0 && cross(way, left) >= 0 && distance >= farthest);
    if (!passes) {
      points[kept++] = points[i - 1];
      start = place(i - 1), way = place(i) - start, distance = length(way), farthest = 0;
    }
    if (!(distance > error)) continue;
    // The corner itself may be passed on either side.
    const float sine = error / distance, cosine = std::sqrt(1 - sine * sine);
    const Vec2f l{way.x * cosine - way.y * sine, way.y * cosine + way.x * sine};
    const Vec2f r{way.x * cosine + way.y * sine, way.y * cosine - way.x * sine};
    if (farthest == 0 || cross(l, left) > 0) left = l;
    if (farthest == 0 || cross(right, r) > 0) right = r;
    farthest = distance;
  }
  points[kept++] = points.back();
  polygon.count = uint32_t(kept);
}

}  // namespace

std::vector<TrimLevelDraft> trimLevels(RegionTessellator& trims, const TrimOptions& options, Vec2f speed) {
  closeTrims(trims, options.closed);
  std::vector<TrimLevelDraft> levels{{0, tessellateTrimmedDomain(trims, options)}};
  if (levels[0].patches.empty()) return levels;
  size_t corners = cornerCount(trims.contours);
  const float size = length(speed);
  float sum = 0;  // each level is made from the one before
  for (float error = size * 1e-6f; corners > few && error < size * 0.01f; error *= 4) {
    for (ContourRecord& c : trims.contours)
      if (!c.isCurve() && c.count > 4) thinOut(c, speed, error);
    sum += error;
    const size_t left = cornerCount(trims.contours);
    if (3 * left > corners) continue;
    std::vector<PatchTrimDraft> patches = tessellateTrimmedDomain(trims, options);
    if (patches.empty()) break;  // that would be the whole surface
    levels.push_back({sum, std::move(patches)});
    corners = left;
  }
  return levels;
}
