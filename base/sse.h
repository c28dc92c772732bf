// Instructions on four numbers at once. Processors that have others get them under these names from SIMDe.
#pragma once

#ifdef __SSE2__
#include <immintrin.h>
#else
#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/x86/sse2.h>
#endif
