// Routines for eight columns at once of faces of perspective views.
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes {

constinit const Routines<Fill> perspectiveFaces = fills<Perspective, onlyFaces>();

}  // namespace kelvor::lanes
