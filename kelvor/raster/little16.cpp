// Small triangles, sixteen at once.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_little.h"
