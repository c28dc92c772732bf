// Sixteen vertices at once under the lights.
#define KELVOR_LANES 16
#include "kelvor/shine.h"
