// Routines for faces of perspective views.
#include "kelvor/raster/fill.h"

namespace kelvor {

const std::array<Fill, kinds> perspectiveFaces = fills<Perspective, faces>();

}  // namespace kelvor
