// Routines for faces that come near the eye.
#include "kelvor/raster/fill.h"

namespace kelvor {

const std::array<Fill, kinds> clippedFaces = fills<Clipped, faces>();

}  // namespace kelvor
