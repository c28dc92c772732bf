// Shadow volumes, counted with eight numbers at once.
#define KELVOR_LANES 8
#include "kelvor/raster/count_tiles.h"
#include "kelvor/raster/shaded_lanes.h"

namespace kelvor::lanes {

extern const CountTriangle triangleCounter = countTriangle;
extern const ShadedRoutines shadedRoutines = {copyTile, depthsOf, leastReach, findShaded};

}  // namespace kelvor::lanes
