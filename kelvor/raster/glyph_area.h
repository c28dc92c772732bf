// How much of each pixel lies within loops of straight lines.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

#include "base/packed.h"
#include "base/vec.h"

namespace kelvor {

// Some rows of a picture whose columns begin at 0; pixel x reaches from x to x + 1. Each line adds the area to its
// right, or takes it away where it runs up: between two sides of a loop the area is left. Which rows are asked for
// changes no value.
class GlyphArea {
 public:
  static constexpr int mostColumns = 2048;
  // Which it can take at once.
  static int mostRows(int columns) { return int(room / pitchFor(columns)); }

  void begin(int columns, int firstRow, int rows) {
    columns_ = columns, first_ = firstRow, rows_ = rows, pitch_ = pitchFor(columns);
    std::fill_n(sums_.begin(), pitch_ * size_t(rows), 0.0f);
  }
  void line(Vec2f a, Vec2f b) {
    const float way = a.y < b.y ? 1 : -1;
    if (a.y > b.y) std::swap(a, b);
    const auto low = float(first_), high = float(first_ + rows_);
    if (!(b.y > low && a.y < high && a.y < b.y)) return;
    const float slope = (b.x - a.x) / (b.y - a.y), start = std::max(a.y, low), end = std::min(b.y, high);
    const auto at = [&](float y) { return y == a.y ? a.x : y == b.y ? b.x : a.x + (y - a.y) * slope; };
    int row = int(start);
    float* sums = &sums_[pitch_ * size_t(row - first_)];
    for (float top = start, x = at(top); top < end; ++row, sums += pitch_) {
      const float bottom = std::min(end, float(row + 1)), next = at(bottom);
      add(sums, std::min(x, next), std::max(x, next), (bottom - top) * way);
      top = bottom, x = next;
    }
  }
  // A byte a pixel. Rows lie `pitch` bytes apart, a multiple of four; what is beyond the columns becomes 0.
  void write(uint8_t* to, size_t pitch) const {
    const Packed sign = _mm_set1_ps(-0.0f);
    for (int y = 0; y < rows_; ++y, to += pitch) {
      const float* const row = &sums_[pitch_ * size_t(y)];
      Packed before{};
      size_t x = 0;
      for (; x < size_t(columns_); x += 4) {
        Packed sum = _mm_loadu_ps(row + x);
        sum += Packed(_mm_slli_si128(__m128i(sum), 4));
        sum += Packed(_mm_slli_si128(__m128i(sum), 8));
        sum += before;
        before = _mm_shuffle_ps(sum, sum, 0xFF);
        const Packed part = _mm_min_ps(_mm_andnot_ps(sign, sum), _mm_set1_ps(1));
        const __m128i whole = _mm_cvttps_epi32(part * 255 + 0.5f), shorts = _mm_packs_epi32(whole, whole);
        const int bytes = _mm_cvtsi128_si32(_mm_packus_epi16(shorts, shorts));
        std::memcpy(to + x, &bytes, 4);
      }
      std::memset(to + columns_, 0, pitch - size_t(columns_));
    }
  }

 private:
  // A part of a line within one row, from left to right, over so much of the row's height.
  void add(float* row, float left, float right, float height) const {
    const auto end = float(columns_);
    if (left >= end) return;
    if (right <= 0) return void(row[0] += height);
    const float perColumn = height / (right - left);
    if (left < 0) {
      row[0] -= left * perColumn, height += left * perColumn;
      left = 0;
    }
    if (right > end) height -= (right - end) * perColumn, right = end;
    for (int x = int(left);; ++x) {
      const bool last = right <= float(x + 1);
      const float to = last ? right : float(x + 1), part = last ? height : (to - left) * perColumn;
      const float beyond = part * ((left + to) / 2 - float(x));  // what the next columns get whole is not yet in this one
      row[x] += part - beyond, row[x + 1] += beyond;
      if (last) return;
      height -= part, left = to;
    }
  }

  static constexpr size_t room = 8192;
  static size_t pitchFor(int columns) { return size_t(columns + 1 + 3) & ~size_t(3); }

  std::array<float, room> sums_;  // each pixel has what its area is more than that of the one before
  size_t pitch_ = 0;
  int columns_ = 0, first_ = 0, rows_ = 0;
};

}  // namespace kelvor
