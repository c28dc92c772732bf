// Long polygons among the trims of a surface, with fewer corners for views from afar.
#pragma once

#include <vector>

#include "base/vec.h"
#include "geometry/surfaces/trim_domain.h"

struct TrimLevelDraft {
  float error = 0;  // how far the lines may stray, in the units of `speed`
  std::vector<PatchTrimDraft> patches;
};

// First the trims as they were given, then ever coarser ones. `speed`: how far the surface goes at most for a step of 1
// in u and in v. The contours are used up; the first level is empty when they leave nothing.
std::vector<TrimLevelDraft> trimLevels(RegionTessellator& trims, const TrimOptions& options, Vec2f speed);
