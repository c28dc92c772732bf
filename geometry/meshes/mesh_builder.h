// From the triangles of a host's polygons to the mesh of an element: merges equal vertices, finds normals and edges.
#pragma once

#include "displaylist/builder.h"
#include "geometry/meshes/mesh_input.h"
#include "geometry/meshes/tri_face.h"

// With the given normals, else with smooth ones. Null when nothing is left to draw.
TriFace* buildMeshTriFace(const MeshInput& input, MeshTriangles triangles, OpenElementState& element);
