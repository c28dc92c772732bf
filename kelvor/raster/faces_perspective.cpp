#include "kelvor/raster/fill.h"

namespace kelvor {

const std::array<Fill, kinds> perspectiveFaces = fills<Perspective, faces>();

}  // namespace kelvor
