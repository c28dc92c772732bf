// One vertex at a time under the lights, for all processors.
#define KELVOR_LANES 1
#include "kelvor/shine.h"
