// Rectangles of pixels, and a part of a picture as a few of them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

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

class AreaList {
 public:
  // Rectangles that overlap become one, and so do the nearest ones when there are too many.
  void add(Rect area) {
    if (isEmpty(area)) return;
    for (size_t i = 0; i < areas_.size();) {
      if (!overlaps(areas_[i], area)) {
        ++i;
        continue;
      }
      area = around(area, take(i));
      i = 0;
    }
    areas_.push_back(area);
    if (areas_.size() > most) joinNearest();
  }
  // Forgets those that lie in an area as a whole.
  void remove(const Rect& area) {
    std::erase_if(areas_, [&](const Rect& each) { return contains(area, each); });
  }
  void clear() { areas_.clear(); }

  bool empty() const { return areas_.empty(); }
  const Rect& back() const { return areas_.back(); }
  auto begin() const { return areas_.begin(); }
  auto end() const { return areas_.end(); }

 private:
  static constexpr size_t most = 6;

  Rect take(size_t i) {
    std::swap(areas_[i], areas_.back());
    const Rect area = areas_.back();
    areas_.pop_back();
    return area;
  }
  static int64_t size(const Rect& r) { return int64_t(r.w) * r.h; }
  void joinNearest() {
    size_t a = 0, b = 1;
    int64_t least = INT64_MAX;
    for (size_t i = 0; i < areas_.size(); ++i)
      for (size_t k = i + 1; k < areas_.size(); ++k) {
        const int64_t more = size(around(areas_[i], areas_[k])) - size(areas_[i]) - size(areas_[k]);
        if (more < least) least = more, a = i, b = k;
      }
    const Rect last = take(b);
    add(around(take(a), last));
  }

  std::vector<Rect> areas_;
};
