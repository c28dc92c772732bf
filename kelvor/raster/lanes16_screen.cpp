// Routines for sixteen columns at once of faces of parallel views.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_fill.h"

namespace kelvor::lanes16 {

constinit const Routines<Fill> screenFaces = fills<Screen, facesAndWideLines>();

}  // namespace kelvor::lanes16
