#include "geometry/meshes/mesh_builder.h"

#include <algorithm>
#include <cmath>

#include "base/batch_limits.h"
#include "base/restore.h"
#include "geometry/meshes/creases.h"
#include "geometry/meshes/spatial_split.h"
#include "geometry/meshes/tri_face_builder.h"
#include "system/settings.h"

namespace {

// Equal entries of an array become one. The corners then name places in the array that comes back.
template <class T>
std::pmr::vector<T> mergeEqual(MeshTriangles& triangles, uint32_t MeshVertex::*place, const T* array) {
  if (!array) return std::pmr::vector<T>(triangles.get_allocator().resource());
  Numbering<T> number(triangles.get_allocator().resource(), triangles.size() / 5);  // usually six corners share a point
  for (MeshCorner& corner : triangles) corner.*place = number(array[corner.*place]);
  return std::move(number.values);
}

void removeEndlessTriangles(MeshTriangles& triangles, const Vec3d* points) {
  const auto isEndless = [&](const MeshCorner& corner) { return !hasPlace(points[corner.position]); };
  if (std::ranges::none_of(triangles, isEndless)) return;
  size_t kept = 0;
  for (size_t t = 0; t + 2 < triangles.size(); t += 3)
    if (std::none_of(&triangles[t], &triangles[t] + 3, isEndless))
      for (size_t c = t; c < t + 3; ++c) triangles[kept++] = triangles[c];
  triangles.resize(kept);
}

// Points that a host has computed in two ways, as at a seam, differ in their last bits. Those that fall together on a
// grid far finer than anyone can see are one, the first of them.
std::pmr::vector<Vec3d> mergePoints(MeshTriangles& triangles, const Vec3d* points) {
  std::pmr::memory_resource* memory = triangles.get_allocator().resource();
  std::pmr::vector<Vec3d> merged(memory);
  if (triangles.empty()) return merged;
  double size = 0;
  for (const MeshCorner& corner : triangles)
    for (size_t k = 0; k < 3; ++k)
      size = std::max(size, std::abs(points[corner.position][k] - points[triangles[0].position][k]));
  const double step = std::exp2(std::floor(std::log2(size)) - 36);
  const bool hasGrid = std::isnormal(step) && std::isnormal(1 / step);
  Numbering<Vec3d> number(memory, triangles.size() / 5);  // usually six corners share a point
  merged.reserve(triangles.size() / 5);
  for (MeshCorner& corner : triangles) {
    const Vec3d& p = points[corner.position];
    Vec3d onGrid = p;
    for (size_t k = 0; k < 3 && hasGrid; ++k) onGrid[k] = std::nearbyint(p[k] / step) * step;
    corner.position = number(onGrid);
    if (corner.position == merged.size()) merged.push_back(p);
  }
  return merged;
}

// A polygon may repeat a point. What was to be seen of a triangle without three different points is seen at its
// neighbours.
void removeDegenerateTriangles(MeshTriangles& triangles) {
  const auto isDegenerate = [&](size_t t) {
    const uint32_t a = triangles[t].position, b = triangles[t + 1].position, c = triangles[t + 2].position;
    return a == b || b == c || c == a;
  };
  Numbering<Vec2<uint32_t>> shown(triangles.get_allocator().resource());
  const auto ends = [&](uint32_t c) {
    const auto [low, high] = std::minmax(triangles[c].position, triangles[nextCorner(c)].position);
    return Vec2<uint32_t>{low, high};
  };
  size_t kept = 0;
  for (uint32_t t = 0; t < triangles.size(); t += 3) {
    if (!isDegenerate(t)) {
      kept += 3;
      continue;
    }
    for (uint32_t c = t; c < t + 3; ++c)
      if (triangles[c].edge != MeshEdgeKind::Hidden) shown(ends(c));
  }
  if (kept == triangles.size()) return;
  for (uint32_t c = 0; c < triangles.size(); ++c)
    if (shown.has(ends(c))) triangles[c].edge = MeshEdgeKind::Visible;
  kept = 0;
  for (uint32_t t = 0; t < triangles.size(); t += 3)
    if (!isDegenerate(t))
      for (uint32_t c = t; c < t + 3; ++c) triangles[kept++] = triangles[c];
  triangles.resize(kept);
}

// What the corners refer to, once equal entries are one.
struct MergedArrays {
  std::pmr::vector<Vec3d> positions, normals;
  std::pmr::vector<Vec2d> texCoords;
  std::pmr::vector<Vec3f> colours;

  MeshArrays view() const {
    const auto dataOf = [](const auto& array) { return array.empty() ? nullptr : array.data(); };
    return {dataOf(positions), dataOf(normals), dataOf(texCoords), dataOf(colours)};
  }
};

// Small meshes are one batch, others one for each part that lies together.
void addBatches(TriFaceBuilder& builder, const MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions) {
  if (triangles.size() < batchLimits::vertices) {
    for (uint32_t first = 0; first < triangles.size(); first += 3) builder.triangle(&triangles[first]);
    return;
  }
  splitMesh(triangles, positions, batchLimits::vertices, [&](std::span<const uint32_t> part) {
    for (const uint32_t t : part) builder.triangle(&triangles[3 * t]);
    builder.closeBatch();
  });
}

}  // namespace

TriFace* buildMeshTriFace(const MeshInput& input, MeshTriangles triangles, OpenElementState& element) {
  std::pmr::memory_resource* memory = triangles.get_allocator().resource();
  removeEndlessTriangles(triangles, input.positions);
  MergedArrays arrays{mergePoints(triangles, input.positions), std::pmr::vector<Vec3d>(memory),
                      std::pmr::vector<Vec2d>(memory), std::pmr::vector<Vec3f>(memory)};
  const auto& positions = arrays.positions;
  if (!input.normals) removeDegenerateTriangles(triangles);
  if (triangles.empty()) return nullptr;
  arrays.normals = mergeEqual(triangles, &MeshVertex::normal, input.normals);
  element.gridFor(positions, HUGE_VAL);
  // Faces meet smoothly or not as they stand in the element: from here on all is in its own space.
  const Restore origin(element.origin);
  const Restore hasPlacement(element.hasPlacement);
  const bool mirrored = element.mirrors();
  if (element.hasPlacement) {
    for (Vec3d& n : arrays.normals) n = to<double>(element.toLocalNormal(mirrored ? -n : n));
    for (Vec3d& p : arrays.positions) p = element.placement * p + element.placementOffset;
    element.origin = {}, element.hasPlacement = false;
  }

  const float smoothCosine = element.cache->smoothCosine;
  const Creases creases = findCreases(triangles, positions, arrays.normals, smoothCosine, mirrored);
  const bool finds = !settings().nosilhouette;
  uint32_t flags = TriFace::TextureRange | TriFace::EdgesLater;
  if (creases.flat) flags |= TriFace::Flat;
  if (!finds || !creases.hidden) flags |= TriFace::NoHiddenEdgePass;
  if (!finds || !creases.curved) flags |= TriFace::NotCurved;
  if (mirrored) flags |= TriFace::Mirrored;
  arrays.texCoords = mergeEqual(triangles, &MeshVertex::texture, input.texCoords);
  arrays.colours = mergeEqual(triangles, &MeshVertex::colour, input.colours);

  TriFaceBuilder builder(memory, triangles.size() / 3);
  addBatches(builder, triangles, positions);
  TriFace* const mesh = builder.finish(element, arrays.view(), flags);
  if (mesh && !input.normals) mesh->smoothCosine = smoothCosine;
  return mesh;
}
