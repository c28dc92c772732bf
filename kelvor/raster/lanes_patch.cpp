// Patches, eight rows or pixels at once.
#include "kelvor/raster/lanes_patch.h"
