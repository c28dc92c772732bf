#include "draw/line_depths.h"

#include <algorithm>

void LineDepths::reset(int left, int top, int width, int height) {
  left_ = left, top_ = top, width_ = width, height_ = height;
  const size_t pixels = size_t(width) * size_t(height);
  if (pixels > room_) nearest_.reset(new float[pixels]), room_ = pixels;
  std::fill_n(nearest_.get(), pixels, -INFINITY);
}

void LineDepths::add(const Vec3f& a, const Vec3f& b) {
  const Vec3f way = b - a;
  const bool flat = std::abs(way.x) >= std::abs(way.y);
  const float from = flat ? a.x : a.y, run = flat ? way.x : way.y;
  const float across = flat ? a.y : a.x, drift = flat ? way.y : way.x;
  const int first = flat ? left_ : top_, end = first + (flat ? width_ : height_);
  const int firstAcross = flat ? top_ : left_, endAcross = firstAcross + (flat ? height_ : width_);
  const size_t step = flat ? 1 : size_t(width_), stepAcross = flat ? size_t(width_) : 1;
  const float low = std::max(std::min(from, from + run), float(first));
  const float high = std::min(std::max(from, from + run), float(end - 1));
  if (!(low <= high)) return;
  const float share = run != 0 ? 1 / run : 0;
  for (int at = int(low + 0.5f), last = int(high + 0.5f); at <= last; ++at) {
    const float t = std::clamp((float(at) - from) * share, 0.0f, 1.0f), v = across + drift * t + 0.5f;
    if (!(v >= float(firstAcross) && v < float(endAcross))) continue;
    const size_t pixel = size_t(at - first) * step + size_t(int(v) - firstAcross) * stepAcross;
    const float depth = a.z + way.z * t;
    std::atomic_ref<float> nearest(nearest_[pixel]);
    for (float was = nearest.load(std::memory_order_relaxed);
         depth > was && !nearest.compare_exchange_weak(was, depth, std::memory_order_relaxed);) {}
  }
}
