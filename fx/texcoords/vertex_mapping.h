// The texture coordinates of one vertex, by the kind of its mapping.
#pragma once

#include "base/vec.h"
#include "fx/texcoords/mapping_state.h"

// The last step of every mapping.
inline Vec2f transformUv(const TextureMappingState& state, double u, double v) {
  const double* m = state.uvTransform;
  return {float(m[0] * u + m[1] * v + m[2]), float(m[3] * u + m[4] * v + m[5])};
}

// What the solid kinds see of a vertex.
struct SolidVertex {
  Vec3f place;   // in the mapping's frame
  int side = 0;  // of its box
};
SolidVertex solidVertex(const TextureMappingState& state, const Vec3f& position, const Vec3f& normal);
Vec2f mapSolidTexCoord(const TextureMappingState& state, const SolidVertex& vertex);

// Under FacePlane.
Vec2f mapOnFace(const TextureMappingState& state, Vec3f position, Vec3f normal);
// A point in the element's own x and y.
Vec2f inElement(const TextureMappingState& state, const Vec3f& position);

// `texCoord` is the vertex's own, or null. A call for each vertex would take longer than most mappings.
[[gnu::always_inline]] inline Vec2f mapVertexTexCoord(const TextureMappingState& state, const Vec3f& position,
                                                      const Vec3f& normal, const Vec2f* texCoord) {
  if (state.kind >= MappingKind::Planar) return mapSolidTexCoord(state, solidVertex(state, position, normal));
  if (state.kind & MappingKind::FacePlane) return mapOnFace(state, position, normal);
  Vec2f uv;
  if (state.hasPlane) {
    const Vec3f d = position - state.plane.origin;
    uv = {dot(state.plane.uAxis, d), dot(state.plane.vAxis, d)};
  } else {
    uv = texCoord && !(state.kind & MappingKind::ElementPlane) ? *texCoord : inElement(state, position);
  }
  return transformUv(state, uv.x, uv.y);
}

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
