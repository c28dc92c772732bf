// A rectangle of pixels cut to what a picture has.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "base/vec.h"

struct RDSoftwareSurface;
struct RDWindowContext;

struct ClippedArea : Rect {
  int32_t skippedColumns = 0, skippedRows = 0;  // cut off on the left and at the top
  explicit operator bool() const { return w > 0 && h > 0; }
};

inline ClippedArea clipArea(const Rect& area, int32_t width, int32_t height) {
  const auto clip = [](int32_t start, int32_t length, int32_t end, int32_t& at, int32_t& skipped) {
    at = std::max(start, 0);
    const int64_t last = std::min<int64_t>(int64_t(start) + length, end);
    skipped = int32_t(std::min<int64_t>(int64_t(at) - start, INT32_MAX));
    return int32_t(std::max<int64_t>(last - at, 0));
  };
  ClippedArea part;
  part.w = clip(area.x, area.w, width, part.x, part.skippedColumns);
  part.h = clip(area.y, area.h, height, part.y, part.skippedRows);
  return part;
}

// Calls f(index of the first pixel, number of pixels) for every row of an area inside a plane.
template <class F> void forEachRow(const ClippedArea& area, int32_t planeWidth, F f) {
  if (!area) return;
  for (int32_t y = area.y; y < area.y + area.h; ++y) f(size_t(y) * size_t(planeWidth) + size_t(area.x), size_t(area.w));
}

// What the open frame of a window repaints.
ClippedArea paintedArea(const RDWindowContext& window, const RDSoftwareSurface& surface);
