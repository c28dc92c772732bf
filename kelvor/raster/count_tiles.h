// How the triangles of shadow volumes are counted, eight rows of pixels at once. A file that defines KELVOR_LANES gets
// it for that width; the counts are the same with each.
#pragma once

#if KELVOR_LANES == 1
#pragma GCC diagnostic ignored "-Wpsabi"  // vectors are passed within one file only
#endif

#include <algorithm>
#include <bit>
#include <cmath>
#include <tuple>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/count.h"
#include "kelvor/raster/lanes.h"

namespace kelvor::kelvor_lanes {
namespace {

KELVOR_VECTORS

// A number for each of eight rows, or of eight bands of rows.
using Eight = float __attribute__((vector_size(32)));
using EightInts = int32_t __attribute__((vector_size(32)));
using EightDoubles = double __attribute__((vector_size(64)));
constexpr EightInts steps{0, 1, 2, 3, 4, 5, 6, 7};

#if KELVOR_LANES == 1
inline Eight most(const Eight& a, const Eight& b) { return a > b ? a : b; }  // b for what is no number
inline Eight least(const Eight& a, const Eight& b) { return a < b ? a : b; }
inline unsigned marked(const EightInts& mask) {
  unsigned all = 0;
  for (int i = 0; i < 8; ++i) all |= unsigned(mask[i] & 1) << i;
  return all;
}
inline Eight entries(const float* table, const EightInts& i) {
  Eight v;
  for (int k = 0; k < 8; ++k) v[k] = table[i[k]];
  return v;
}
inline uint64_t lowBytes(const EightInts& v) {
  uint64_t all = 0;
  for (int i = 0; i < 8; ++i) all |= uint64_t(uint8_t(v[i])) << 8 * i;
  return all;
}
inline EightInts powers(const EightInts& exponent) { return 1 << exponent; }
#else
inline Eight most(const Eight& a, const Eight& b) { return _mm256_max_ps(a, b); }  // b for what is no number
inline Eight least(const Eight& a, const Eight& b) { return _mm256_min_ps(a, b); }
inline unsigned marked(const EightInts& mask) { return unsigned(_mm256_movemask_ps(Eight(mask))); }
inline Eight entries(const float* table, const EightInts& i) { return _mm256_i32gather_ps(table, __m256i(i), 4); }
inline uint64_t lowBytes(const EightInts& v) {
  const __m256i order = _mm256_set1_epi32(0x0C080400);  // of the bytes in each half
  const __m256i halves = _mm256_shuffle_epi8(__m256i(v), order);
  return uint32_t(_mm_cvtsi128_si32(_mm256_castsi256_si128(halves))) |
         uint64_t(uint32_t(_mm_cvtsi128_si32(_mm256_extracti128_si256(halves, 1)))) << 32;
}
inline EightInts powers(const EightInts& exponent) {
  return EightInts(_mm256_sllv_epi32(_mm256_set1_epi32(1), __m256i(exponent)));
}
#endif
inline Eight floats8(const EightInts& v) { return __builtin_convertvector(v, Eight); }
inline EightInts ints8(const Eight& v) { return __builtin_convertvector(v, EightInts); }
inline EightInts leastInts(const EightInts& a, const EightInts& b) { return a < b ? a : b; }
inline EightInts mostInts(const EightInts& a, const EightInts& b) { return a > b ? a : b; }

// Notes that these counts run over.
[[gnu::noinline, gnu::cold]] inline void carry(const CountPlane& plane, ptrdiff_t tile, uint64_t marks, uint64_t down) {
  *plane.runOver = true;
  for (; marks; marks &= marks - 1) {
    const auto i = size_t(std::countr_zero(marks));
    plane.over[tile][i] = uint8_t(plane.over[tile][i] + (down >> i & 1 ? -1 : 1));
  }
}

#if KELVOR_LANES == 8
inline __m256i spread(uint32_t marks) {  // a bit for each byte
  const __m256i bit = _mm256_set1_epi64x(int64_t(0x8040201008040201));
  const __m256i byte = _mm256_setr_epi64x(0, 0x0101010101010101, 0x0202020202020202, 0x0303030303030303);
  return _mm256_cmpeq_epi8(_mm256_and_si256(_mm256_shuffle_epi8(_mm256_set1_epi32(int(marks)), byte), bit), bit);
}
#endif

// Adds 1 to pixels of tiles, and takes 1 off where `down` is set.
class Steps {
 public:
  explicit Steps(uint64_t down) : down_(down) {
#if KELVOR_LANES == 16
    step_ = _mm512_mask_blend_epi8(down, _mm512_set1_epi8(1), _mm512_set1_epi8(-1));
    end_ = _mm512_mask_blend_epi8(down, _mm512_set1_epi8(127), _mm512_set1_epi8(-128));
#elif KELVOR_LANES == 8
    for (int half = 0; half < 2; ++half) {
      const __m256i turned = spread(uint32_t(down >> 32 * half));
      step_[half] = _mm256_or_si256(turned, _mm256_set1_epi8(1));
      end_[half] = _mm256_xor_si256(turned, _mm256_set1_epi8(127));
    }
#endif
  }
  void add(const CountPlane& plane, size_t tile, uint64_t marks) const {
    uint8_t* const counts = plane.counts[ptrdiff_t(tile)].data();
    uint64_t last = 0;  // that run over
#if KELVOR_LANES == 16
    const __m512i old = load<__m512i>(counts);
    store(counts, _mm512_mask_add_epi8(old, marks, old, step_));
    last = _mm512_mask_cmpeq_epi8_mask(marks, old, end_);
#elif KELVOR_LANES == 8
    for (int half = 0; half < 2; ++half) {
      uint8_t* const at = counts + 32 * half;
      const __m256i old = load<__m256i>(at), change = spread(uint32_t(marks >> 32 * half));
      store(at, _mm256_add_epi8(old, _mm256_and_si256(change, step_[half])));
      last |= uint64_t(uint32_t(_mm256_movemask_epi8(_mm256_cmpeq_epi8(old, end_[half])))) << 32 * half;
    }
    last &= marks;
#else
    for (int i = 0; i < CountTile::pixels; ++i)
      if (const bool less = down_ >> i & 1; marks >> i & 1) {
        last |= uint64_t(counts[i] == (less ? 128 : 127)) << i;
        counts[i] = uint8_t(counts[i] + (less ? -1 : 1));
      }
#endif
    if (last) [[unlikely]]
      carry(plane, ptrdiff_t(tile), last, down_);
  }

