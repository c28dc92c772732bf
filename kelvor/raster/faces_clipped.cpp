// Routines for faces that come near the eye.
#include "kelvor/raster/fill.h"

namespace kelvor {

constinit const Routines<Fill> clippedFaces = fills<Clipped, onlyFaces>();

}  // namespace kelvor
