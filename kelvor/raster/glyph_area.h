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
  static constexpr int mostColumns = 512;
  // Which it can take at once: at least one.
  static int mostRows(int columns) { return int(room / pitchFor(columns)) - 5; }

  void begin(int columns, int firstRow, int rows) {
    columns_ = columns, first_ = firstRow, rows_ = rows, pitch_ = pitchFor(columns);
    seenFrom_ = 0, seenEnd_ = rows;
    std::fill_n(sums_.begin(), pitch_ * size_t(rows + 5), 0.0f);
  }
  // Of what lies inside only these rows are of use. That changes none of their values.
  void see(int from, int end) { seenFrom_ = std::max(from, 0), seenEnd_ = std::min(end, rows_); }
  // A line anywhere. Which rows are asked for changes no value.
  void line(Vec2f a, Vec2f b) {
    constexpr float farthest = 1 << 24;
    keepWithin({-farthest, -farthest}, {farthest, farthest}, a, b);
    const float way = a.y < b.y ? 1 : -1;
    if (a.y > b.y) std::swap(a, b);
    const auto low = float(first_), high = float(first_ + rows_);
    if (!(b.y > low && a.y < high && b.y - a.y > 1e-20f)) return;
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
    keepWithin({}, {float(columns_), float(rows_)}, a, b);  // it may stray by rounding
    constexpr float rounding = 1 / 64.0f;
    if (std::max(a.y, b.y) < float(seenFrom_) - rounding || std::min(a.y, b.y) > float(seenEnd_) + rounding) return;
    const Vec2f way = b - a;
    if (std::abs(way.y) < std::abs(way.x))
      shallow(a, b, way);
    else if (way.y != 0)
      steep(a, b, way);
  }
  // A byte a pixel. Rows lie `pitch` bytes apart, the next multiple of four; what is beyond the columns becomes 0, as
  // do rows of no use.
  void write(uint8_t* to, size_t pitch) const {
    const Packed sign = _mm_set1_ps(-0.0f);
    const uint32_t inLast = ~0u >> 8 * (pitch - size_t(columns_));
    for (int y = 0; y < rows_; ++y, to += pitch) {
      if (y < seenFrom_ || y >= seenEnd_) {
        std::fill_n(to, pitch, uint8_t(0));
        continue;
      }
      const float* const row = &sums_[pitch_ * size_t(y)];
      Packed before{};
      for (size_t x = 0; x < pitch; x += 4) {
        Packed sum = _mm_loadu_ps(row + x);
        sum += Packed(_mm_slli_si128(__m128i(sum), 4));
        sum += Packed(_mm_slli_si128(__m128i(sum), 8));
        sum += before;
        before = _mm_shuffle_ps(sum, sum, 0xFF);
        const Packed part = _mm_min_ps(_mm_andnot_ps(sign, sum), _mm_set1_ps(1));
        const __m128i whole = _mm_cvttps_epi32(part * 255 + 0.5f), shorts = _mm_packs_epi32(whole, whole);
        const auto bytes = uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(shorts, shorts)));
        const uint32_t kept = x + 4 < pitch ? bytes : bytes & inLast;
        std::memcpy(to + x, &kept, 4);
      }
    }
  }

 private:
  static float least(float a, float b) { return _mm_cvtss_f32(_mm_min_ss(_mm_set_ss(a), _mm_set_ss(b))); }
  static float most(float a, float b) { return _mm_cvtss_f32(_mm_max_ss(_mm_set_ss(a), _mm_set_ss(b))); }

  static Packed all(float v) { return _mm_set1_ps(v); }
  static Packed least(Packed a, Packed b) { return _mm_min_ps(a, b); }
  static Packed most(Packed a, Packed b) { return _mm_max_ps(a, b); }

  // What is no number becomes one.
  static void keepWithin(Vec2f low, Vec2f high, Vec2f& a, Vec2f& b) {
    const Packed from{low.x, low.y, low.x, low.y}, to{high.x, high.y, high.x, high.y};
    const Packed kept = least(most(Packed{a.x, a.y, b.x, b.y}, from), to);
    a = {kept[0], kept[1]}, b = {kept[2], kept[3]};
  }

  // Four rows at a time: in each it reaches at most into the next column.
  void steep(Vec2f a, Vec2f b, Vec2f way) {
    const Vec2f ends[] = {a, b}, from = ends[way.y < 0], to = ends[way.y > 0];
    const Packed sign = all(std::copysign(1.0f, way.y)), slope = all(way.x / way.y);
    const Packed perWidth = all(0.5f * way.y / most(std::abs(way.x), 1e-20f));
    const Packed first = all(from.y), last = all(to.y), x = all(from.x), half = all(0.5f), one = all(1);
    float* sums = &sums_[pitch_ * size_t(int(from.y))];
    Packed rows = all(float(int(from.y))) + Packed{0, 1, 2, 3};
    for (;;) {
      const Packed top = least(most(rows, first), last), bottom = least(rows + one, last),
                   height = (bottom - top) * sign;
      const Packed start = x + (top - first) * slope, end = x + (bottom - first) * slope;
      const Packed left = least(start, end), right = most(start, end);
      const __m128i columns = _mm_cvttps_epi32(left);
      const Packed border = _mm_cvtepi32_ps(columns) + one, over = most(right - border, Packed{});
      const Packed beyond = over * over * perWidth, here = height * (border - (left + right) * half) + beyond;
      const Packed next = height - beyond - here;
      alignas(16) int column[4];
      _mm_store_si128(reinterpret_cast<__m128i*>(column), columns);
      for (size_t i = 0; i < 4; ++i, sums += pitch_) {
        float* const cell = sums + column[i];
        cell[0] += here[i], cell[1] += next[i], cell[2] += beyond[i];
      }
      rows += all(4);
      if (rows[0] >= to.y) return;
    }
  }
  // Four columns at a time: in each it reaches at most into the next row.
  void shallow(Vec2f a, Vec2f b, Vec2f way) {
    const Vec2f ends[] = {a, b}, from = ends[way.x < 0], to = ends[way.x > 0];
    const float sloped = way.y / way.x;
    const Packed sign = all(std::copysign(1.0f, way.y)), slope = all(sloped), down = all(std::copysign(1.0f, sloped));
    const Packed perHeight = all(0.5f * std::abs(way.x) / most(std::abs(way.y), 1e-20f));
    const Packed first = all(from.x), last = all(to.x), y = all(from.y), half = all(0.5f), one = all(1);
    float* sums = sums_.data() + int(from.x);
    Packed columns = all(float(int(from.x))) + Packed{0, 1, 2, 3};
    for (;;) {
      const Packed left = least(most(columns, first), last), right = least(columns + one, last);
      const Packed start = y + (left - first) * slope, end = y + (right - first) * slope;
      const Packed top = least(start, end), bottom = most(start, end);
      const __m128i rows = _mm_cvttps_epi32(top);
      const Packed over = most(bottom - _mm_cvtepi32_ps(rows) - one, Packed{}), height = bottom - top - over;
      const Packed middle = columns + one - (left + right) * half;
      const Packed lower = over * (middle - down * ((right - left) * half - over * perHeight));
      const Packed upper = (bottom - top) * middle - lower;
      const Packed values[] = {sign * upper, sign * (height - upper), sign * lower, sign * (over - lower)};
      alignas(16) int row[4];
      _mm_store_si128(reinterpret_cast<__m128i*>(row), rows);
      for (size_t i = 0; i < 4; ++i, ++sums) {
        float* const cell = sums + pitch_ * size_t(row[i]);
        cell[0] += values[0][i], cell[1] += values[1][i];
        cell[pitch_] += values[2][i], cell[pitch_ + 1] += values[3][i];
      }
      columns += all(4);
      if (columns[0] >= to.x) return;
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
      const float beyond =
          part * ((left + to) / 2 - float(x));  // what the next columns get whole is not yet in this one
      row[x] += part - beyond, row[x + 1] += beyond;
      if (last) return;
      height -= part, left = to;
    }
  }

  static constexpr size_t room = 8192;
  static size_t pitchFor(int columns) { return size_t(columns + 6 + 3) & ~size_t(3); }

  std::array<float, room> sums_;  // each pixel has what its area is more than that of the one before
  size_t pitch_ = 0;
  int columns_ = 0, first_ = 0, rows_ = 0;
  int seenFrom_ = 0, seenEnd_ = 0;
};

}  // namespace kelvor
