#define KELVOR_LANES 1
#include "kelvor/raster/count_tiles.h"
#include "kelvor/raster/selection.h"
#include "kelvor/raster/shaded_lanes.h"

namespace kelvor {
namespace lane {
extern const CountTriangle triangleCounter = countTriangle;
extern const ShadedRoutines shadedRoutines = {copyTile, depthsOf, leastReach, findShaded};
}  // namespace lane
namespace lanes {
extern const CountTriangle triangleCounter;
extern const ShadedRoutines shadedRoutines;
}  // namespace lanes
namespace lanes16 {
extern const CountTriangle triangleCounter;
extern const ShadedRoutines shadedRoutines;
}  // namespace lanes16

CountTriangle triangleCounter() {
  return hasSixteenLanes() ? lanes16::triangleCounter
         : hasEightLanes() ? lanes::triangleCounter
                           : lane::triangleCounter;
}

const ShadedRoutines& shadedRoutines() {
  return hasSixteenLanes() ? lanes16::shadedRoutines : hasEightLanes() ? lanes::shadedRoutines : lane::shadedRoutines;
}

}  // namespace kelvor
