// Divides large meshes into parts that lie together, so that each fits one batch.
#pragma once

#include <span>

#include "base/function_ref.h"
#include "geometry/meshes/mesh_triangles.h"

// A triangle of a part, by its corners in the whole list. One that lay on a cut may come in three pieces around its
// middle: then `middle` is its place in MeshParts::cut, and the piece has two corners.
struct PartTriangle {
  static constexpr uint32_t None = ~0u;
  uint32_t corners[3];
  uint32_t middle = None;
  uint32_t next = None;  // of the same part
};

struct MeshParts {
  std::pmr::vector<PartTriangle> triangles;
  std::pmr::vector<uint32_t> first;  // of each part, in `triangles`
  std::pmr::vector<uint32_t> cut;    // first corners of the triangles that came in pieces
};
// Parts of fewer than `limit` corners, cut where few edges are.
MeshParts splitMesh(const MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions, size_t limit);

// A plain triangle list in cells of at most batchLimits, made by halving boxes: calls `take` with the triangles of
// each.
void splitTriangleList(std::span<const int32_t> indices, const Vec3d* positions, std::pmr::memory_resource* memory,
                       FunctionRef<void(std::span<const uint32_t> cell)> take);
