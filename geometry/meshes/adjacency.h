// Gathers the faces and edges of a finished mesh.
#pragma once

#include <memory_resource>

#include "displaylist/generic_pool.h"
#include "geometry/meshes/tri_face.h"

struct AdjacencyOptions {
  bool openEdges = false;   // also keep the edges in no group, as long as their faces are not in one plane
  bool boundaries = false;  // `openEdges` includes those of a single face
};
// Does nothing for a mesh that has too many vertices or triangles for 16 bits.
void buildAdjacency(TriFace& mesh, GenericPool& pool, std::pmr::memory_resource* memory, AdjacencyOptions options);
