// What a host gives for a mesh: arrays, and an index list for each. A corner is a place in these lists.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "geometry/meshes/mesh_triangles.h"

struct MeshInput : MeshArrays {
  uint32_t pointCount = UINT32_MAX;  // where the host tells it
  const int32_t *positionIndices = nullptr, *normalIndices = nullptr, *textureIndices = nullptr,
                *colourIndices = nullptr;  // from 1, signed; without the first, corner i takes point i

  // Arrays without an index list of their own follow the positions.
  uint32_t index(const int32_t* list, uint32_t corner) const {
    if (!list) list = positionIndices;
    return list ? uint32_t(std::abs(int64_t(list[corner] ? list[corner] : 1))) - 1 : corner;
  }
  uint32_t position(uint32_t corner) const { return index(positionIndices, corner); }
  bool startsVisibleEdge(uint32_t corner) const { return !positionIndices || positionIndices[corner] > 0; }
  MeshCorner operator()(uint32_t corner, bool visible) const {
    MeshCorner c;
    c.position = position(corner);
    if (normals) c.normal = index(normalIndices, corner);
    if (texCoords) c.texture = index(textureIndices, corner);
    if (colours) c.colour = index(colourIndices, corner);
    c.edge = visible ? MeshEdgeKind::Visible : MeshEdgeKind::Hidden;
    return c;
  }
};
