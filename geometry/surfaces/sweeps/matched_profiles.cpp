#include "geometry/surfaces/sweeps/matched_profiles.h"

#include <algorithm>
#include <vector>

#include "kernel/regions/region_tessellator.h"

namespace {

bool areAlike(const ContourList& a, const ContourList& b) {
  return std::ranges::equal(
      a, b, [](const ContourRecord& p, const ContourRecord& q) { return p.kind == q.kind && p.count == q.count; });
}

std::vector<Vec3d> pointsOf(const ContourList& profile) {
  std::vector<Vec3d> points;
  for (const ContourRecord& piece : profile)
    std::transform(piece.points, piece.points + piece.count, std::back_inserter(points),
                   [](Vec3f p) { return to<double>(p); });
  return points;
}

Vec3d centreOf(const std::vector<Vec3d>& points) {
  Vec3d sum;
  for (const Vec3d& p : points) sum += p;
  return sum * (1 / double(points.size()));
}

}  // namespace

Vec3d centreOf(const ContourList& profile) {
  Vec3d sum;
  size_t count = 0;
  for (const ContourRecord& piece : profile) {
    for (size_t i = 0; i < piece.count; ++i) sum += to<double>(piece.points[i]);
    count += piece.count;
  }
  return sum * (1 / double(count));
}

// By least squares: the rounding of single points counts little.
std::optional<AffineMap> matchProfiles(const ContourList& from, const ContourList& to) {
  if (from.empty() || !areAlike(from, to)) return {};
  const std::vector<Vec3d> points = pointsOf(from), images = pointsOf(to);
  const Vec3d centre = centreOf(points), imageCentre = centreOf(images);

  const auto farthest = [&](auto&& part) {
    Vec3d best;
    for (const Vec3d& p : points)
      if (const Vec3d d = part(p - centre); dot(d, d) > dot(best, best)) best = d;
    return best;
  };
  const Vec3d reach = farthest([](Vec3d d) { return d; }), u = normalized(reach);
  const Vec3d v = normalized(farthest([&](Vec3d d) { return d - u * dot(d, u); })), normal = cross(u, v);
  double uu = 0, uv = 0, vv = 0;
  Vec3d alongU, alongV;
  for (size_t i = 0; i < points.size(); ++i) {
    const double a = dot(points[i] - centre, u), b = dot(points[i] - centre, v);
    uu += a * a, uv += a * b, vv += b * b;
    alongU += (images[i] - imageCentre) * a, alongV += (images[i] - imageCentre) * b;
  }
  const double area = uu * vv - uv * uv;
  if (!(area > 1e-12 * uu * uu)) return {};
  const Vec3d x = (alongU * vv - alongV * uv) * (1 / area), y = (alongV * uu - alongU * uv) * (1 / area);
  const Vec3d imageNormal = normalized(cross(x, y));
  if (dot(imageNormal, imageNormal) == 0) return {};

  AffineMap map;
  for (size_t k = 0; k < 3; ++k) map.linear[k] = u * x[k] + v * y[k] + normal * imageNormal[k];
  map.offset = imageCentre - map.linear * centre;
  double size = std::max(length(reach), length(map.linear * reach));
  for (const Vec3d& c : {centre, imageCentre}) size = std::max(size, length(c));
  for (size_t i = 0; i < points.size(); ++i)
    if (!(length(map.linear * points[i] + map.offset - images[i]) <= 1e-6 * size)) return {};
  return map;
}

std::optional<Vec3f> waistBetween(const ContourList& from, const ContourList& to) {
  if (from.empty() || !areAlike(from, to)) return {};
  const std::vector<Vec3d> points = pointsOf(from), images = pointsOf(to);
  const Vec3d centre = centreOf(points), imageCentre = centreOf(images);
  double own = 0, both = 0, size = std::max(length(centre), length(imageCentre));
  for (size_t i = 0; i < points.size(); ++i) {
    const Vec3d d = points[i] - centre, e = images[i] - imageCentre;
    own += dot(d, d), both += dot(d, e), size = std::max({size, length(d), length(e)});
  }
  if (!(both < 0)) return {};
  const double scale = both / own;
  for (size_t i = 0; i < points.size(); ++i)
    if (!(length(images[i] - imageCentre - (points[i] - centre) * scale) <= 1e-5 * size)) return {};
  return ::to<float>(centre + (imageCentre - centre) * (1 / (1 - scale)));
}
