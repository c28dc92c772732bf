// Normals of meshes that came without: smooth where faces meet at small angles, sharp at creases.
#pragma once

#include "geometry/meshes/mesh_triangles.h"

// For each corner, that of an earlier triangle which starts the same edge, or ends it; NoCorner where there is none.
constexpr uint32_t NoCorner = ~0u;
using MeshNeighbours = std::pmr::vector<uint32_t>;

// Sets the normal of each corner to its place in the array that comes back. Positions are numbered from 0 to
// `pointCount`; `smoothCosine` is that of the largest angle between smooth faces.
std::pmr::vector<Vec3d> generateSmoothNormals(MeshTriangles& triangles, const std::pmr::vector<Vec3f>& faceNormals,
                                              const MeshNeighbours& neighbours, size_t pointCount, float smoothCosine);
