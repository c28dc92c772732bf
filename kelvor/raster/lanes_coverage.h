// How much of several pixels at once a wide line covers.
#pragma once

#include <bit>

#include "kelvor/raster/coverage.h"
#include "kelvor/raster/lanes.h"

namespace kelvor::kelvor_lanes {

KELVOR_VECTORS

// What lies above the floor; 0 for what has none.
inline Floats part(const Floats& x) { return larger(x - floor(x), Floats{}); }
// Weights of the ramp at whole steps. Roots take less time than a table in memory.
inline Floats weights(const KelvorDrawState& s, const Floats& steps) {  // of any size beside the ramp
  if (s.rise == Rise::Table) return gather(s.ramp, ints(steps));
  const Floats r = root((s.rise == Rise::Late ? 255 - steps : steps) * rampUnit);
  return s.rise == Rise::Late ? 1 - r : r;
}
// How much of its pixels a wide line covers: `coverage` for several.
inline Floats covered(const KelvorDrawState& s, const Floats& u, const Floats& v) {
  Floats c = all(1.0f);
  if (s.pattern) {
    const Ints at = ints(smaller(256 * part(u), all(255.0f)));
    // The bit there and the next one choose the eight steps between them.
    c = lookUp(s.patternSteps, (rotated(std::rotl(s.pattern, 5), at >> 3) & 24) | (at & 7));
  }
  if (!s.smoothed || !(s.lineWidth >= 1)) return c;
  const float w = s.lineWidth, band = 1 / w;
  const Floats g = part(v);
  const Ints first = g<band, last = g> 1 - band;
  if (!any(first | last)) return c;
  const Floats way = (1 - (first ? band - g : g - (1 - band)) * w) * 255;
  const Floats step = truncated(smaller(larger(way, Floats{}), all(255.0f)));
  return first | last ? c * weights(s, step) : c;
}

KELVOR_VECTORS_END

}  // namespace kelvor::kelvor_lanes
