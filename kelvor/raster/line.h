// Thin lines: a segment is laid on the pixel grid, then stepped or smoothed.
#pragma once

#include <array>
#include <cstdlib>

#include "kelvor/line_pattern.h"
#include "kelvor/raster/pixel.h"

namespace kelvor {

struct Steps {                   // a segment laid on the pixel grid
  int count = 0;                 // pixels along it; 0: nothing to draw
  int at, along, across;         // offsets: first pixel, to the next one, to a neighbour across
  float z, dz, m, dm;            // pixel i: depth i * dz + z, exact place across i * dm + m
  int cell, low, high;           // pixel of m; the limits across are low .. high - 1
  int error, slope, full, turn;  // for the stepped path
  bool dot, level;               // a single pixel; level or upright to a subpixel
};
// May swap the ends. Sets the pattern for the segment when it has pixels; whoever paints it restores the mask.
Steps plan(Corner& from, Corner& to, const KelvorDrawState& s, LinePattern& pattern);

// The colour along a segment.
class Ramp {
 public:
  Ramp(const Corner& a, const Corner& b, int count) : share_(count > 1 ? 1 / float(count - 1) : 0) {
    for (int i = 0; i < 3; ++i) start_[i] = a.diffuse[i], change_[i] = b.diffuse[i] - a.diffuse[i];
  }
  Fragment operator()(int i) const {
    const float t = float(i) * share_;
    Fragment f;
    for (int k = 0; k < 3; ++k) f.diffuse[k] = t * change_[k] + start_[k];
    return f;
  }

 private:
  float share_, start_[3], change_[3];
};

template <Features F>
void stepped(const KelvorDrawState& s, const Corner& a, const Corner& b, const Steps& w, LinePattern& pattern) {
  const PixelStage<F> stage{s};
  const Row plane(s.target, 0);      // every pixel is an offset from row 0
  const Ramp colour(a, b, w.count);  // pixel i: t = i * (1 / (count - 1)), t * (b - a) + a
  for (int i = 0, at = w.at, cell = w.cell, error = w.error; i < w.count; ++i, at += w.along) {
    if (w.dot || pattern.nextPixel()) stage(plane, at, i * w.dz + w.z, 1, [&] { return colour(i); });
    if ((error += w.slope) < w.full) continue;
    if ((cell += w.turn) < w.low || cell >= w.high) break;
    error -= w.full, at += w.across;
  }
}
template <Features F>
void pairs(const KelvorDrawState& s, const Corner& a, const Corner& b, const Steps& w, LinePattern& pattern) {
  const PixelStage<F> stage{s};
  const Row plane(s.target, 0);
  const Ramp colour(a, b, w.count);
  const int across = std::abs(w.across);
  for (int i = 0, at = w.at - w.cell * across; i < w.count; ++i, at += w.along) {
    const float m = i * w.dm + w.m, z = i * w.dz + w.z;
    if (!pattern.nextPixel() || !(m >= w.low - 1 && m < w.high)) continue;
    const int cell = int(m) - (m < int(m));  // floor
    const float f = m - cell;
    if (cell >= w.low) stage(plane, at + cell * across, z, s.ramp[int((1 - f) * 255)], [&] { return colour(i); });
    if (cell + 1 < w.high) stage(plane, at + (cell + 1) * across, z, s.ramp[int(f * 255)], [&] { return colour(i); });
  }
}

using DrawLine = void (*)(const KelvorDrawState&, const Corner&, const Corner&, const Steps&, LinePattern&);
extern const std::array<DrawLine, kinds> steppedLines, smoothedLines;

}  // namespace kelvor
