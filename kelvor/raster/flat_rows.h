// Rows of a depth plane that one depth fills. They are written when somebody needs them: below a picture that covers a
// view nobody does, and the plane need not come through the cache.
#pragma once

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstddef>
#include <limits>
#include <vector>

namespace kelvor {

class FlatRows {
 public:
  // Before there are rows it takes no memory.
  explicit FlatRows(int width, int rows = 0) : width_(size_t(std::max(width, 0))) { makeRows(rows); }
  void makeRows(int count) { depths_.assign(size_t(std::max(count, 0)), written); }

  // Threads may set, drop and write rows of their own at the same time.
  void set(int row, float depth) {
    depths_[size_t(row)] = depth;
    if (!any()) any_.store(true, std::memory_order_relaxed);
  }
  void drop(int top, int end) {
    if (any()) std::fill(depths_.begin() + top, depths_.begin() + end, written);
  }
  void write(float* plane, int top, int end) {
    if (!any()) return;
    for (auto row = size_t(top); row < size_t(end); ++row)
      if (!std::isnan(depths_[row])) std::fill_n(plane + row * width_, width_, depths_[row]), depths_[row] = written;
  }
  void writeAll(float* plane) {
    if (!any()) return;
    write(plane, 0, int(depths_.size()));
    any_.store(false, std::memory_order_relaxed);
  }

 private:
  static constexpr float written = std::numeric_limits<float>::quiet_NaN();

  bool any() const { return any_.load(std::memory_order_relaxed); }

  size_t width_;
  std::vector<float> depths_;
  std::atomic<bool> any_ = false;
};

}  // namespace kelvor
