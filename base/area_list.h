// Rectangles of pixels, and a part of a picture as a few of them.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "base/vec.h"

constexpr bool isEmpty(const Rect& r) { return r.w <= 0 || r.h <= 0; }
constexpr bool contains(const Rect& outer, const Rect& inner) { return intersection(outer, inner) == inner; }
constexpr bool overlaps(const Rect& a, const Rect& b) { return !isEmpty(intersection(a, b)); }
// The smallest rectangle around both.
constexpr Rect around(const Rect& a, const Rect& b) {
  if (isEmpty(a) || isEmpty(b)) return isEmpty(a) ? b : a;
  const int32_t x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.x + a.w, b.x + b.w) - x, std::max(a.y + a.h, b.y + b.h) - y};
}

// It needs no memory, so that a paint can still note what it has left out.
class AreaList {
 public:
  // Rectangles that overlap become one, and so do the nearest ones when there are too many.
  void add(Rect area) {
    if (isEmpty(area)) return;
    for (size_t i = 0; i < count_;) {
      if (!overlaps(areas_[i], area)) {
        ++i;
        continue;
      }
      area = around(area, take(i));
      i = 0;
    }
    areas_[count_++] = area;
    if (count_ > most) joinNearest();
  }
  // Forgets those that lie in an area as a whole.
  void remove(const Rect& area) {
    const auto gone = [&](const Rect& each) { return contains(area, each); };
    count_ = size_t(std::remove_if(areas_.begin(), areas_.begin() + count_, gone) - areas_.begin());
  }
  void clear() { count_ = 0; }

  bool empty() const { return count_ == 0; }
  const Rect& back() const { return areas_[count_ - 1]; }
  const Rect* begin() const { return areas_.data(); }
  const Rect* end() const { return begin() + count_; }

 private:
  static constexpr size_t most = 6;

  Rect take(size_t i) {
    std::swap(areas_[i], areas_[--count_]);
    return areas_[count_];
  }
  static int64_t size(const Rect& r) { return int64_t(r.w) * r.h; }
  void joinNearest() {
    size_t a = 0, b = 1;
    int64_t least = INT64_MAX;
    for (size_t i = 0; i < count_; ++i)
      for (size_t k = i + 1; k < count_; ++k) {
        const int64_t more = size(around(areas_[i], areas_[k])) - size(areas_[i]) - size(areas_[k]);
        if (more < least) least = more, a = i, b = k;
      }
    const Rect last = take(b);
    add(around(take(a), last));
  }

  std::array<Rect, most + 1> areas_;
  size_t count_ = 0;
};
