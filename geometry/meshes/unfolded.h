// A mesh without texture coordinates gets them before a clip cuts its faces: each lies on a texture of its own, as it
// does without a clip. So does one whose faces were turned over, for textures lie as the host has named their corners,
// and one whose polygons have many.
#pragma once

#include "draw/rdfx.h"

struct RDDrawContext;
class VertexArena;

// Whether faces without coordinates are drawn so.
bool unfoldsTextures(const RDDrawContext& context);
// Whether each polygon has the texture once: what draws triangles does not know which of them belong together.
bool laysTexturesOnce(const RDDrawContext& context);
// The mesh with coordinates, in that memory; it gets more vertices. Its edges stay as they are. In world size they are
// those of the world, whatever the placement.
MeshView unfolded(const RDDrawContext& context, const MeshView& mesh, bool turnedOver, size_t& vertexCount,
                  VertexArena& memory);
