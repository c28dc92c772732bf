// Normals of meshes that came without: smooth where faces meet at small angles, sharp at creases.
#pragma once

#include <span>

#include "geometry/meshes/mesh_triangles.h"

// The normal of a triangle with these first two sides; zero when its corners lie on a line, as far as can be told.
Vec3f faceNormal(const Vec3d& a, const Vec3d& b);

struct SmoothNormals {
  std::pmr::vector<Vec3d> values;
  std::pmr::vector<uint32_t> ofCorners;  // their places among these
};
// Takes the place of each corner, numbered from 0 to `placeCount`, and a normal for each triangle; `smoothCosine` is
// that of the largest angle between smooth faces.
SmoothNormals generateSmoothNormals(const std::pmr::vector<uint32_t>& places, size_t placeCount,
                                    const std::pmr::vector<Vec3f>& faceNormals, float smoothCosine);
