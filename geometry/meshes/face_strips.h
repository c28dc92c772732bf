// Meshes of the faces of a solid: one for each face id, under a symbology of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "displaylist/builder.h"

// The corners of a face follow one another, in order around it.
struct StripCorner {
  uint32_t face, corner;
};

struct FaceStrips {
  static constexpr int32_t NoEdge = -3;  // as twin: the edge is neither drawn nor paired

  std::span<const StripCorner> records;
  size_t cornerCount = 0;
  // By corner: the one across the edge to the previous corner of the face, negative for none; and its vertex.
  const int32_t *twins = nullptr, *vertices = nullptr;
  // By vertex: places in the arrays.
  const int32_t *positionIndices = nullptr, *normalIndices = nullptr, *textureIndices = nullptr;
  const Vec3d *positions = nullptr, *normals = nullptr;
  const Vec2d* texCoords = nullptr;   // or null
  const uint32_t* faceIds = nullptr;  // by face
  bool flips = false;                 // triangles turn the other way
};

// A mesh of this kind that an id has already is replaced.
void addFaceStrips(OpenElementState& element, const FaceStrips& input);
