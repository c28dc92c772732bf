// How much of each pixel lies within loops of straight lines.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

#include "base/packed.h"
#include "base/vec.h"

namespace kelvor {

// Some rows of a picture whose columns begin at 0; pixel x reaches from x to x + 1. Each line adds the area to its
// right, or takes it away where it runs up: between two sides of a loop the area is left.
class GlyphArea {
 public:
  static constexpr int mostColumns = 2048;
  // Which it can take at once.
  static int mostRows(int columns) { return int(room / pitchFor(columns)) - 2; }

  void begin(int columns, int firstRow, int rows) {
    columns_ = columns, first_ = firstRow, rows_ = rows, pitch_ = pitchFor(columns);
    std::fill_n(sums_.begin(), pitch_ * size_t(rows + 2), 0.0f);
  }
  // A line anywhere. Which rows are asked for changes no value.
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
  // One that lies within the picture, whose first row is 0. Small glyphs have many short lines in every direction: here
  // nothing branches but the loops.
  void lineInside(Vec2f a, Vec2f b) {
    const Vec2f way = b - a;
    if (std::abs(way.y) < std::abs(way.x))
      shallow(a, b, way);
    else if (way.y != 0)
      steep(a, b, way);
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
  static float least(float a, float b) { return _mm_cvtss_f32(_mm_min_ss(_mm_set_ss(a), _mm_set_ss(b))); }
  static float most(float a, float b) { return _mm_cvtss_f32(_mm_max_ss(_mm_set_ss(a), _mm_set_ss(b))); }

  // Row by row: in each it reaches at most into the next column.
  void steep(Vec2f a, Vec2f b, Vec2f way) {
    const Vec2f ends[] = {a, b}, from = ends[way.y < 0], to = ends[way.y > 0];
    const float sign = std::copysign(1.0f, way.y), slope = way.x / way.y;
    const float perWidth = 0.5f * way.y / most(std::abs(way.x), 1e-20f);
    int row = int(from.y);
    float* sums = &sums_[pitch_ * size_t(row)];
    for (float top = from.y, x = from.x; top < to.y; sums += pitch_) {
      const float bottom = least(to.y, float(++row)), next = from.x + (bottom - from.y) * slope;
      const float left = least(x, next), right = most(x, next), height = (bottom - top) * sign;
      const int column = int(left);
      const auto border = float(column + 1);
      const float over = most(right - border, 0), beyond = over * over * perWidth;  // the area in the next column
      const float here = height * (border - (left + right) / 2) + beyond;
      float* const cell = sums + column;
      cell[0] += here, cell[1] += height - beyond - here, cell[2] += beyond;
      top = bottom, x = next;
    }
  }
  // Column by column: in each it reaches at most into the next row.
  void shallow(Vec2f a, Vec2f b, Vec2f way) {
    const Vec2f ends[] = {a, b}, from = ends[way.x < 0], to = ends[way.x > 0];
    const float sign = std::copysign(1.0f, way.y), slope = way.y / way.x, down = std::copysign(1.0f, slope);
    const float perHeight = 0.5f * std::abs(way.x) / most(std::abs(way.y), 1e-20f);
    int column = int(from.x);
    for (float left = from.x, y = from.y; left < to.x;) {
      const float right = least(to.x, float(++column)), next = from.y + (right - from.x) * slope;
      const float top = least(y, next), bottom = most(y, next);
      const int row = int(top);
      const float over = most(bottom - float(row + 1), 0), height = bottom - top - over;  // in the next row and in this
      const float middle = float(column) - (left + right) / 2;
      const float lower = over * (middle - down * ((right - left) / 2 - over * perHeight));
      const float upper = (bottom - top) * middle - lower;
      float* const cell = &sums_[pitch_ * size_t(row) + size_t(column - 1)];
      cell[0] += sign * upper, cell[1] += sign * (height - upper);
      cell[pitch_] += sign * lower, cell[pitch_ + 1] += sign * (over - lower);
      left = right, y = next;
    }
  }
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
  static size_t pitchFor(int columns) { return size_t(columns + 3 + 3) & ~size_t(3); }

  std::array<float, room> sums_;  // each pixel has what its area is more than that of the one before
  size_t pitch_ = 0;
  int columns_ = 0, first_ = 0, rows_ = 0;
};

}  // namespace kelvor
