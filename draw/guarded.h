// Without memory a load or a draw ends where it is.
#pragma once

#include "base/function_ref.h"

// False when it did: then a warning is logged, and the call of the host learns of it.
bool guarded(const FunctionRef<void()>& work);
