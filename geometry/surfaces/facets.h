// Nets of degree 1 that are drawn as their quads.
#pragma once

#include "base/vertex_arena.h"
#include "geometry/surfaces/surface_net.h"
#include "geometry/surfaces/surface_pass.h"

struct RDDrawContext;

// Each quad has a normal of its own; each line of the net is drawn once.
void drawFacets(RDDrawContext& context, const SurfaceNet& net, const SurfaceParts& parts, VertexArena& memory);
