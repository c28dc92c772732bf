// The texture coordinates of one vertex, by the kind of its mapping.
#pragma once

#include "base/vec.h"
#include "fx/texcoords/mapping_state.h"

// `texCoord` is the vertex's own, or null.
Vec2f mapVertexTexCoord(const TextureMappingState& state, const Vec3f& position, const Vec3f& normal,
                        const Vec2f* texCoord);
// The same under FacePlane.
Vec2f mapOnFace(const TextureMappingState& state, Vec3f position, Vec3f normal);
// The last step of every mapping.
Vec2f transformUv(const TextureMappingState& state, double u, double v);

// What the solid kinds see of a vertex.
struct SolidVertex {
  Vec3f place;   // in the mapping's frame
  int side = 0;  // of its box
};
SolidVertex solidVertex(const TextureMappingState& state, const Vec3f& position, const Vec3f& normal);
Vec2f mapSolidTexCoord(const TextureMappingState& state, const SolidVertex& vertex);

// Sides of the box: +x, -x, +y, -y, +z and -z. Under CappedCylindrical the last two are the caps.
constexpr int boxSides = 6, firstCap = 4;
Vec3f normalInFrame(const TextureMappingState& state, const Vec3f& normal);
inline float towardSide(const Vec3f& normal, int side) {
  return side % 2 ? -normal[size_t(side / 2)] : normal[size_t(side / 2)];
}

// From x on round the z axis, in turns: from 0 to 1, where the seam is.
float longitude(const Vec3f& place);
// Of the spherical and cylindrical kinds, at a longitude of the caller's choice.
Vec2f mapRound(const TextureMappingState& state, const Vec3f& place, float turns);
