// Routines for sixteen columns at once of faces of parallel views.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_picture.h"

namespace kelvor::lanes16 {

constinit const Routines<Fill> screenFaces = fills<Screen, facesAndWideLines>();

constinit const Routines<Fill> narrowScreenFaces = fills<Screen, facesAndWideLines, 2>();

}  // namespace kelvor::lanes16
