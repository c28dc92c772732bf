// Shadow volumes, counted with sixteen numbers at once.
#define KELVOR_LANES 16
#include "kelvor/raster/count_tiles.h"
#include "kelvor/raster/shaded_lanes.h"

namespace kelvor::lanes16 {

extern const CountTriangle triangleCounter = countTriangle;
extern const ShadedRoutines shadedRoutines = {copyTile, depthsOf, leastReach, findShaded};

}  // namespace kelvor::lanes16
