#include "kelvor/raster/line.h"

#include <algorithm>

#include "kelvor/raster/line_plan.h"

namespace kelvor {

Steps plan(Corner& from, Corner& to, const KelvorDrawState& s, bool strip, const LinePattern& pattern) {
  LineJoint joint = strip ? pattern.joint() : LineJoint();
  return laid<false>(from, to, s, strip, joint.pass({from.x, from.y}, {to.x, to.y}, s.smoothed), pattern);
}

int expect(const KelvorDrawState& s, const Steps& w, int from) {
  const int end = std::min(from + 32, w.end);
  for (int i = from, at = w.at + (from - w.begin) * w.along; i < end; ++i, at += w.along) {
    const float m = i * w.dm + w.m;
    if (!(m >= w.low && m < w.high - 1)) continue;
    for (int pixel = at + int(m) * w.across, k = 0; k < 2; ++k, pixel += w.across) {
      __builtin_prefetch(s.target.depth + pixel, 1);
      if (s.target.word) __builtin_prefetch(s.target.word + pixel, 1);
    }
  }
  return end;
}

}  // namespace kelvor
