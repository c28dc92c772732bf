#include "draw/line_depths.h"

namespace {

constexpr int crossing = 4;           // pixels: lines that meet at an angle share fewer
constexpr float rounding = 0x1p-20f;  // of depths, as a part of them

}  // namespace

void LineDepths::reset(int left, int top, int width, int height) {
  left_ = left, top_ = top, width_ = width, height_ = height;
  const size_t pixels = size_t(width) * size_t(height);
  if (pixels > room_) nearest_.reset(new float[pixels]), room_ = pixels;
  std::fill_n(nearest_.get(), pixels, -INFINITY);
}

template <class F>
void LineDepths::visit(const Vec3f& a, const Vec3f& b, F f) const {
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
    if (f(size_t(at - first) * step + size_t(int(v) - firstAcross) * stepAcross, a.z + way.z * t)) return;
  }
}

void LineDepths::add(const Vec3f& a, const Vec3f& b) {
  visit(a, b, [&](size_t pixel, float depth) {
    std::atomic_ref<float> nearest(nearest_[pixel]);
    for (float was = nearest.load(std::memory_order_relaxed);
         depth > was && !nearest.compare_exchange_weak(was, depth, std::memory_order_relaxed);) {}
    return false;
  });
}

bool LineDepths::cover(const Vec3f& a, const Vec3f& b) const {
  const float pixels = std::max({std::abs(b.x - a.x), std::abs(b.y - a.y), 1.0f});
  const float slack = 2 * std::abs(b.z - a.z) / pixels;  // lines in one plane keep their order
  int covered = 0, open = 0;
  bool whole = true;
  visit(a, b, [&](size_t pixel, float depth) {
    const bool is = nearest_[pixel] > depth + slack + std::abs(depth) * rounding;
    covered = is ? covered + 1 : 0, ++open;
    whole &= is;
    return covered >= crossing;
  });
  return covered >= crossing || (whole && open);
}
