// A rectangle of pixels cut to what a picture has.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "base/vec.h"

struct ClippedArea : Rect {
  int32_t skippedColumns = 0, skippedRows = 0;  // cut off on the left and at the top
  explicit operator bool() const { return w > 0 && h > 0; }
};

inline ClippedArea clipArea(int64_t x, int64_t y, int64_t w, int64_t h, int32_t width, int32_t height) {
  const auto clip = [](int64_t start, int64_t length, int32_t size, int32_t& first, int32_t& count, int32_t& skipped) {
    const int64_t from = std::max<int64_t>(start, 0), to = std::min<int64_t>(start + length, size);
    if (to <= from) return;
    first = int32_t(from), count = int32_t(to - from), skipped = int32_t(from - start);
  };
  ClippedArea part;
  clip(x, w, width, part.x, part.w, part.skippedColumns);
  clip(y, h, height, part.y, part.h, part.skippedRows);
  return part;
}
inline ClippedArea clipArea(const Rect& area, int32_t width, int32_t height) {
  return clipArea(area.x, area.y, area.w, area.h, width, height);
}

// Calls f(index of the first pixel, number of pixels) for every row of an area inside a plane.
template <class F>
void forEachRow(const ClippedArea& area, int32_t planeWidth, F f) {
  if (!area) return;
  for (int32_t y = area.y; y < area.y + area.h; ++y) f(size_t(y) * size_t(planeWidth) + size_t(area.x), size_t(area.w));
}
