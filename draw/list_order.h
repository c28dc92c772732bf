// How a view paints its list, which holds for a whole paint and for exports.
#pragma once

#include <cstdint>

enum class ListOrder : uint8_t {
  ByDepth,  // what is nearer lies on top; always in space
  Sorted,   // a plan, from the farthest to the nearest; depths are tested, too
  InTurn,   // a plan without depths: what comes later lies on top
};
