// Pieces of wide lines, as many as sixteen at once.
#define KELVOR_LANES 16
#include "kelvor/raster/lanes_pieces.h"
