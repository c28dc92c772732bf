// Routines for faces of perspective views.
#include "kelvor/raster/fill.h"

namespace kelvor {

constinit const Routines<Fill> perspectiveFaces = fills<Perspective, onlyFaces>();

}  // namespace kelvor
