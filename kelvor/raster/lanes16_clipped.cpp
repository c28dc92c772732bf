// Routines for sixteen columns at once of faces that come near the eye.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes16 {

constinit const Routines<Fill> clippedFaces = fills<Clipped, onlyFaces>();

}  // namespace kelvor::lanes16
