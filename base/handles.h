// The structs behind the host's handles, by the names that the library calls them.
#pragma once

#include "rendara/base.h"

using Cache = RDCache;
using ElementRecord = RDElement;
using MatSymb = RDMatSymb;
using MultiMatTable = RDMultiMatTable;
using GradientFill = RDGradientFill;
using MultiResImage = RDMultiResImage;
