// Pieces of wide lines, as many as eight at once.
#include "kelvor/raster/lanes_pieces.h"