 private:
  uint64_t down_;
#if KELVOR_LANES == 16
  __m512i step_, end_;
#elif KELVOR_LANES == 8
  __m256i step_[2], end_[2];
#endif
};

// The side of a triangle between two rows, from its upper corner to the lower one: both triangles that share it get the
// same columns, and so does a face that is drawn, or the shadow would begin a pixel beside it.
struct Side {
  Vec3f upper, lower;
  float factor;
  bool isNear;  // to the window, so that floats tell every column
  double slope;

  Side(const Vec3f& a, const Vec3f& b) : upper(a), lower(b), factor(1 / (b.y - a.y)) {
    const auto near = [](const Vec3f& c) { return std::abs(c.x) <= 16384 && std::abs(c.y) <= 16384; };
    isNear = near(a) && near(b);
    slope = (double(b.x) - a.x) / (double(b.y) - a.y);
  }
  // The first column beside it in eight rows.
  [[gnu::always_inline]] EightInts columns(int row, const ClipRect& clip) const {
    const EightInts rows = row + steps;
    Eight x;
    if (!isNear) {
      const auto [low, high] = std::minmax<double>({upper.x, lower.x});
      const EightDoubles at = upper.x + (__builtin_convertvector(rows, EightDoubles) - double(upper.y)) * slope;
      x = __builtin_convertvector(at < low ? EightDoubles{} + low : at > high ? EightDoubles{} + high : at, Eight);
    } else if (upper.x == lower.x) {
      x = Eight{} + upper.x;
    } else {
      const Eight t = (floats8(rows) - upper.y) * factor;
      x = upper.x * (1 - t) + lower.x * t;
    }
    const Eight left = Eight{} + float(clip.left), right = Eight{} + float(clip.right);
    const Eight inside = least(most(x, left), right);
    const EightInts whole = ints8(inside);
    const EightInts column = whole - (floats8(whole) + noise < inside);  // true is -1
    return x >= right ? EightInts{} + clip.right : x > left ? column : EightInts{} + clip.left;
  }
};

class Triangle {
 public:
  Triangle(const CountPlane& plane, const Vec3f& a, const Vec3f& b, const Vec3f& c) : p_(plane), a_(a) {
    std::tie(low_, high_) = std::minmax<double>({a.z, b.z, c.z});
    const double bx = b.x - double(a.x), by = b.y - double(a.y), bz = b.z - double(a.z);
    const double cx = c.x - double(a.x), cy = c.y - double(a.y), cz = c.z - double(a.z);
    const double area = bx * cy - by * cx;
    if (area != 0) right_ = (bz * cy - by * cz) / area, down_ = (bx * cz - bz * cx) / area;
  }

