#include "geometry/meshes/creases.h"

#include <algorithm>
#include <numeric>
#include <span>

#include "geometry/meshes/flatness.h"

namespace {

constexpr float smoothEdgeCosine = 0.71325f;
constexpr uint32_t None = ~0u;

constexpr uint32_t previousCorner(uint32_t c) { return nextCorner(nextCorner(c)); }

// The corners at each position, in their order.
class CornersByPosition {
 public:
  CornersByPosition(const MeshTriangles& triangles, size_t positionCount)
      : starts_(positionCount + 2, triangles.get_allocator()), corners_(triangles.size(), triangles.get_allocator()) {
    for (const MeshCorner& corner : triangles) ++starts_[corner.position + 2];
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
    for (uint32_t c = 0; c < triangles.size(); ++c) corners_[starts_[triangles[c].position + 1]++] = c;
  }
  std::span<const uint32_t> at(size_t position) const {
    return {corners_.data() + starts_[position], corners_.data() + starts_[position + 1]};
  }

 private:
  std::pmr::vector<uint32_t> starts_, corners_;
};

// Finds which of the corners at one position share a normal.
class NormalGroups {
 public:
  NormalGroups(const MeshTriangles& triangles, const std::pmr::vector<Vec3f>& faceNormals, float smoothCosine)
      : triangles_(triangles),
        faceNormals_(faceNormals),
        smooth_(smoothCosine),
        narrow_(std::sqrt(std::max(0.0f, (1 + smoothCosine) / 2))),
        sides_(triangles.get_allocator()),
        parent_(triangles.get_allocator()) {}

  // For each the number of one that stands for all with which it shares a normal; null when all share one.
  const uint32_t* of(std::span<const uint32_t> corners) {
    const auto first = std::ranges::find_if(corners, [&](uint32_t c) { return hasArea(c); });
    if (first == corners.end()) return nullptr;
    float least = 1;
    for (const uint32_t c : corners)
      if (hasArea(c)) least = std::min(least, dot(normal(c), normal(*first)));
    if (least >= narrow_) return nullptr;  // no two of them are farther apart than twice that angle

    parent_.resize(corners.size());
    std::iota(parent_.begin(), parent_.end(), 0u);
    if (!joinAcrossEdges(corners)) {
      // Wider than this the mean direction of the faces says little, as at the tip of a cone.
      constexpr float smallestMean = 0.92f;
      Vec3f sum;
      float faces = 0;
      for (const uint32_t c : corners) sum += normal(c), faces += hasArea(c);
      if (least > smooth_ || length(sum) > smallestMean * faces) return nullptr;
      std::iota(parent_.begin(), parent_.end(), 0u);
    }
    for (uint32_t i = 0; i < corners.size(); ++i) parent_[i] = root(i);
    return parent_.data();
  }

 private:
  struct Side {
    uint32_t to, from;  // a position, and one of the corners by its number here
    auto operator<=>(const Side&) const = default;
  };

  const Vec3f& normal(uint32_t corner) const { return faceNormals_[corner / 3]; }
  bool hasArea(uint32_t corner) const { return normal(corner) != Vec3f(); }
  uint32_t root(uint32_t i) {
    while (parent_[i] != i) i = parent_[i] = parent_[parent_[i]];
    return i;
  }
  // Joins those whose faces meet smoothly at an edge. Returns whether others meet at a crease.
  bool joinAcrossEdges(std::span<const uint32_t> corners) {
    sides_.clear();
    for (uint32_t i = 0; i < corners.size(); ++i)
      if (const uint32_t c = corners[i]; hasArea(c))
        for (const uint32_t other : {nextCorner(c), previousCorner(c)})
          sides_.push_back({triangles_[other].position, i});
    std::ranges::sort(sides_);
    bool hasCrease = false;
    const Side* first = nullptr;
    for (const Side& side : sides_) {
      if (!first || side.to != first->to) {
        first = &side;
      } else if (dot(normal(corners[side.from]), normal(corners[first->from])) < smooth_) {
        hasCrease = true;
      } else {
        parent_[root(side.from)] = root(first->from);
      }
    }
    return hasCrease;
  }

