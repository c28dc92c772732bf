// Triangles of a host's polygons to the mesh of an element.
#pragma once

#include "displaylist/builder.h"
#include "geometry/meshes/mesh_input.h"
#include "geometry/meshes/polygon_fans.h"
#include "geometry/meshes/tri_face.h"

// With the given normals, else with that of each face. Null when nothing is left to draw.
TriFace* buildMeshTriFace(const MeshInput& input, const MeshTriangles& triangles, OpenElementState& element);
