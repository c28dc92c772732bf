// The loops that part inside from outside in an arrangement.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kernel/regions/arrangement.h"

struct RegionLoop {
  // A way along an edge; the region lies on the left of it.
  struct Step {
    uint32_t edge;
    bool forth;  // from left to right
  };
  std::vector<Step> steps;
  bool hole = false;  // of the loop before it that is none
};

// Inside is what an odd number of outlines encloses. United, outlines that meet count once where they enclose something
// together, and only outlines that meet no other make holes in each other, unless all is solid. Nothing when edges
// cross.
enum class Inside { Odd, United, Solid };
std::optional<std::vector<RegionLoop>> findLoops(const Arrangement& arrangement, Inside inside);
