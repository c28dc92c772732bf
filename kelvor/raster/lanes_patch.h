// Paints patches: a lane is a row while bits are gathered, then a pixel. Edges and lines take the operations that they
// take alone, so the bits are the same.
#pragma once

#include <algorithm>

#include "kelvor/raster/lanes_fill.h"
#include "kelvor/raster/line_plan.h"
#include "kelvor/raster/patch.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

// `snap` of places in the view.
inline Ints firstFrom(const Floats& at) { return ints(at) - (floats(ints(at)) + noise < at); }

// The bits of a row from the n-th column on; none from 32 on.
inline Words columnsFrom(const Ints& n) {
#if KELVOR_LANES == 16
  return Words(_mm512_maskz_sllv_epi32(0xFFFF, _mm512_set1_epi32(-1), __m512i(n)));
#else
  return Words(_mm256_sllv_epi32(_mm256_set1_epi32(-1), __m256i(n)));
#endif
}

// Calls cover(rows, left) for as many rows at once as there are lanes; it gives their bits, the first one for column
// `left`.
template <Features F, class Cover>
void paintPatch(const KelvorDrawState& s, const Patch& p, Cover cover) {
  const RasterTarget& t = s.target;
  // What is painted twice comes in the same vectors, if they can begin there. None lies beyond the end of a row.
  const int even = std::max(p.area.left - aside(t, p.area.left), t.left);
  const int left = std::min(p.area.right - even <= Patch::columns ? even : p.area.left, t.right() - Patch::columns);
  const int first = std::max(p.area.top, s.clip.top), last = std::min(p.area.bottom, s.clip.bottom);
  if (!(p.z <= 1 && p.z >= s.farthest)) return;
  const Floats tested = all(p.z + s.depthTestOffset), depth = all(p.z + s.depthOffset);
  const Ints colour = all(int(s.packedColour)), bit = Ints(Words(all(1)) << Words(indices));
  for (int top = first; top < last; top += lanes) {
    alignas(64) uint32_t rows[lanes];
    store(rows, cover(indices + top, left));
    for (int y = top, end = std::min(top + lanes, last); y < end; ++y) {
      ptrdiff_t at = ptrdiff_t(y) * t.width + left;
      for (uint32_t row = rows[y - top]; row; row >>= lanes, at += lanes) {
        const Floats old = load<Floats>(t.depth + at);
        const Ints seen = ((all(int(row)) & bit) != 0) & (tested >= old);
        store(t.depth + at, seen ? depth : old);
        if constexpr (F.target == Target::Word) store(t.word + at, seen ? colour : load<Ints>(t.word + at));
      }
    }
  }
}

// The sides of triangles, each from its upper end on.
struct PatchSides {
  static constexpr size_t most = 3 * Patch::mostTriangles;
  alignas(64) float x[most], y[most], lowerX[most], factor[most];
  alignas(64) int top[most], end[most];

  explicit PatchSides(std::span<const Vec2f> corners) {
    alignas(64) float lowerY[most];
    for (size_t i = 0; i < corners.size(); i += 3)
      for (size_t k = 0; k < 3; ++k) {
        const Vec2f &a = corners[i + k], &b = corners[i + (k + 1) % 3];
        x[i + k] = a.x, y[i + k] = a.y, lowerX[i + k] = b.x, lowerY[i + k] = b.y;
      }
    for (size_t i = 0; i < corners.size(); i += lanes) {
      const Floats ax = load<Floats>(x + i), ay = load<Floats>(y + i);
      const Floats bx = load<Floats>(lowerX + i), by = load<Floats>(lowerY + i);
      const Ints down = by > ay;
      const Floats upper = down ? ay : by, lower = down ? by : ay;
      store(x + i, down ? ax : bx), store(y + i, upper), store(lowerX + i, down ? bx : ax);
      store(factor + i, 1 / (lower - upper));
      store(top + i, firstFrom(upper)), store(end + i, firstFrom(lower));
    }
  }
  // The bits of these rows to the right of a side, where it passes them.
  Words rightOf(size_t i, const Ints& rows, int left) const {
    const Floats at = between(x[i], lowerX[i], (floats(rows) - y[i]) * factor[i]);
    const Words column = Words(firstFrom(at)) - uint32_t(left);  // of rows that it does not pass it may be any number
    return Words((rows >= top[i]) & (rows < end[i])) & columnsFrom(Ints(column));
  }
};

