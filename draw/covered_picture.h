// A picture in vector output that lies under what came after it, although it is in front.
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

#include "base/vec.h"

struct CoveredPicture {
  uint32_t turn = 0;  // of its element, see RDFX::setTurn
  // Where it is in front, in cells of the page that count from its bottom left corner.
  Rect box;
  double cell = 1;  // in pixels
  std::vector<bool> seen;

  // At a point of the page.
  bool isSeen(double x, double y) const {
    const double column = std::floor(x / cell) - box.x, row = std::floor(y / cell) - box.y;
    return column >= 0 && row >= 0 && column < box.w && row < box.h &&
           seen[size_t(row) * size_t(box.w) + size_t(column)];
  }
};
