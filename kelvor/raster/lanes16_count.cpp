// Shadow volumes, counted with sixteen numbers at once.
#define KELVOR_LANES 16
#include "kelvor/raster/count_tiles.h"

namespace kelvor::lanes16 {

extern const CountTriangle triangleCounter = countTriangle;

}  // namespace kelvor::lanes16
