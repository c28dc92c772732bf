// The short way for plain triangle lists with a normal for each point: nothing is merged or searched for.
#pragma once

#include "displaylist/builder.h"
#include "geometry/meshes/mesh_triangles.h"

// Indices count from 1 and serve all arrays. Long lists become several meshes, each with these flags of a TriFace.
void addIndexedTriangles(OpenElementState& element, std::span<const int32_t> indices, const MeshArrays& arrays,
                         uint32_t flags = 0);
