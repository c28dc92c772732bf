#include "geometry/meshes/mesh_builder.h"

#include "geometry/meshes/tri_face_builder.h"

namespace {

// One normal a polygon: the sum over its triangles, so that a warped quad has one too.
std::vector<Vec3d> faceNormals(const MeshInput& input, const MeshTriangles& triangles) {
  std::vector<Vec3d> normals;
  normals.reserve(triangles.faceEnds.size());
  uint32_t t = 0;
  for (const uint32_t end : triangles.faceEnds) {
    Vec3d sum;
    for (; t < end; ++t) {
      const auto at = [&](size_t k) { return input.positions[input.position(triangles.corners[3 * t + k].corner)]; };
      sum += cross(at(1) - at(0), at(2) - at(1));
    }
    normals.push_back(normalized(sum));
  }
  return normals;
}

}  // namespace

TriFace* buildMeshTriFace(const MeshInput& input, const MeshTriangles& triangles, OpenElementState& element) {
  MeshArrays arrays{input.positions, input.normals, input.texCoords, input.colours};
  std::vector<Vec3d> normals;
  if (!arrays.normals) normals = faceNormals(input, triangles), arrays.normals = normals.data();

  TriFaceBuilder builder;
  uint32_t t = 0;
  for (uint32_t face = 0; face < triangles.faceEnds.size(); ++face)
    for (; t < triangles.faceEnds[face]; ++t) {
      MeshVertex vertices[3];
      bool visible[3];
      for (size_t k = 0; k < 3; ++k) {
        const auto [corner, edge] = triangles.corners[3 * t + k];
        vertices[k] = {input.position(corner), input.normals ? input.index(input.normalIndices, corner) : face,
                       input.texCoords ? input.index(input.textureIndices, corner) : 0,
                       input.colours ? input.index(input.colourIndices, corner) : 0};
        visible[k] = edge;
      }
      builder.triangle(vertices, visible);
    }
  return builder.finish(element, arrays, TriFace::NoHiddenEdgePass);
}
