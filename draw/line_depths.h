// The depths of all lines of a picture along their middles: a line that runs along behind a nearer one is painted
// before it. Outlines of what stands in a row hide each other so, whatever their order and colours.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstddef>
#include <memory>

#include "base/vec.h"

class LineDepths {
 public:
  // Of so many pixels; empties them.
  void reset(int left, int top, int width, int height);
  // Segments on the raster, whose larger depths are nearer. May be called from several threads.
  void add(const Vec3f& a, const Vec3f& b);
  // Whether a nearer line covers the segment for more than the pixels of a crossing.
  bool cover(const Vec3f& a, const Vec3f& b) const;

 private:
  // Calls f(pixel, depth) along the segment until that answers true.
  template <class F>
  void visit(const Vec3f& a, const Vec3f& b, F f) const;

  int left_ = 0, top_ = 0, width_ = 0, height_ = 0;
  size_t room_ = 0;
  std::unique_ptr<float[]> nearest_;
};