  // From its top row to the bottom one; `whole` is the side that reaches from one to the other, on whose other side
  // `first` ends and `second` begins at the middle row.
  void count(int top, int middle, int bottom, const Side& whole, const Side& first, const Side& second, bool turned) {
    down64_ = turned ? ~uint64_t(0) : 0;
    constexpr int side = CountTile::side;
    const auto strip = [&](int n, float nearest, float farthest) {
      count(std::max(n * side, top), std::min((n + 1) * side, bottom), middle, whole, first, second, nearest, farthest);
    };
    // Floats tell the place of a side that ends far off only so well.
    float far = 0;
    for (const Vec3f* corner : {&whole.upper, &whole.lower, &first.lower})
      far = std::max({far, std::abs(corner->x), std::abs(corner->y)});
    const int firstStrip = top / side, end = (bottom - 1) / side + 1;
    if (!(far < 0x1p20f)) {
      for (int n = firstStrip; n < end; ++n) strip(n, float(high_), float(low_));
      return;
    }
    const float beside = 0.25f + far * 0x1p-19f;
    const float stray = float(std::abs(right_)) * beside + float(high_) * 0x1p-19f;
    const Eight left = Eight{} + float(p_.clip.left), right = Eight{} + float(p_.clip.right);
    for (int n = firstStrip; n < end; n += 8) {
      const EightInts strips = n + steps;
      const EightInts from = mostInts(strips * side, EightInts{} + top);
      const EightInts to = leastInts(strips * side + (side - 1), EightInts{} + (bottom - 1));
      Reach reach;
      reach.add(whole, from, to, EightInts{} - 1);
      if (n * side < middle) reach.add(first, from, leastInts(to, EightInts{} + middle), from < middle);
      if ((n + 8) * side > middle) reach.add(second, mostInts(from, EightInts{} + middle), to, to >= middle);
      const EightInts begin = ints8(least(most(reach.left - beside, left), right));
      const EightInts past = ints8(most(least(reach.right + (1 + beside), right), left));
      const Eight nearest = reach.nearest + stray, farthest = reach.farthest - stray;
      const EightInts exists = (strips < end) & (begin < past);
      const EightInts tile = begin / side, last = (past - 1) / side, row = strips * p_.columns;
      const EightInts none = EightInts{} + (p_.clip.top / side * p_.columns + p_.clip.left / side);
      const Eight behind =
          least(entries(p_.farthest, exists ? row + tile : none), entries(p_.farthest, exists ? row + last : none));
      unsigned left8 = marked(exists & ~((nearest <= behind) & (last - tile <= 1)));
      for (; left8; left8 &= left8 - 1) {
        const int k = std::countr_zero(left8);
        strip(n + k, nearest[k], farthest[k]);
      }
    }
  }

 private:
  // How far bands of rows reach.
  struct Reach {
    Eight left = Eight{} + 0x1p30f, right = -left, nearest = Eight{} - 1, farthest = Eight{} + 9;
    // A side between two rows, of the bands that have it.
    void add(const Side& s, const EightInts& from, const EightInts& to, const EightInts& where) {
      for (const EightInts* row : {&from, &to}) {
        const Eight t = least(most((floats8(*row) - s.upper.y) * s.factor, Eight{}), Eight{} + 1);
        const Eight x = s.upper.x + (s.lower.x - s.upper.x) * t, z = s.upper.z + (s.lower.z - s.upper.z) * t;
        left = least(where ? x : left, left), right = most(where ? x : right, right);
        nearest = most(where ? z : nearest, nearest), farthest = least(where ? z : farthest, farthest);
      }
    }
  };

  // Depths in eight rows.
  [[gnu::always_inline]] Eight depths(const EightInts& column, const EightDoubles& lower) const {
    // A volume begins on the edge of what casts it, which must not lie in its own shadow by a rounding.
    constexpr double behind = 1 - 0x1p-21;
    const EightDoubles z =
        double(a_.z) + (__builtin_convertvector(column, EightDoubles) - double(a_.x)) * right_ + lower;
    const EightDoubles within = z < low_ ? EightDoubles{} + low_ : high_ < z ? EightDoubles{} + high_ : z;
    return __builtin_convertvector(within * behind, Eight);
  }

