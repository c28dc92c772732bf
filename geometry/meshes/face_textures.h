// How textures lie on meshes that have no texture coordinates. The faces get some before anything cuts them.
#pragma once

#include "draw/rdfx.h"

struct RDDrawContext;
struct TriFace;
class VertexArena;

// Whether the texture that is painted now asks for coordinates.
bool asksForTexCoords(const RDDrawContext& context);

// The mesh with coordinates, in that memory, and with further vertices, for each face has corners of its own. Its edges
// stay as they are. In world size a texture keeps its size in the view, and runs on over faces that follow each other
// in a plane. Else each triangle and each quad shows it once, from corner to corner, and of TriFace::Areas each
// polygon, as a shape does.
MeshView withTexCoords(const RDDrawContext& context, const TriFace& mesh, const MeshView& drawn, size_t& vertexCount,
                       VertexArena& memory);
