#include "draw/line_depths.h"

#include "draw/pixel_way.h"

void LineDepths::reset(int left, int top, int width, int height) {
  left_ = left, top_ = top, width_ = width, height_ = height;
  nearest_.assign(size_t(width) * size_t(height), -INFINITY), numbers_.clear();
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
