// Divides the part of a surface that its trims leave among its patches.
#pragma once

#include <array>
#include <vector>

#include "geometry/surfaces/trim_data.h"

class RegionTessellator;

struct TrimOptions {
  std::array<std::vector<float>, 2> breaks;  // where patches meet, from 0 to 1
  std::array<bool, 2> closed{};
  bool holes = false;  // the trims cut holes into the whole surface; else they are its outline
};

// The contours are closed loops in (u, v, 0), from 0 to 1 over the surface. Empty when they leave nothing.
std::vector<PatchTrimDraft> tessellateTrimmedDomain(RegionTessellator& trims, const TrimOptions& options);
