// Small triangles, eight at once.
#include "kelvor/raster/lanes_little.h"
