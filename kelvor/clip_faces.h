// The faces that fill the area of a filled clip, on the raster: see draw/clip_areas.h.
#pragma once

#include <cstdint>
#include <vector>

#include "draw/clip_areas.h"
#include "kelvor/project.h"
#include "kelvor/raster/draw_state.h"

namespace kelvor {

struct ClipFaces {
  KelvorDrawState state;  // where they lie
  Projection projection;
  std::vector<Vec3f> places;   // three corners each
  std::vector<uint8_t> codes;  // of the places, if any lie beside the view
};
using ClipAreas = ::ClipAreas<ClipFaces>;

}  // namespace kelvor
