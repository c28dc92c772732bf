#include "kernel/regions/plane_fit.h"

#include <algorithm>
#include <limits>

int fitPlane(std::span<const PointRun> runs, PlaneBasis& basis) {
  Vec3d sum;
  Vec3f low, high;
  size_t count = 0;
  for (const PointRun& run : runs)
    for (const Vec3f p : run.points) {
      if (!count++) low = high = p;
      sum += to<double>(p);
      for (size_t k = 0; k < 3; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
    }
  if (!count) return 0;
  const Vec3d centroid = sum * (1 / double(count));
  basis.origin = to<float>(centroid);
  const Vec3d extent = to<double>(high - low) * 1e-6;
  const double tolerance = dot(extent, extent);
  if (!(tolerance >= std::numeric_limits<float>::min())) return 0;

  // What runs forth and back encloses nothing together; then the largest loop counts, or else a sum that keeps its
  // direction where the outline turns the other way round, as seen from the middle. Of curves these are control points:
  // they may do so though the curve does not.
  const Vec3d from = to<double>(runs.front().points[0]);
  const auto squared = [](Vec3d v) { return dot(v, v); };
  Vec3d area, largest, loop, aligned, before;
  for (const PointRun& run : runs) {
    if (run.newLoop) loop = {};
    for (size_t i = 0; i < run.points.size(); ++i) {
      const Vec3d d = to<double>(run.points[i]) - from;
      if (i || !run.newLoop) {
        const Vec3d part = cross(before, d);
        area += part, loop += part;
        const Vec3d seen = part + cross(from - centroid, d - before);
        aligned += dot(seen, aligned) < 0 ? -seen : seen;
      }
      before = d;
    }
    if (squared(loop) > squared(largest)) largest = loop;
  }
  const double least = tolerance * tolerance, rounding = std::max(least, 1e-8 * squared(aligned));
  Vec3d normal = squared(area) > rounding ? area : squared(largest) > rounding ? largest : aligned;
  if (!(squared(normal) >= least)) return 0;
  normal = normalized(normal);

  double highest = 0, widest = 0;
  Vec3d axis;
  for (const PointRun& run : runs)
    for (const Vec3f p : run.points) {
      const Vec3d d = to<double>(p) - centroid;
      const double height = dot(d, normal);
      const Vec3d inPlane = d - normal * height;
      highest = std::max(highest, height * height);
      if (squared(inPlane) > widest) widest = squared(inPlane), axis = inPlane;
    }
  if (!(widest >= tolerance)) return 0;
  axis = normalized(axis);
  basis.axis1 = to<float>(axis);
  basis.axis2 = to<float>(normalized(cross(normal, axis)));
  return highest < 0.01 * widest ? 1 : -1;
}

int computePolygonPlane(std::span<const Vec3f> points, PlaneBasis& basis) {
  const PointRun run{points};
  return fitPlane({&run, 1}, basis);
}

std::vector<Vec2f> flattened(std::span<const Vec3f> points, const PlaneBasis& basis) {
  std::vector<Vec2f> flat(points.size());
  std::ranges::transform(points, flat.begin(), [&](Vec3f p) { return basis.flat(p); });
  return flat;
}
