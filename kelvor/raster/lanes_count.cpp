// Shadow volumes, counted with eight numbers at once.
#define KELVOR_LANES 8
#include "kelvor/raster/count_tiles.h"

namespace kelvor::lanes {

extern const CountTriangle triangleCounter = countTriangle;

}  // namespace kelvor::lanes
