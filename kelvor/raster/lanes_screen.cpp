// Routines for eight columns at once of faces of parallel views.
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes {

const std::array<Fill, kinds> screenFaces = fills<Screen, facesAndWideLines>();

}  // namespace kelvor::lanes
