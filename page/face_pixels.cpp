#include "page/face_pixels.h"

#include <algorithm>

#include "draw/edge_rule.h"
#include "page/pixel_face.h"

FacePixels::FacePixels(std::span<const PageFace> faces) : grid_(faces), depths_(grid_.count(), -PageBox::endless) {
  for (const PageFace& face : faces) {
    PageFace cells;
    for (size_t i = 0; i < 3; ++i) cells.corners[i] = to<float>(grid_.inCells(face.corners[i]));
    const PixelFace pixels(cells);
    if (!pixels.hasArea()) continue;
    pixels.forRows(0, grid_.rows, grid_.columns, [&](int y, int from, int end) {
      float* const row = &depths_[grid_.at(0, y)];
      const float first = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
      const float least = edgeRule::pixelsOfRise * pixels.slope() + edgeRule::rounding * std::abs(first);
      for (int x = from; x < end; ++x) row[x] = std::max(row[x], first - least + float(x - from) * change);
      return true;
    });
  }
}
