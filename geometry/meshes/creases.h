// Where the faces of a mesh meet smoothly and where sharply, by the angles between them.
#pragma once

#include "geometry/meshes/mesh_triangles.h"

struct Creases {
  bool flat = false;    // all lies in one plane
  bool hidden = false;  // faces meet at an angle where neither shows the edge
  bool curved = false;  // faces at an angle meet smoothly
};
// Without normals it finds some, smooth up to the angle of this cosine. Then it draws each edge once, and tells which
// lie between smooth faces.
Creases findCreases(MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions,
                    std::pmr::vector<Vec3d>& normals, float smoothCosine, bool mirrored);
