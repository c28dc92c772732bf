// The part of a texture that can be seen, as a region: shapes are cut to it instead of being filled up to their edges.
#pragma once

#include "displaylist/generic_pool.h"
#include "geometry/shapes/region.h"

class VertexArena;
struct TextureRecord;

struct AlphaOutline {
  GenericPool pool;
  Region region;  // pairs, in texture coordinates; empty when nothing can be seen, or all
};

// Made when it is first asked for, and again after the texels changed.
const Region& makeAlphaOutlineShape(TextureRecord& texture);

// The outline as it lies on a parallelogram, from its origin along both sides; its points are in the arena.
Region laidOut(const Region& outline, VertexArena& memory, Vec3f origin, Vec3f sideU, Vec3f sideV, bool flipU,
               bool flipV);