// A row of a triangle lies between the two sides that pass it.
template <Features F>
[[gnu::flatten]] void patch(const KelvorDrawState& s, const Patch& p, std::span<const Vec2f> corners) {
  for (int y = p.area.top; y < p.area.bottom; ++y) expect<F>(Row(s.target, y), p.area.left, p.area.right);
  const PatchSides sides(corners);
  paintPatch<F>(s, p, [&](const Ints& rows, int left) {
    Words bits{};
    for (size_t i = 0; i < corners.size(); i += 3)
      bits |= sides.rightOf(i, rows, left) ^ sides.rightOf(i + 1, rows, left) ^ sides.rightOf(i + 2, rows, left);
    return bits;
  });
}

// The bits of a line in these rows: its pixel i lies (error + i * slope) / full cells across, but no more than i.
inline Words covered(const LevelSegment& w, const Ints& rows, int left) {
  const float share = 1 / float(w.flat ? w.slope : w.full);
  if (!w.flat) {
    const Ints i = w.along > 0 ? rows - w.first : w.first - rows;
    const Ints moved = ints((floats(w.error + i * w.slope) + 0.5f) * share), most = moved < i ? moved : i;
    const Words bits = columnsFrom(w.row - left + (w.across > 0 ? most : -most));
    return Words((i >= 0) & (i < w.count)) & (bits ^ bits << 1);
  }
  const Ints k = w.across > 0 ? rows - w.row : w.row - rows;
  // The first pixel that lies so many cells across.
  const auto start = [&](const Ints& cells) {
    const Floats whole = (floats(cells * w.full - w.error) - 0.5f) * share;
    const Ints at = ints(smaller(whole, all(float(w.count)))) + 1, later = at > cells ? at : cells;
    return cells > 0 ? later < w.count ? later : all(w.count) : Ints{};
  };
  const Ints from = start(k), to = start(k + 1);
  const int column = w.first - left;
  const Words bits = w.along > 0 ? columnsFrom(column + from) & ~columnsFrom(column + to)
                                 : columnsFrom(column + 1 - to) & ~columnsFrom(column + 1 - from);
  return Words(k >= 0) & bits;
}

template <Features F>
[[gnu::flatten]] void lines(const KelvorDrawState& s, const Patch& p, std::span<const Vec3f> places) {
  LevelSegment all[Patch::mostPlaces];
  for (size_t i = 1; i < places.size(); ++i) all[i] = laidInside(places[i - 1], places[i], s);
  const ClipRect& a = p.area;
  paintPatch<F>(s, {{a.left - 1, a.top - 1, a.right + 1, a.bottom + 1}, p.z}, [&](const Ints& rows, int left) {
    Words bits{};
    for (size_t i = 1; i < places.size(); ++i) bits |= covered(all[i], rows, left);
    return bits;
  });
}

KELVOR_VECTORS_END

// As many segments as fit into a patch are painted together.
template <Features F>
void strip(const KelvorDrawState& s, std::span<const Vec3f> places, LineJoint) {
  const size_t n = places.size();
  size_t left = 0;  // the first one that is not painted
  const auto paintOthers = [&](size_t last) {
    if (left < last) sharpStrips[number(F)](s, places.subspan(left, last + 1 - left), {});
  };
  for (size_t i = 0, end; i + 2 < n; i = end - 1) {
    Patch p;
    for (end = i; end < std::min(i + Patch::mostPlaces, n) && p.add(places[end], s, lanes - 2);) ++end;
    if (end < i + 3) {
      end = i + 2;
      continue;
    }
    paintOthers(i), left = end - 1;
    lines<F>(s, p, places.subspan(i, end - i));
  }
  paintOthers(n - 1);
}

constinit const Routines<DrawPatch> patches =
    routines<patchFeatures, DrawPatch(nullptr)>([]<Features F>() { return &patch<F>; });
constinit const Routines<DrawStrip> patchedStrips =
    routines<patchFeatures, DrawStrip(nullptr)>([]<Features F>() -> DrawStrip {
      if constexpr (F.target == Target::Word)
        return strip<F>;
      else
        return nullptr;
    });

}  // namespace kelvor::kelvor_lanes
