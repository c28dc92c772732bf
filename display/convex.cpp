#include "display/convex.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace {

constexpr uint32_t noNumber = ~0u;

// The faces of a box whose corners 0 to 3 go round one end and 4 to 7 round the other.
constexpr uint32_t boxFaces[6][4] = {{0, 1, 2, 3}, {4, 7, 6, 5}, {0, 4, 5, 1},
                                     {2, 6, 7, 3}, {1, 5, 6, 2}, {3, 7, 4, 0}};

Vec3d corner(const Vec3f* corners, uint32_t i) { return to<double>(corners[i]); }

// Minimum and maximum corner, a margin away; their planes go to `sides`.
std::pair<Vec3d, Vec3d> boxAround(const Vec3f* corners, double margin, size_t axes, std::vector<ClipPlane>& sides) {
  Vec3d min = corner(corners, 0), max = min;
  for (uint32_t i = 1; i < 8; ++i) {
    for (size_t axis = 0; axis < 3; ++axis) {
      min[axis] = std::min(min[axis], double(corners[i][axis]));
      max[axis] = std::max(max[axis], double(corners[i][axis]));
    }
  }
  const Vec3d around{margin, margin, margin};
  min -= around, max += around;
  sides.clear();
  for (size_t axis = 0; axis < axes; ++axis) {
    Vec3d normal;
    normal[axis] = 1;
    sides.push_back({normal, min[axis]});
    sides.push_back({-normal, -max[axis]});
  }
  return {min, max};
}

// The plane with this direction that has all corners inside, a margin away.
ClipPlane planeAround(const Vec3f* corners, const Vec3d& inward, double margin) {
  ClipPlane plane{normalized(inward), std::numeric_limits<double>::infinity()};
  for (uint32_t i = 0; i < 8; ++i) plane.d = std::min(plane.d, dot(plane.normal, corner(corners, i)));
  plane.d -= margin;
  return plane;
}

template <class Points>
FloatBox boundsOf(const Points& points, size_t count) {
  FloatBox box{to<float>(points(0)), to<float>(points(0))};
  for (size_t i = 1; i < count; ++i) box.add(to<float>(points(i)));
  return box;
}

Vec3d crossing(const Vec3d& a, double da, const Vec3d& b, double db) { return a + (b - a) * (da / (da - db)); }

}  // namespace

void ConvexPolygon::setBox(const Vec3f* corners) {
  corners_.clear();
  for (uint32_t i = 0; i < 4; ++i) corners_.push_back({corner(corners, i), noPlane});
}

void ConvexPolygon::enclose(const Vec3f* corners, double margin, std::vector<ClipPlane>& sides, CutWork& work) {
  const auto [min, max] = boxAround(corners, margin, 2, sides);
  const double z = (min.z + max.z) / 2;
  corners_.assign({{{min.x, min.y, z}, noPlane},
                   {{max.x, min.y, z}, noPlane},
                   {{max.x, max.y, z}, noPlane},
                   {{min.x, max.y, z}, noPlane}});

  // A turned range is narrower along the sides of its largest face.
  const uint32_t* largest = nullptr;
  double largestArea = 0;
  for (const auto& face : boxFaces) {
    const Vec3d a = corner(corners, face[0]), diagonal = corner(corners, face[2]) - a;
    const double area = std::abs(cross(corner(corners, face[1]) - a, diagonal).z) +
                        std::abs(cross(diagonal, corner(corners, face[3]) - a).z);
    if (area > largestArea) largest = face, largestArea = area;
  }
  if (!largest) return;
  for (uint32_t k = 0; k < 4; ++k) {
    const Vec3d a = corner(corners, largest[k]), along = corner(corners, largest[(k + 1) % 4]) - a;
    const Vec3d across = corner(corners, largest[(k + 2) % 4]) + corner(corners, largest[(k + 3) % 4]) - a * 2.0;
    Vec3d inward{-along.y, along.x, 0};
    if (dot(inward, across) < 0) inward = -inward;
    if (!(length(inward) > margin * 1e-3)) continue;
    sides.push_back(planeAround(corners, inward, margin));
    cut(sides.back(), noPlane, work);
  }
}