  const MeshTriangles& triangles_;
  const std::pmr::vector<Vec3f>& faceNormals_;
  const float smooth_, narrow_;  // cosines of the largest angle between smooth faces, and of half of it
  std::pmr::vector<Side> sides_;
  std::pmr::vector<uint32_t> parent_;  // a forest: those that share a normal have one root
};

std::pmr::vector<Vec3d> smoothNormals(MeshTriangles& triangles, const CornersByPosition& corners, size_t positionCount,
                                      const std::pmr::vector<Vec3f>& faceNormals, float smoothCosine) {
  std::pmr::vector<Vec3d> normals(triangles.get_allocator());
  normals.reserve(positionCount + positionCount / 4);
  for (MeshCorner& corner : triangles) corner.normal = None;
  NormalGroups groups(triangles, faceNormals, smoothCosine);
  for (size_t position = 0; position < positionCount; ++position) {
    const std::span<const uint32_t> around = corners.at(position);
    const uint32_t* const group = groups.of(around);
    for (size_t i = 0; i < around.size(); ++i) {
      uint32_t& normal = triangles[around[group ? group[i] : 0]].normal;
      if (normal == None) normal = uint32_t(normals.size()), normals.emplace_back();
      triangles[around[i]].normal = normal;
      normals[normal] += to<double>(faceNormals[around[i] / 3]);
    }
  }
  for (Vec3d& normal : normals) normal = normalized(normal);
  return normals;
}

// The first corner whose edge joins the same positions as that of this one.
uint32_t firstAtEdge(const MeshTriangles& triangles, const CornersByPosition& corners, uint32_t c) {
  uint32_t from = triangles[c].position, to = triangles[nextCorner(c)].position;
  if (corners.at(to).size() < corners.at(from).size()) std::swap(from, to);  // many may meet in the middle of a fan
  for (const uint32_t d : corners.at(from)) {
    if (triangles[nextCorner(d)].position == to) return d;
    if (const uint32_t previous = previousCorner(d); triangles[previous].position == to) return previous;
  }
  return c;
}

// Zero for a triangle whose corners lie on a line, as far as can be told.
std::pmr::vector<Vec3f> findFaceNormals(const MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions,
                                        bool mirrored) {
  std::pmr::vector<Vec3f> normals(triangles.size() / 3, triangles.get_allocator());
  for (size_t t = 0; t < normals.size(); ++t) {
    const auto at = [&](size_t k) { return positions[triangles[3 * t + k].position]; };
    const Vec3d a = at(1) - at(0), b = at(2) - at(1), normal = mirrored ? cross(b, a) : cross(a, b);
    if (length(normal) > 1e-9 * std::max(dot(a, a), dot(b, b))) normals[t] = to<float>(normalized(normal));
  }
  return normals;
}

}  // namespace

Creases findCreases(MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions,
                    std::pmr::vector<Vec3d>& normals, float smoothCosine, bool mirrored) {
  constexpr auto Hidden = MeshEdgeKind::Hidden;
  const auto faceNormals = findFaceNormals(triangles, positions, mirrored);
  const auto plane = std::ranges::find_if(faceNormals, [](const Vec3f& n) { return n != Vec3f(); });
  Creases found{.flat = plane == faceNormals.end() || isFlat<double>(positions, normals, to<double>(*plane))};
  const CornersByPosition corners(triangles, positions.size());
  if (normals.empty()) normals = smoothNormals(triangles, corners, positions.size(), faceNormals, smoothCosine);
  for (uint32_t c = 0; c < triangles.size(); ++c) {
    const uint32_t d = firstAtEdge(triangles, corners, c);
    if (d == c) continue;
    MeshEdgeKind &edge = triangles[c].edge, &other = triangles[d].edge;
    const Vec3f &normal = faceNormals[c / 3], &otherNormal = faceNormals[d / 3];
    const bool haveArea = normal != Vec3f() && otherNormal != Vec3f();
    const float cosine = haveArea ? dot(normal, otherNormal) : 1;
    if (edge == Hidden && other == Hidden) {
      found.hidden |= !found.flat && cosine < equalCosine;
      continue;
    }
    if (edge != Hidden && other != Hidden) edge = Hidden;
    const bool sharesNormal = triangles[nextCorner(c)].normal == triangles[d].normal ||
                              triangles[c].normal == triangles[nextCorner(d)].normal;
    if (!sharesNormal || cosine < smoothEdgeCosine) continue;
    (edge == Hidden ? other : edge) = MeshEdgeKind::Smooth;
    found.curved |= cosine < equalCosine;
  }
  return found;
}
