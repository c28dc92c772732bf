#include "kelvor/raster/count.h"

#include <emmintrin.h>

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/pixel.h"
#include "kelvor/raster/plane.h"

namespace kelvor {
namespace {

// The side of a triangle between two rows, from its upper corner to the lower one: both triangles that share it get the
// same columns, and so does a face that is drawn, or the shadow would begin a pixel beside it.
class Side {
 public:
  Side(const KelvorDrawState& s, const Corner& upper, const Corner& lower)
      : plane_{s, false}, upper_(upper), lower_(lower), factor_(Screen::factor(upper, lower)) {
    const auto isNear = [](const Corner& c) { return std::abs(c.x) <= 16384 && std::abs(c.y) <= 16384; };
    near_ = isNear(upper) && isNear(lower);
    slope_ = (double(lower.x) - upper.x) / (double(lower.y) - upper.y);
    std::tie(low_, high_) = std::minmax<double>(upper.x, lower.x);
  }
  int column(int row) const {
    Corner at{};
    at.x = near_ ? between(upper_.x, lower_.x, plane_.down(upper_, lower_, row, factor_).t)
                 : float(std::clamp(upper_.x + (row - double(upper_.y)) * slope_, low_, high_));
    return plane_.column(at);
  }

 private:
  const Screen plane_;
  const Corner &upper_, &lower_;
  const float factor_;
  bool near_;  // to the window, so that floats tell every column
  double slope_, low_, high_;
};

// The depth of a face on the screen.
struct Slope {
  double x, y, z, right = 0, down = 0, low, high;
  Slope(const Corner& a, const Corner& b, const Corner& c) : x(a.x), y(a.y), z(a.z) {
    std::tie(low, high) = std::minmax<double>({a.z, b.z, c.z});
    const double bx = b.x - x, by = b.y - y, bz = b.z - z, cx = c.x - x, cy = c.y - y, cz = c.z - z;
    const double area = bx * cy - by * cx;
    if (area != 0) right = (bz * cy - by * cz) / area, down = (bx * cz - bz * cx) / area;
  }
  float at(int column, int row) const {
    // A volume begins on the edge of what casts it, which must not lie in its own shadow by a rounding.
    constexpr double behind = 1 - 0x1p-21;
    return float(std::clamp(z + (column - x) * right + (row - y) * down, low, high) * behind);
  }
};

struct DepthSpan {
  float first, step, offset;
  float at(int i) const { return first + float(i) * step + offset; }
};
void countSpan(const DepthSpan& span, const float* depth, uint8_t* counts, int n, int change) {
  int i = 0;
  const __m128 step = _mm_set1_ps(span.step), first = _mm_set1_ps(span.first), offset = _mm_set1_ps(span.offset);
  for (; i + 16 <= n; i += 16) {
    __m128i before[4];
    for (int k = 0; k < 4; ++k) {
      const __m128i at = _mm_add_epi32(_mm_set1_epi32(i + 4 * k), _mm_setr_epi32(0, 1, 2, 3));
      const __m128 z = _mm_add_ps(_mm_add_ps(first, _mm_mul_ps(_mm_cvtepi32_ps(at), step)), offset);
      before[k] = _mm_castps_si128(_mm_cmpgt_ps(z, _mm_loadu_ps(depth + i + 4 * k)));
    }
    const __m128i all =  // -1 for each pixel that lies behind the face
        _mm_packs_epi16(_mm_packs_epi32(before[0], before[1]), _mm_packs_epi32(before[2], before[3]));
    auto* const to = reinterpret_cast<__m128i*>(counts + i);
    const __m128i old = _mm_loadu_si128(to);
    _mm_storeu_si128(to, change > 0 ? _mm_sub_epi8(old, all) : _mm_add_epi8(old, all));
  }
  for (; i < n; ++i)
    if (span.at(i) > depth[i]) counts[i] = uint8_t(counts[i] + change);
}

}  // namespace

void countTriangle(const KelvorDrawState& s, const Corner& a, const Corner& b, const Corner& c) {
  const Corner* corner[] = {&a, &b, &c};
  int row[3], top = 0, bottom = 0;
  for (int i = 0; i < 3; ++i) {
    row[i] = snap(corner[i]->y, s.clip.top, s.clip.bottom);
    if (row[i] < row[top]) top = i;
    if (row[i] > row[bottom]) bottom = i;
  }
  if (row[top] == row[bottom]) return;
  const int middle = 3 - top - bottom;
  const int turn = middle == (top + 1) % 3 ? 1 : -1;
  const Slope depth(a, b, c);
  const Side whole(s, *corner[top], *corner[bottom]);
  const auto count = [&](int upper, int lower) {
    if (row[upper] == row[lower]) return;
    const Side side(s, *corner[upper], *corner[lower]);
    for (int y = row[upper]; y < row[lower]; ++y) {
      int from = whole.column(y), to = side.column(y), change = turn;
      if (from == to) continue;
      if (from > to) std::swap(from, to), change = -turn;  // a thin one, whose sides cross by rounding
      const Row r(s.target, y);
      const float first = depth.at(from, y), last = depth.at(to - 1, y);
      const float step = to - from > 1 ? (last - first) / float(to - from - 1) : 0;
      countSpan({first, step, s.depthTestOffset}, r.depth + from, r.stencil + from, to - from, change);
    }
  };
  count(top, middle), count(middle, bottom);
}

}  // namespace kelvor
