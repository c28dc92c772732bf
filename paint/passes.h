// The passes after the main one: soft, transparent and overlaid parts of elements.
#pragma once

#include "base/function_ref.h"
#include "paint/walk.h"

// What shows through first leaves its depths, and last its colours: shadows may be counted in between.
struct PaintSteps {
  FunctionRef<int32_t()> first, last;
  int32_t operator()() const {
    const int32_t status = first();
    return status ? status : last();
  }
};
// Runs the steps, with all lights or with each in turn.
using InLights = FunctionRef<int32_t(const PaintSteps&)>;
int32_t paintDeferredPasses(
    const Paint& paint, bool resetScratch, InLights light = [](const PaintSteps& steps) { return steps(); });
