// Makes the TriFace of an element: takes vertices, triangles and edges, and cuts them into groups that fit 16 bits.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "displaylist/builder.h"
#include "geometry/meshes/tri_face.h"

// A vertex by its places in the host's arrays; an absent array has place 0.
struct MeshVertex {
  uint32_t position = 0, normal = 0, texture = 0, colour = 0;
  bool operator==(const MeshVertex&) const = default;
};

// The arrays that vertices refer to; all but the positions may be null.
struct MeshArrays {
  const Vec3d *positions = nullptr, *normals = nullptr;
  const Vec2d* texCoords = nullptr;
  const Vec3f* colours = nullptr;
};

class TriFaceBuilder {
 public:
  TriFaceBuilder();

  // `visible[i]`: the edge from corner i to the next one is drawn.
  void triangle(const MeshVertex (&corner)[3], const bool (&visible)[3]);
  // Links the mesh to the open element and grows its range; null without triangles, or when a position does not fit a
  // float.
  TriFace* finish(OpenElementState& element, const MeshArrays& arrays, uint32_t flags);

 private:
  struct Group {
    uint16_t kind;
    std::vector<uint16_t> indices;
    uint32_t firstVertex, lastVertex;
  };
  uint16_t number(const MeshVertex& vertex);
  void closeBatch();
  void addGroup(uint16_t kind, std::vector<uint16_t>& indices);

  std::vector<MeshVertex> vertices_;
  std::vector<Group> groups_;
  // Of the open batch, whose vertices are numbered afresh from `batchStart_`.
  size_t batchStart_ = 0;
  std::vector<uint32_t> slots_;  // open addressing: vertex number + 1, or 0
  std::vector<uint16_t> triangles_, edges_;
};
