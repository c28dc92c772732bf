// Memory that runs out in a call of the host need not end it: one thing is left out, and the rest goes on. At its end
// the host learns of it.
#pragma once

#include <atomic>

// By the call under way, whichever of its threads lacked the memory.
inline std::atomic<bool> leftSomethingOut = false;
