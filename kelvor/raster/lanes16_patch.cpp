// Patches, sixteen rows or pixels at once.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_patch.h"
