#include "resources/geometry_texture.h"

#include <algorithm>

DrawingSize sizeOfDrawing(double width, double height) {
  const double ratio = std::min(width, height) / std::max(width, height);
  int shift = 0;
  for (double side = 1; shift < 10 && ratio < 0.7 * side; side /= 2) ++shift;
  DrawingSize size;
  (width <= height ? size.width : size.height) >>= shift;
  return size;
}
