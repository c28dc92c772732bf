// Eight vertices at once under the lights.
#include "kelvor/shine.h"