bool ConvexPolygon::cut(const ClipPlane& plane, int32_t number, CutWork& work) {
  bool inside = false, outside = false;
  for (PolygonCorner& corner : corners_) {
    corner.distance = plane.distance(corner.point);
    inside |= corner.distance > work.epsilon;
    outside |= corner.distance < -work.epsilon;
  }
  if (!inside || !outside) return inside;
  cutRing(corners_, work.corners, work.epsilon, number,
          [](const PolygonCorner& a, const PolygonCorner& b, int32_t edge) {
            return PolygonCorner{crossing(a.point, a.distance, b.point, b.distance), edge};
          });
  return true;
}

FloatBox ConvexPolygon::bounds() const {
  return boundsOf([&](size_t i) { return corners_[i].point; }, corners_.size());
}

double ConvexPolygon::measure() const {
  double sum = 0;
  for (size_t i = 2; i < corners_.size(); ++i)
    sum += cross(corners_[i - 1].point - corners_[0].point, corners_[i].point - corners_[0].point).z;
  return std::abs(sum) / 2;
}

void ConvexPolyhedron::setBox(const Vec3d& min, const Vec3d& max) {
  points_.clear();
  for (const double z : {min.z, max.z})
    points_.insert(points_.end(), {{min.x, min.y, z}, {max.x, min.y, z}, {max.x, max.y, z}, {min.x, max.y, z}});
  setBoxFaces();
}

void ConvexPolyhedron::setBox(const Vec3f* corners) {
  points_.clear();
  for (uint32_t i = 0; i < 8; ++i) points_.push_back(corner(corners, i));
  setBoxFaces();
}

void ConvexPolyhedron::setBoxFaces() {
  faces_.clear();
  ring_.clear();
  for (const auto& face : boxFaces) {
    faces_.push_back({noPlane, ring_.size(), 4});
    ring_.insert(ring_.end(), std::begin(face), std::end(face));
  }
}

void ConvexPolyhedron::enclose(const Vec3f* corners, double margin, std::vector<ClipPlane>& sides, CutWork& work) {
  const auto [min, max] = boxAround(corners, margin, 3, sides);
  setBox(min, max);
  Vec3d middle;
  for (uint32_t i = 0; i < 8; ++i) middle += corner(corners, i) * 0.125;
  // Faces without an area tell no direction; the box closes the shape there.
  for (const auto& face : boxFaces) {
    const Vec3d a = corner(corners, face[0]);
    Vec3d inward = cross(corner(corners, face[2]) - a, corner(corners, face[3]) - corner(corners, face[1]));
    if (!(length(inward) > margin * margin * 1e-4)) continue;
    if (dot(inward, middle - a) < 0) inward = -inward;
    sides.push_back(planeAround(corners, inward, margin));
    cut(sides.back(), noPlane, work);
  }
}

