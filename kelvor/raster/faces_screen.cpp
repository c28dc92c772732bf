// Routines for faces of parallel views, and for wide lines of all views.
#include "kelvor/raster/fill.h"

namespace kelvor {

constinit const Routines<Fill> screenFaces = fills<Screen, facesAndWideLines>();

}  // namespace kelvor
