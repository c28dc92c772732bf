#include "draw/line_depths.h"

#include <algorithm>

#include "draw/pixel_way.h"

void LineDepths::reset(int left, int top, int width, int height) {
  left_ = left, top_ = top, width_ = width, height_ = height;
  nearest_.assign(size_t(width) * size_t(height), -INFINITY), numbers_.clear();
}

// Calls f(pixel, depth).
template <class F>
inline void LineDepths::forEachPixel(const Vec3f& a, const Vec3f& b, F f) const {
  const PixelWay way(a, b);
  const auto [first, last] = way.within({left_, top_, width_, height_});
  const float low = std::max(std::min(way.from, way.from + way.run), float(first));
  const float high = std::min(std::max(way.from, way.from + way.run), float(last));
  if (!(low <= high)) return;
  const int begin = way.flat ? left_ : top_, side = way.flat ? top_ : left_;
  const float otherSide = float(side + (way.flat ? height_ : width_));
  const size_t step = way.flat ? 1 : size_t(width_), stepAcross = way.flat ? size_t(width_) : 1;
  const float share = way.run != 0 ? 1 / way.run : 0, rise = b.z - a.z;
  for (int at = int(low + 0.5f), end = std::min(int(high + 0.5f), last); at <= end; ++at) {
    const float t = std::clamp((float(at) - way.from) * share, 0.0f, 1.0f), v = way.across + way.drift * t + 0.5f;
    if (!(v >= float(side) && v < otherSide)) continue;
    f(size_t(at - begin) * step + size_t(int(v) - side) * stepAcross, a.z + rise * t);
  }
}

void LineDepths::add(const Vec3f& a, const Vec3f& b) {
  forEachPixel(a, b, [this](size_t pixel, float depth) {
    std::atomic_ref<float> nearest(nearest_[pixel]);
    for (float was = nearest.load(std::memory_order_relaxed);
         depth > was && !nearest.compare_exchange_weak(was, depth, std::memory_order_relaxed);) {}
  });
}

void LineDepths::number(const Vec3f& a, const Vec3f& b, uint32_t line) {
  forEachPixel(a, b, [=, this](size_t pixel, float depth) {
    if (depth != nearest_[pixel]) return;
    std::atomic_ref<uint32_t> first(numbers_[pixel]);
    for (uint32_t was = first.load(std::memory_order_relaxed);
         line < was && !first.compare_exchange_weak(was, line, std::memory_order_relaxed);) {}
  });
}