bool ConvexPolyhedron::cut(const ClipPlane& plane, int32_t number, CutWork& work) {
  const size_t oldPoints = points_.size();
  std::vector<double>& distances = work.distances;
  distances.resize(oldPoints);
  bool inside = false, outside = false;
  for (size_t i = 0; i < oldPoints; ++i) {
    distances[i] = plane.distance(points_[i]);
    inside |= distances[i] > work.epsilon;
    outside |= distances[i] < -work.epsilon;
  }
  if (!inside || !outside) return inside;

  // One point for each edge that crosses the plane; the face behind the edge finds it again.
  work.crossings.clear();
  const auto crossingOf = [&](uint32_t a, uint32_t b) {
    if (a > b) std::swap(a, b);
    for (size_t i = work.crossings.size(); i-- > 0;) {
      if (work.crossings[i].a == a && work.crossings[i].b == b) return work.crossings[i].point;
    }
    const uint32_t point = uint32_t(points_.size());
    points_.push_back(crossing(points_[a], distances[a], points_[b], distances[b]));
    distances.push_back(0);
    work.crossings.push_back({a, b, point});
    return point;
  };

  work.faces.clear();
  work.ring.clear();
  for (const PolyhedronFace& face : faces_) {
    const size_t first = work.ring.size();
    bool keep = false;
    for (size_t k = 0; k < face.count; ++k) {
      const uint32_t a = ring_[face.first + k], b = ring_[face.first + (k + 1 < face.count ? k + 1 : 0)];
      keep |= distances[a] > work.epsilon;
      if (distances[a] >= -work.epsilon) work.ring.push_back(a);
      if ((distances[a] > work.epsilon && distances[b] < -work.epsilon) ||
          (distances[a] < -work.epsilon && distances[b] > work.epsilon))
        work.ring.push_back(crossingOf(a, b));
    }
    if (!keep) {
      work.ring.resize(first);
      continue;
    }
    work.faces.push_back({face.plane, first, work.ring.size() - first});
  }

  closeHole(plane, number, work);
  keepUsedPoints(work);
  return true;
}

// The corners in the plane become a face, in their order around its middle. Its edges need not form a ring: where
// planes nearly meet in a point, some are shorter than epsilon.
void ConvexPolyhedron::closeHole(const ClipPlane& plane, int32_t number, CutWork& work) const {
  work.numbers.assign(points_.size(), noNumber);
  work.rim.clear();
  Vec3d middle;
  for (const uint32_t i : work.ring) {
    if (work.distances[i] > work.epsilon || work.numbers[i] != noNumber) continue;
    work.numbers[i] = 0;
    work.rim.push_back({i, 0});
    middle += points_[i];
  }
  middle = middle * (1 / double(work.rim.size()));
  const Vec3d& n = plane.normal;
  const Vec3d u = std::abs(n.x) < 0.6 ? Vec3d{0, n.z, -n.y} : Vec3d{-n.z, 0, n.x}, v = cross(n, u);
  for (CutWork::RimCorner& corner : work.rim) {
    const Vec3d p = points_[corner.point] - middle;
    const double x = dot(p, u), y = dot(p, v), sum = std::abs(x) + std::abs(y);
    corner.turn = sum > 0 ? std::copysign(1 - x / sum, y) : 0;  // grows with the angle
  }
  std::ranges::sort(work.rim, {}, &CutWork::RimCorner::turn);
  work.faces.push_back({number, work.ring.size(), work.rim.size()});
  for (const CutWork::RimCorner& corner : work.rim) work.ring.push_back(corner.point);
}

// Takes over the new faces, with the points that they have.
void ConvexPolyhedron::keepUsedPoints(CutWork& work) {
  work.numbers.assign(points_.size(), noNumber);
  work.points.clear();
  for (uint32_t& i : work.ring) {
    if (work.numbers[i] == noNumber) {
      work.numbers[i] = uint32_t(work.points.size());
      work.points.push_back(points_[i]);
    }
    i = work.numbers[i];
  }
  points_.swap(work.points);
  faces_.swap(work.faces);
  ring_.swap(work.ring);
}

FloatBox ConvexPolyhedron::bounds() const {
  return boundsOf([&](size_t i) { return points_[i]; }, points_.size());
}

double ConvexPolyhedron::measure() const {
  const auto corner = [&](size_t i) { return points_[ring_[i]] - points_[0]; };
  double sum = 0;
  for (const PolyhedronFace& face : faces_) {
    double part = 0;
    for (size_t k = 2; k < face.count; ++k)
      part += dot(corner(face.first), cross(corner(face.first + k - 1), corner(face.first + k)));
    sum += std::abs(part);
  }
  return sum / 6;
}
