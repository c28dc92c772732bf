#include "platform/catching.h"

// All compilers throw alike.
void runCatching(void (*call)(void*), void* context) { call(context); }
