// Routines for faces of parallel views.
#include "kelvor/raster/fill.h"

namespace kelvor {

const std::array<Fill, kinds> screenFaces = fills<Screen, faces>();

}  // namespace kelvor
