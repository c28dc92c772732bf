// How a thin line is laid on the pixel grid: inline for those who do it often.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/line.h"

namespace kelvor {

struct Limits {
  int low, end;
  bool holds(int i) const { return i >= low && i < end; }
};

// Of a smoothed segment leaves out pixels that lie beside the limits across: all but a few.
inline void skipBeside(Steps& w) {
  constexpr int few = 32;
  const float low = float(w.low - 2), high = float(w.high + 1);
  const auto at = [&w](int i) { return float(i) * w.dm + w.m; };
  const auto isWithin = [=](float m) { return m > low && m < high; };
  if (w.end - w.begin < few || (isWithin(at(w.begin)) && isWithin(at(w.end - 1)))) return;
  if (w.dm == 0) return void(w.end = w.begin);
  const auto [from, to] = std::minmax({(double(low) - w.m) / w.dm, (double(high) - w.m) / w.dm});
  const auto pixel = [&w](double i) { return int(std::clamp(i, double(w.begin), double(w.end))); };
  const int begin = pixel(from), end = pixel(to + 1);
  w.begin = begin, w.end = std::max(begin, end);
}

// `plan`, also for places without colours. `plain`: of a smoothed strip without a pattern. `share` is what the segment
// has of its strip.
template <bool plain, class Point>
[[gnu::always_inline]] inline Steps laid(Point& from, Point& to, const KelvorDrawState& s, bool strip,
                                         const LineJoint::Share& share, const LinePattern& pattern) {
  const bool smoothed = plain || s.smoothed, scaled = !plain && s.useScaledPattern;
  Steps w;  // nothing to paint so far
  if (share.empty()) return w;
  const float ax = std::abs(to.x - from.x), ay = std::abs(to.y - from.y), scale = s.subpixelScale;
  if (!(scale * ax < 0x1p29f && scale * ay < 0x1p29f)) return w;  // also NaN and infinity
  const bool flat = ay - ax <= 0x1p-23f;                          // runs along x
  const int lu = int(scale * (flat ? ax : ay)), lv = int(scale * (flat ? ay : ax));
  const auto along = [flat](const ClipRect& r) { return flat ? Limits{r.left, r.right} : Limits{r.top, r.bottom}; };
  const auto across = [flat](const ClipRect& r) { return flat ? Limits{r.top, r.bottom} : Limits{r.left, r.right}; };
  const int du = flat ? 1 : s.target.width, dv = flat ? s.target.width : 1;
  const auto u = [&](const Point& p) { return flat ? p.x : p.y; };
  const auto v = [&](const Point& p) { return flat ? p.y : p.x; };
  const Limits partU = along(s.clip), partV = across(s.clip);
  if (!lu && !lv && (share.begins || !smoothed)) {  // a single pixel
    const Point& place = share.begins ? from : to;
    const int at = cell(u(place), partU.low, partU.end), row = cell(v(place), partV.low, partV.end);
    if (!partU.holds(at) || !partV.holds(row)) return w;
    w.count = w.end = 1, w.at = at * du + row * dv, w.z = place.z;
    return w;
  }
  bool back = u(to) < u(from), swapped = false;
  if constexpr (!plain)
    if (back && scaled) std::swap(from, to), back = false, swapped = true;  // colours go with the ends

  const auto [lo, hi] = along(s.view);
  const int beside = smoothed;  // it reaches into the next row
  const int low = across(s.view).low - beside, high = across(s.view).end + beside;
  int first = cell(u(from), lo, hi), last = cell(u(to), lo, hi);
  if ((first < lo && last < lo) || (first >= hi && last >= hi)) return w;
  const int begun = first, ended = last;
  first = std::clamp(first, lo, hi - 1), last = std::clamp(last, lo, hi - 1);
  const float run = u(to) - u(from), rise = v(to) - v(from), k = 1 / run;
  const auto on = [&](int at, float change, float start) { return (at - u(from)) * change * k + start; };
  float m = on(first, rise, v(from));
  int row = cell(m, low, high);
  if (row < low || row >= high) {  // it enters over a long side
    if (!lv || (row < low ? rise < 0 : rise > 0)) return w;
    row = std::clamp(row, low, high - 1);
    first = cell((row - v(from)) * run / rise + u(from), lo, hi);
    if (first < lo || first >= hi) return w;
    m = on(first, rise, v(from));
  }
  // Pixels before the view: the pattern runs on over them.
  const int64_t before = first == begun ? 0 : int64_t(std::abs(first - std::floor(double(u(from)) + 0.5)));
  const int n = back ? first - last : last - first, turn = rise < 0 ? -1 : 1;
  if (n < 0) return w;

  w.count = n + 1, w.along = back ? -du : du, w.z = on(first, to.z - from.z, from.z), w.m = m;
  const auto step = [&](float change, float end, float start) {  // each end from its own corner
    return n ? ((last - u(to)) * change * k + end - start) / n : 0;
  };
  w.dz = step(to.z - from.z, to.z, w.z), w.dm = step(rise, v(to), m);
  const int covered = swapped ? 0 : int(std::max<int64_t>(share.covered - before, 0));
  w.begin = std::max(covered, back ? first - partU.end + 1 : partU.low - first);
  w.end = std::min(w.count - (swapped && last == ended ? share.covered : 0),
                   back ? first - partU.low + 1 : partU.end - first);
  w.smooth = smoothed && (plain || strip || !isLevel(ax, ay));
  if (w.smooth) {
    w.at = first * du, w.across = dv, w.low = partV.low, w.high = partV.end;
    skipBeside(w);
  } else {
    w.at = first * du + row * dv, w.across = turn * dv;
    w.slope = 2 * lv, w.full = 2 * lu;
    const int64_t start = lu + int(std::clamp((m - row) * turn, -0.5f, 0.5f) * (2 * lu));
    // The first pixel in which the line has moved that far across, if there is one.
    const auto reaches = [&](int cells) {
      const int64_t missing = int64_t(cells) * w.full - start;
      if (cells <= 0) return 0;
      if (missing > int64_t(n) * w.slope) return w.count;
      return missing > 0 ? std::max(cells, int((missing + w.slope - 1) / w.slope)) : cells;
    };
    const auto enters = [&](const Limits& r) { return reaches(turn > 0 ? r.low - row : row - r.end + 1); };
    const auto leaves = [&](const Limits& r) { return reaches(turn > 0 ? r.end - row : row - r.low + 1); };
    w.begin = std::max(w.begin, enters(partV)), w.end = std::min({w.end, leaves({low, high}), leaves(partV)});
    if (w.begin >= w.end) w.begin = w.end = 0;
    w.error = int(start);
    if (w.begin > 0) {
      const int64_t way = start + int64_t(w.begin) * w.slope;
      const int moved = w.begin == 1 ? way >= w.full : int(std::min<int64_t>(way / w.full, w.begin));
      w.error = int(way - int64_t(moved) * w.full), w.at += moved * w.across;
    }
  }
  w.at += w.begin * w.along;

  if (plain) return w;
  if (n) {
    w.t = first == begun ? 0 : (first - u(from)) * k;
    w.dt = ((last == ended ? 1 : (last - u(from)) * k) - w.t) / n;
  }
  w.pattern = pattern;
  if (scaled)
    w.pattern.setPositionModulo(first + w.begin);
  else
    w.pattern.foreshorten(flat, ax, ay), w.pattern.skip(std::max<int64_t>(before + w.begin - share.covered, 0));
  return w;
}

// `laid` for a sharp segment of one depth that lies well within what is painted: little is left of it.
struct LevelSegment {
  bool flat;                             // runs along x
  int first, row, count, along, across;  // its first pixel along and across; pixels; 1 or -1: where it leads
  int error, slope, full;                // as in Steps
};
[[gnu::always_inline]] inline LevelSegment laidInside(const Vec3f& from, const Vec3f& to, const KelvorDrawState& s) {
  const float scale = float(s.subpixelScale), dx = to.x - from.x, dy = to.y - from.y;
  const float ax = std::abs(dx), ay = std::abs(dy);
  const bool flat = ay - ax <= 0x1p-23f;
  const int lu = int(scale * (flat ? ax : ay)), lv = int(scale * (flat ? ay : ax));
  const auto cellOf = [](float at) { return int(double(at) + 0.5); };  // all are above 0
  if (!lu && !lv) return {true, cellOf(from.x), cellOf(from.y), 1, 1, 1, 0, 0, 1};
  const float u = flat ? from.x : from.y, v = flat ? from.y : from.x, run = flat ? dx : dy, rise = flat ? dy : dx;
  const int first = cellOf(u), last = cellOf(flat ? to.x : to.y), turn = rise < 0 ? -1 : 1;
  const float m = (float(first) - u) * rise * (1 / run) + v;
  const int row = cellOf(m);
  const int error = lu + int(std::clamp((m - float(row)) * float(turn), -0.5f, 0.5f) * float(2 * lu));
  return {flat, first, row, std::abs(last - first) + 1, run < 0 ? -1 : 1, turn, error, 2 * lv, 2 * lu};
}

// The same for a smoothed one that goes on from others, of any depths.
struct SmoothSegment {
  int begin, end, at, along, across;  // as in Steps, but `at` belongs to pixel 0
  float z, dz, m, dm;
};
[[gnu::always_inline]] inline SmoothSegment laidInside(const Vec3f& from, const Vec3f& to, const KelvorDrawState& s,
                                                       const LineJoint::Share& share) {
  const bool flat = std::abs(to.y - from.y) - std::abs(to.x - from.x) <= 0x1p-23f;
  const auto u = [flat](const Vec3f& p) { return flat ? p.x : p.y; };
  const auto v = [flat](const Vec3f& p) { return flat ? p.y : p.x; };
  const auto cellOf = [](float at) { return int(std::floor(double(at) + 0.5)); };
  const int first = cellOf(u(from)), last = cellOf(u(to)), n = std::abs(last - first);
  const float run = u(to) - u(from), k = 1 / run;
  const auto on = [&](int at, float change, float start) { return (at - u(from)) * change * k + start; };
  const auto step = [&](float change, float end, float start) {
    return n ? ((last - u(to)) * change * k + end - start) / n : 0;
  };
  const float rise = v(to) - v(from), sinks = to.z - from.z, m = on(first, rise, v(from)), z = on(first, sinks, from.z);
  const int du = flat ? 1 : s.target.width, dv = flat ? s.target.width : 1;
  return {share.covered, n + 1, first * du, run < 0 ? -du : du, dv, z, step(sinks, to.z, z), m, step(rise, v(to), m)};
}

}  // namespace kelvor
