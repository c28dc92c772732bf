// Characters, sixteen pixels at once.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_mask.h"
