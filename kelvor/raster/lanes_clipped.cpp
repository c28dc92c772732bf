// Routines for eight columns at once of faces that come near the eye.
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes {

constinit const Routines<Fill> clippedFaces = fills<Clipped, onlyFaces>();

}  // namespace kelvor::lanes
