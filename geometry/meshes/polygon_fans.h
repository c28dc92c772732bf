// Convex polygons and grids to triangles, with the edges that the host wants to see.
#pragma once

#include "geometry/meshes/mesh_input.h"

// Polygons of a fixed size, or with size 0 lists that end with a 0 index.
MeshTriangles expandPolygonFans(const MeshInput& input, size_t polygonSize, size_t indexCount,
                                std::pmr::memory_resource* memory);
// Polygons of consecutive points, without indices.
MeshTriangles expandFixedPolygons(const MeshInput& input, size_t polygonSize, size_t pointCount,
                                  std::pmr::memory_resource* memory);
// Rows of points, without indices; the last one may be shorter. The lines of the grid are seen.
MeshTriangles expandQuadGrid(const MeshInput& input, size_t columns, size_t pointCount,
                             std::pmr::memory_resource* memory);
