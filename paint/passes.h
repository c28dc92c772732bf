// The passes after the main one: soft, transparent and overlaid parts of elements.
#pragma once

#include "base/function_ref.h"
#include "paint/walk.h"

// Runs the steps that paint what shows through, with all lights or with each in turn.
using LightSteps = FunctionRef<int32_t(FunctionRef<int32_t()>)>;
int32_t paintDeferredPasses(
    const Paint& paint, bool resetScratch, LightSteps light = [](FunctionRef<int32_t()> steps) { return steps(); });
