#define KELVOR_LANES 1
#include "kelvor/raster/count_tiles.h"
#include "kelvor/raster/selection.h"

namespace kelvor {
namespace lane {
extern const CountTriangle triangleCounter = countTriangle;
}
namespace lanes {
extern const CountTriangle triangleCounter;
}
namespace lanes16 {
extern const CountTriangle triangleCounter;
}

CountTriangle triangleCounter() {
  return hasSixteenLanes() ? lanes16::triangleCounter
         : hasEightLanes() ? lanes::triangleCounter
                           : lane::triangleCounter;
}

}  // namespace kelvor
