// Characters, eight pixels at once.
#include "kelvor/raster/lanes_mask.h"
