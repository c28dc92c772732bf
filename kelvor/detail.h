// How much is drawn on a picture in a parallel view. With too much of it nothing is left but a blur.
#pragma once

#include <cstddef>

#include "base/vec.h"

namespace kelvor {

class Detail {
 public:
  Detail(int width, int height) : width_(float(width)), height_(float(height)) {}
  void addVertices(size_t count) { vertices_ += count; }
  void addLine(const Vec3f& a, const Vec3f& b);  // places on the raster
  // A vertex for every other pixel, or so many lines that each pixel has four.
  bool isBlur() const {
    const double pixels = double(width_) * height_;
    return 2 * double(vertices_) > pixels || length_ > 4 * pixels;
  }

 private:
  float width_, height_;
  size_t vertices_ = 0;
  double length_ = 0;  // of lines within the picture
};

}  // namespace kelvor
