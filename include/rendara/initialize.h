/* For hosts that call `initialize` once after loading. It stands alone, for others have a function of that name. */
#ifndef RENDARA_INITIALIZE_H
#define RENDARA_INITIALIZE_H

#include <stdint.h>

/* Does nothing and returns 0. */
static inline int32_t initialize(void) { return 0; }

#endif
