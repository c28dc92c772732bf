// Convex polygons to triangles, with the edges that the host wants to see.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "geometry/meshes/mesh_input.h"

// The triangles of all polygons, three corners each. `faceEnds` are the triangle counts at which the polygons end.
struct MeshTriangles {
  std::vector<MeshCorner> corners;
  std::vector<uint32_t> faceEnds;
};

// Polygons of a fixed size, or with size 0 lists that end with a 0 index.
MeshTriangles expandPolygonFans(const MeshInput& input, size_t polygonSize, size_t indexCount);
// Polygons of consecutive points, without indices.
MeshTriangles expandFixedPolygons(size_t polygonSize, size_t pointCount);
