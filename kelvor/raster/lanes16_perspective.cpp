// Routines for sixteen columns at once of faces of perspective views.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes16 {

constinit const Routines<Fill> perspectiveFaces = fills<Perspective, onlyFaces>();

constinit const Routines<Fill> narrowPerspectiveFaces = fills<Perspective, onlyFaces, 2>();

}  // namespace kelvor::lanes16
