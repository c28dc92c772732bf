#include "kelvor/raster/line.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kelvor/raster/convert.h"

namespace kelvor {

Steps plan(Corner& from, Corner& to, const KelvorDrawState& s, LinePattern& pattern) {
  const float ax = std::abs(to.x - from.x), ay = std::abs(to.y - from.y), scale = s.subpixelScale;
  if (!(scale * ax < 0x1p29f && scale * ay < 0x1p29f)) return {};  // also NaN and infinity
  const bool flat = ay - ax <= 0x1p-23f;                           // runs along x
  const int lu = int(scale * (flat ? ax : ay)), lv = int(scale * (flat ? ay : ax));
  const int lo = flat ? s.clip.left : s.clip.top, hi = flat ? s.clip.right : s.clip.bottom;
  const int low = flat ? s.clip.top : s.clip.left, high = flat ? s.clip.bottom : s.clip.right;
  const int du = flat ? 1 : s.target.width, dv = flat ? s.target.width : 1;
  const auto u = [&](const Corner& p) { return flat ? p.x : p.y; };
  const auto v = [&](const Corner& p) { return flat ? p.y : p.x; };
  const bool dot = !lu && !lv;
  bool back = !dot && u(to) < u(from);
  if (back && s.useScaledPattern) std::swap(from, to), back = false;  // colours go with the ends
  int first = cell(u(from), lo, hi), last = cell(u(to), lo, hi);
  if (dot) {
    const int m = cell(v(from), low, high);
    if (first < lo || first >= hi || m < low || m >= high) return {};
    return {1, first * du + m * dv, 0, 0, from.z, 0, 0, 0, m, low, high, 0, 0, 1, 0, true, true};
  }
  if ((first < lo && last < lo) || (first >= hi && last >= hi)) return {};
  first = std::clamp(first, lo, hi - 1), last = std::clamp(last, lo, hi - 1);
  const float run = u(to) - u(from), rise = v(to) - v(from), k = 1 / run;
  const auto on = [&](int at, float change, float start) { return (at - u(from)) * change * k + start; };
  float m = on(first, rise, v(from));
  int row = cell(m, low, high);
  if (row < low || row >= high) {  // it enters over a long side
    if (!lv || (row < low ? rise < 0 : rise > 0)) return {};
    row = std::clamp(row, low, high - 1);
    first = cell((row - v(from)) * run / rise + u(from), lo, hi);
    if (first < lo || first >= hi) return {};
    m = on(first, rise, v(from));
  }
  const int n = back ? first - last : last - first, turn = rise < 0 ? -1 : 1;
  if (n < 0) return {};
  const float z = on(first, to.z - from.z, from.z);
  const auto step = [&](float change, float end, float start) {  // each end from its own corner
    return n ? ((last - u(to)) * change * k + end - start) / n : 0;
  };
  if (s.useScaledPattern)
    pattern.setPositionModulo(first);
  else
    pattern.foreshorten(flat, ax, ay);
  return {n + 1,
          first * du + row * dv,
          back ? -du : du,
          turn * dv,
          z,
          step(to.z - from.z, to.z, z),
          m,
          step(rise, v(to), m),
          row,
          low,
          high,
          lu + int((m - row) * turn * (2 * lu)),
          2 * lv,
          2 * lu,
          turn,
          false,
          !lu != !lv};
}

}  // namespace kelvor
