#include "kelvor/kept_margin.h"

#include <algorithm>
#include <cstring>

namespace kelvor {

template <class F>
void KeptMargin::forEachRun(const RasterTarget& t, F f) const {
  const auto plane = [&](auto* from, size_t channels) {
    if (!from) return;
    const auto run = [&](int y, int left, int right) {
      if (left >= right) return;
      const size_t at = size_t(y) * size_t(t.width) + size_t(left);
      f(reinterpret_cast<std::byte*>(from + at * channels), size_t(right - left) * channels * sizeof *from);
    };
    for (int y = outer_.top; y < outer_.bottom; ++y) {
      const bool beside = y >= inner_.top && y < inner_.bottom;
      run(y, outer_.left, beside ? inner_.left : outer_.right);
      if (beside) run(y, inner_.right, outer_.right);
    }
  };
  plane(t.depth, 1), plane(t.stencil, 1), plane(t.word, 1), plane(t.colour, 3), plane(t.alpha, 1);
}

void KeptMargin::keep(const RasterTarget& target, const ClipRect& outer, const ClipRect& inner) {
  const auto across = [&](int x) { return std::clamp(x, outer.left, std::max(outer.left, outer.right)); };
  const auto down = [&](int y) { return std::clamp(y, outer.top, std::max(outer.top, outer.bottom)); };
  outer_ = outer, inner_ = {across(inner.left), down(inner.top), across(inner.right), down(inner.bottom)};
  kept_.clear();
  forEachRun(target, [this](const std::byte* from, size_t size) { kept_.insert(kept_.end(), from, from + size); });
}

void KeptMargin::putBack(const RasterTarget& target) {
  const std::byte* from = kept_.data();
  size_t rest = kept_.size();
  forEachRun(target, [&](std::byte* to, size_t size) {
    if (size > rest) return;
    std::memcpy(to, from, size);
    from += size, rest -= size;
  });
  kept_.clear();
}

}  // namespace kelvor
