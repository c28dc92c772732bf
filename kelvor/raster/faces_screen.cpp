// Routines for faces of parallel views, and for wide lines of all views.
#include "kelvor/raster/fill.h"

namespace kelvor {

const std::array<Fill, kinds> screenFaces = fills<Screen, facesAndWideLines>();

}  // namespace kelvor
