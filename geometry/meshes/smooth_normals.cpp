#include "geometry/meshes/smooth_normals.h"

#include <numeric>

namespace {

// The faces around a point.
struct Point {
  Vec3f sum, first;
  uint32_t faces = 0, firstCorner = NoCorner;
  bool hasCrease = false, isWide = false;
};

// Corners that share a normal, as a forest: each leads to its root.
class Groups {
 public:
  Groups(size_t n, std::pmr::memory_resource* memory) : parent_(n, memory) {
    std::iota(parent_.begin(), parent_.end(), 0u);
  }
  uint32_t root(uint32_t c) {
    while (parent_[c] != c) c = parent_[c] = parent_[parent_[c]];
    return c;
  }
  void join(uint32_t a, uint32_t b) { parent_[root(a)] = root(b); }

 private:
  std::pmr::vector<uint32_t> parent_;
};

}  // namespace

std::pmr::vector<Vec3d> generateSmoothNormals(MeshTriangles& triangles, const std::pmr::vector<Vec3f>& faceNormals,
                                              const MeshNeighbours& neighbours, size_t pointCount, float smoothCosine) {
  // Wider than this the mean direction of the faces says little, as at the tip of a cone.
  constexpr float smallestMean = 0.92f;
  std::pmr::memory_resource* memory = triangles.get_allocator().resource();
  const auto corners = uint32_t(triangles.size());

  std::pmr::vector<Point> points(pointCount, memory);
  for (uint32_t c = 0; c < corners; ++c) {
    const Vec3f& normal = faceNormals[c / 3];
    if (normal == Vec3f()) continue;  // has no area
    Point& p = points[triangles[c].position];
    if (p.faces++ == 0) p.first = normal, p.firstCorner = c;
    p.sum += normal;
    p.isWide |= dot(normal, p.first) <= smoothCosine;
  }

  // Calls visit(corner, corner of the neighbour at the same point, cosine) for both ends of each shared edge.
  const auto forEachShared = [&](auto visit) {
    for (uint32_t c = 0; c < corners; ++c) {
      uint32_t d = neighbours[c], dNext;
      if (d == NoCorner || faceNormals[c / 3] == Vec3f() || faceNormals[d / 3] == Vec3f()) continue;
      dNext = nextCorner(d);
      if (triangles[d].position != triangles[c].position) std::swap(d, dNext);
      const float cosine = dot(faceNormals[c / 3], faceNormals[d / 3]);
      visit(c, d, cosine);
      visit(nextCorner(c), dNext, cosine);
    }
  };
  forEachShared([&](uint32_t c, uint32_t, float cosine) {
    if (cosine < smoothCosine) points[triangles[c].position].hasCrease = true;
  });

  Groups groups(corners, memory);
  for (uint32_t c = 0; c < corners; ++c) {
    const Point& p = points[triangles[c].position];
    if (!p.hasCrease && p.faces && (!p.isWide || length(p.sum) > smallestMean * float(p.faces)))
      groups.join(c, p.firstCorner);
  }
  forEachShared([&](uint32_t c, uint32_t d, float cosine) {
    if (cosine >= smoothCosine && points[triangles[c].position].hasCrease) groups.join(c, d);
  });

  std::pmr::vector<Vec3d> normals(memory);
  normals.reserve(pointCount + pointCount / 4);
  for (MeshCorner& corner : triangles) corner.normal = NoCorner;
  for (uint32_t c = 0; c < corners; ++c) {
    uint32_t& place = triangles[groups.root(c)].normal;
    if (place == NoCorner) place = uint32_t(normals.size()), normals.emplace_back();
    normals[place] += to<double>(faceNormals[c / 3]);
  }
  for (uint32_t c = 0; c < corners; ++c) triangles[c].normal = triangles[groups.root(c)].normal;
  for (Vec3d& normal : normals) normal = normalized(normal);
  return normals;
}
