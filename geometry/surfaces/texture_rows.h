// Texture coordinates of surfaces: by the length of their longest border curves.
#pragma once

#include "base/vertex_arena.h"
#include "geometry/surfaces/surface_net.h"

struct Placement;
struct RDDrawContext;

// How many coefficients a direction has.
inline size_t textureRowSize(const SurfaceNet& net, size_t direction) {
  return net.patches(direction) * (net.degree[direction] + 1) + 1;
}

// Fills rows whose arrays have this size.
void buildTextureParams(const SurfaceNet& net, TextureRows& rows);

// Those the surface keeps, made now if this is the first draw that needs them, or ones for this draw only.
TextureRows textureRows(RDDrawContext& context, const SurfaceNet& net, VertexArena& memory);
// Of the surface as the view shows it.
Vec2f lengthsInView(const SurfaceNet& net, const TextureRows& rows, const Placement& placement);
