// Divides large meshes into parts that lie together, so that each fits one batch.
#pragma once

#include <span>

#include "base/function_ref.h"
#include "geometry/meshes/mesh_triangles.h"

// In parts of fewer than `limit` corners, cut where few edges are: calls `take` with the triangles of each.
void splitMesh(const MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions, size_t limit,
               FunctionRef<void(std::span<const uint32_t> part)> take);

// A plain triangle list in cells of at most batchLimits, made by halving boxes: calls `take` with the triangles of
// each.
void splitTriangleList(std::span<const int32_t> indices, const Vec3d* positions, std::pmr::memory_resource* memory,
                       FunctionRef<void(std::span<const uint32_t> cell)> take);
