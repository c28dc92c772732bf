// Routines for eight columns at once of faces of parallel views.
#include "kelvor/raster/lanes_picture.h"

namespace kelvor::lanes {

constinit const Routines<Fill> screenFaces = fills<Screen, facesAndWideLines>();

}  // namespace kelvor::lanes
