// Meshes that bring the light of their surfaces as colours. Where a colour passes 1, triangles are cut there: what lies
// above keeps its hue, and what lies below its shades.
#pragma once

#include "displaylist/builder.h"
#include "geometry/meshes/mesh_input.h"

struct TextureRecord;

// Three corners a triangle; one with an index below 1 is left out. Null when nothing is left.
TriFace* buildOverbrightMesh(const MeshInput& input, size_t cornerCount, TextureRecord* texture, uint32_t flags,
                             OpenElementState& element);
