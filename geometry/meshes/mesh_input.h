// What a host gives for a mesh: arrays, and an index list for each. A corner is a place in these lists.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "base/vec.h"

struct MeshInput {
  const int32_t *positionIndices = nullptr, *normalIndices = nullptr, *textureIndices = nullptr,
                *colourIndices = nullptr;  // from 1, signed; without the first, corner i takes point i
  const Vec3d *positions = nullptr, *normals = nullptr;
  const Vec2d* texCoords = nullptr;
  const Vec3f* colours = nullptr;

  // Arrays without an index list of their own follow the positions.
  uint32_t index(const int32_t* list, uint32_t corner) const {
    if (!list) list = positionIndices;
    return list ? uint32_t(std::abs(int64_t(list[corner]))) - 1 : corner;
  }
  uint32_t position(uint32_t corner) const { return index(positionIndices, corner); }
  bool startsVisibleEdge(uint32_t corner) const { return !positionIndices || positionIndices[corner] > 0; }
};

// A corner of a triangle, and whether the edge from here to its next corner is drawn.
struct MeshCorner {
  uint32_t corner;
  bool visible;
};
