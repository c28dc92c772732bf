// Triangles of any number of vertices as groups with 16-bit indices, which back ends take in one call.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/rdfx.h"

class GenericPool;

// Three indices a triangle. Vertices that lie too far apart for one group are repeated behind the points. The groups
// and each group's indices are blocks of the pool.
std::span<TriFaceGroup> packGroups(GenericPool& pool, std::span<const uint32_t> triangles, std::vector<Vec3f>& points);
