// How much of several pixels at once a wide line covers.
#pragma once

#include <bit>

#include "kelvor/raster/coverage.h"
#include "kelvor/raster/lanes.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

// How much of its pixels a wide line covers: `coverage` for several, or for a pair of such vectors.
struct Coverage {
  const KelvorDrawState& s;
  Floats one = all(1.0f), last = all(255.0f), slope = all(255 * s.lineWidth);
  Ints bits = all(int(s.pattern)), bitsAfter = all(int(std::rotl(s.pattern, 1)));

  template <class V>
  V operator()(const V& u, const V& v) const {
    const V c = s.pattern ? dashes(ints(floor(all(256.0f) * u))) : V(one);
    return s.smoothed ? c * weights(smaller(smaller(v, one - v) * slope, last)) : c;
  }

 private:
  // Of the ramp, which ends with 1 at 255. Roots take less time than a table in memory.
  template <class V>
  V weights(const V& places) const {
    const V steps = truncated(larger(places, Floats{}));
    if (s.rise == Rise::Table) return gather(s.ramp, ints(steps));
    const V r = root((s.rise == Rise::Late ? last - steps : steps) * all(rampUnit));
    return s.rise == Rise::Late ? one - r : r;
  }
  // The bit at a place and the next one choose the eight steps between them.
  template <class I>
  auto dashes(const I& at) const {
#if KELVOR_LANES == 16
    return lookUp(s.patternSteps, (rotated(std::rotl(s.pattern, 5), at >> 3) & 24) | (at & 7));
#else
    const I bit = at >> 3 & all(31), on = bits << bit, next = bitsAfter << bit;  // their signs tell
    // Between two that are alike it is 0 or 1.
    const auto rise = lookUp(s.patternSteps + 8, at), fall = lookUp(s.patternSteps + 16, at);
    return choose(on, choose(next, one, fall), choose(next, rise, Floats{}));
#endif
  }
};

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
