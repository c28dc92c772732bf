#include "geometry/curves/covered_pixels.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace {

struct Span {
  float from = FLT_MAX, to = -FLT_MAX;
  void add(float x) { from = std::min(from, x), to = std::max(to, x); }
};

// What a line at a height has of a polygon.
Span chord(std::span<const Vec2f> polygon, float y) {
  Span span;
  Vec2f p = polygon.back();
  for (const Vec2f q : polygon) {
    if ((p.y <= y) != (q.y <= y)) span.add(p.x + (q.x - p.x) * ((y - p.y) / (q.y - p.y)));
    p = q;
  }
  return span;
}

// What lies between two heights.
Span between(std::span<const Vec2f> polygon, float top, float bottom) {
  Span span;
  for (const float y : {top, bottom}) {
    const Span at = chord(polygon, y);
    if (at.from <= at.to) span.add(at.from), span.add(at.to);
  }
  for (const Vec2f p : polygon)
    if (p.y >= top && p.y <= bottom) span.add(p.x);
  return span;
}

struct Extent {
  Span x, y;
  explicit Extent(std::span<const Vec2f> polygon) {
    for (const Vec2f p : polygon) x.add(p.x), y.add(p.y);
  }
  // What rounding may add to a place or take away.
  float slack() const { return 1.0f / 64 + 1e-6f * std::max({-x.from, x.to, -y.from, y.to}); }
};

size_t within(float x, size_t end) { return size_t(std::max(0.0f, std::min(x, float(end)))); }  // also no number

}  // namespace

CoveredPixels::CoveredPixels(size_t width, size_t height, std::pmr::memory_resource& memory)
    : columns_((width + side - 1) / side), rows_((height + side - 1) / side), cells_(columns_ * rows_, &memory) {}

void CoveredPixels::add(std::span<const Vec2f> polygon) {
  const Extent extent(polygon);
  const float slack = extent.slack();
  const size_t end = within(extent.y.to, side * rows_);
  size_t y = within(std::ceil(extent.y.from), side * rows_);
  Span above = chord(polygon, float(y));
  for (; y < end; ++y) {
    const Span below = chord(polygon, float(y + 1));
    const size_t from = within(std::ceil(std::max(above.from, below.from) + slack), side * columns_);
    const size_t to = within(std::min(above.to, below.to) - slack, side * columns_);
    above = below;
    mark(y, from, to);
  }
}

void CoveredPixels::mark(size_t row, size_t from, size_t end) {
  while (from < end) {
    const size_t first = from % side, count = std::min(side - first, end - from);
    const uint64_t bits = ((uint64_t(1) << count) - 1) << first;
    cells_[row / side * columns_ + from / side] |= bits << side * (row % side);
    from += count;
  }
}

void CoveredPixels::addSide(std::span<const Vec2f> p) {
  const Extent extent(p);
  const float slack = extent.slack();
  const size_t end = within(extent.y.to + slack + 1, side * rows_);
  for (size_t row = within(extent.y.from - slack, side * rows_); row < end; ++row) {
    const float top = float(row), middle = top + 0.5f;
    const Span span = between(p, top - slack, top + 1 + slack);
    const int turns = (p.back().y > middle) - (p.front().y > middle);
    passing_.push_back({row, span.from - slack, span.to + slack, turns});
  }
}

void CoveredPixels::fillSides() {
  std::ranges::sort(
      passing_, [](const Passing& a, const Passing& b) { return a.row != b.row ? a.row < b.row : a.from < b.from; });
  int turns = 0;
  float reach = 0;
  size_t row = 0;
  for (const Passing& passing : passing_) {
    if (passing.row != row) row = passing.row, turns = 0, reach = 0;
    if (turns != 0) mark(row, within(std::ceil(reach), side * columns_), within(passing.from, side * columns_));
    turns += passing.turns;
    reach = std::max(reach, passing.to);
  }
  passing_.clear();
}

bool CoveredPixels::hide(std::span<const Vec2f> polygon) const {
  const Extent extent(polygon);
  const float slack = extent.slack();
  if (!std::isfinite(slack)) return false;
  constexpr auto size = float(side);
  const auto reach = [&](float v, size_t end) { return within(v / size, end); };
  const size_t end = reach(extent.y.to + slack + size, rows_);
  for (size_t row = reach(extent.y.from - slack, rows_); row < end; ++row) {
    const float top = size * float(row) - slack;
    const Span span = between(polygon, top, top + size + 2 * slack);
    if (span.from > span.to) continue;
    const size_t last = reach(span.to + slack + size, columns_);
    for (size_t column = reach(span.from - slack, columns_); column < last; ++column) {
      const uint64_t covered = cells_[row * columns_ + column];
      if (covered == 0 || (~covered && reaches(polygon, slack, row, column, ~covered))) return false;
    }
  }
  return true;
}

// Whether it reaches any of these pixels of a cell.
bool CoveredPixels::reaches(std::span<const Vec2f> polygon, float slack, size_t row, size_t column, uint64_t pixels) {
  const auto left = float(side * column);
  for (size_t y = 0; y < side; ++y, pixels >>= side) {
    if (!(pixels & 0xff)) continue;
    const float top = float(side * row + y) - slack;
    const Span span = between(polygon, top, top + 1 + 2 * slack);
    if (span.from > span.to) continue;
    const size_t from = within(span.from - slack - left, side), to = within(span.to + slack - left + 1, side);
    if (from < to && pixels >> from & ((1u << (to - from)) - 1)) return true;
  }
  return false;
}
