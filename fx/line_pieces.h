// Lines for the host, as the steps of one path.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"

class LineChains;

// Steps "m", "l" and "c" with their points.
struct LinePieces {
  std::vector<uint8_t> ops;
  std::vector<Vec2f> points;

  void clear() { ops.clear(), points.clear(); }
  // Makes one line of those that end in the same place and run on into each other.
  void join(LineChains& chains);
};