  // Some rows of one row of tiles.
  void count(int top, int bottom, int middle, const Side& whole, const Side& first, const Side& second, float nearest,
             float farthest) const {
    constexpr int side = CountTile::side;
    const int row = top / side * side;
    const EightInts rows = row + steps, one = whole.columns(row, p_.clip);
    EightInts other;
    if (bottom <= middle)
      other = first.columns(row, p_.clip);
    else if (top >= middle)
      other = second.columns(row, p_.clip);
    else
      other = rows < middle ? first.columns(row, p_.clip) : second.columns(row, p_.clip);
    const EightInts exists = (rows >= top) & (rows < bottom) & (one != other);
    if (!marked(exists)) return;
    const EightInts crossed = one > other;  // a thin one, whose sides cross by rounding
    const EightInts begin = exists ? leastInts(one, other) : EightInts{} + p_.clip.right;
    const EightInts end = exists ? mostInts(one, other) : EightInts{} + p_.clip.left;
    const Steps change(down64_ ^ lowBytes(crossed));
    int from = p_.clip.right, to = p_.clip.left;
    for (int i = 0; i < 8; ++i) from = std::min(from, begin[i]), to = std::max(to, end[i]);

    Eight start{}, step{};
    bool placed = false;
    const size_t base = size_t(row / side) * size_t(p_.columns);
    for (int tile = from / side; tile * side < to; ++tile) {
      const size_t at = base + size_t(tile);
      if (!(nearest > p_.farthest[at])) continue;
      const EightInts offset = tile * side - begin;
      const EightInts low = leastInts(mostInts(-offset, EightInts{}), EightInts{} + side);
      const EightInts high = leastInts(mostInts(end - tile * side, EightInts{}), EightInts{} + side);
      const uint64_t inside = lowBytes(exists & (powers(high) - powers(low)));
      if (!inside) continue;
      if (farthest > p_.nearest[at]) {
        change.add(p_, at, inside);
        continue;
      }
      if (!placed) {
        placed = true;
        const EightDoubles lower = (__builtin_convertvector(rows, EightDoubles) - double(a_.y)) * down_;
        const EightInts width = end - begin;
        start = depths(begin, lower);
        step = width > 1 ? (depths(end - 1, lower) - start) / floats8(width - 1) : Eight{};
      }
      change.add(p_, at, inside & before(p_.tiles[at], start, step, offset));
    }
  }

  // The pixels of a tile that lie behind a span in each row.
  static uint64_t before(const CountTile& tile, const Eight& start, const Eight& step, const EightInts& offset) {
    uint64_t marks = 0;
#if KELVOR_LANES == 16
    for (int i = 0; i < 4; ++i) {  // two rows at once
      const __m512i row = _mm512_set1_epi32(2 * i) + __m512i(indices >> 3);
      const auto spread = [&](const __m256i& v) __attribute__((target("avx512f,avx512dq,avx512vl,avx512bw"))) {
        return _mm512_maskz_permutexvar_epi32(0xFFFF, row, _mm512_castsi256_si512(v));
      };
      const Floats at = floats(Ints(spread(__m256i(offset))) + (indices & 7));
      const Floats z = Floats(spread(__m256i(start))) + at * Floats(spread(__m256i(step)));
      marks |= uint64_t(_mm512_cmp_ps_mask(z, load<Floats>(tile.depth + 16 * i), _CMP_GT_OQ)) << 16 * i;
    }
#else
    for (int i = 0; i < 8; ++i) {
      const Eight z = start[i] + floats8(offset[i] + steps) * step[i];
      marks |= uint64_t(marked(z > load<Eight>(tile.depth + 8 * i))) << 8 * i;
    }
#endif
    return marks;
  }

  const CountPlane& p_;
  const Vec3f& a_;
  double right_ = 0, down_ = 0, low_, high_;
  uint64_t down64_ = 0;
};

[[maybe_unused]] void countTriangle(const CountPlane& plane, const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  const Vec3f* const corner[] = {&a, &b, &c};
  int row[3], top = 0, bottom = 0;
  for (int i = 0; i < 3; ++i) {
    row[i] = snap(corner[i]->y, plane.clip.top, plane.clip.bottom);
    if (row[i] < row[top]) top = i;
    if (row[i] > row[bottom]) bottom = i;
  }
  if (row[top] == row[bottom]) return;
  const int middle = 3 - top - bottom;
  Triangle(plane, a, b, c)
      .count(row[top], row[middle], row[bottom], {*corner[top], *corner[bottom]}, {*corner[top], *corner[middle]},
             {*corner[middle], *corner[bottom]}, middle != (top + 1) % 3);
}

KELVOR_VECTORS_END

}  // namespace
}  // namespace kelvor::kelvor_lanes
