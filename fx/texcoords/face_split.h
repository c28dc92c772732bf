// Cuts triangles where the mapping jumps within them: along the edges of its box and the rims of its caps, at the seam
// behind the last longitude, and at the poles, where all longitudes meet.
#pragma once

#include <cstddef>
#include <vector>

#include "base/vec.h"
#include "fx/texcoords/vertex_mapping.h"

// A corner of a face. What the face lacks stays 0.
struct SplitCorner {
  Vec3f position, normal{}, colour{};
  Vec2f texCoord{};
  SolidVertex solid{};
};

// Triangles whose corners are all their own.
struct SplitOutput {
  std::vector<Vec3f> positions, normals, colours;
  std::vector<Vec2f> texCoords;

  void add(const SplitCorner& corner) {
    positions.push_back(corner.position);
    normals.push_back(corner.normal);
    colours.push_back(corner.colour);
    texCoords.push_back(corner.texCoord);
  }
  void clear() {
    positions.clear();
    normals.clear();
    colours.clear();
    texCoords.clear();
  }
};

// More corners than the pieces of a triangle have.
constexpr size_t mostSplitCorners = 500;

// Whether the coordinates of the corners hold all over the face. It may say no where they do.
bool isWhole(const TextureMappingState& state, const SolidVertex* const* corners, size_t count);
// Writes the pieces of a triangle, each with the coordinates of its own side of every jump.
void mapTriangleTexCoords(SplitOutput& out, const TextureMappingState& state, const SplitCorner (&corners)[3]);
