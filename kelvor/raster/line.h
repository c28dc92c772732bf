// Thin lines: a segment is laid on the pixel grid, then stepped or smoothed.
#pragma once

#include <array>
#include <cmath>

#include "kelvor/raster/line_pattern.h"
#include "kelvor/raster/pixel.h"

namespace kelvor {

// Whether a segment leads along a row or a column: a lone one is sharp then. Neither rounding nor the size of the
// picture may decide that.
inline bool isLevel(float dx, float dy) {
  constexpr float least = 0.125f;
  return (std::abs(dx) < least) != (std::abs(dy) < least);
}

// A segment laid on the pixel grid of the view, and the part of it that is painted.
struct Steps {
  int count = 0;                       // pixels along it
  int begin = 0, end = 0;              // those to paint
  int at = 0, along = 0, across = 0;   // offsets: pixel `begin`, to the next one, to a neighbour across
  float z = 0, dz = 0, m = 0, dm = 0;  // pixel i: depth i * dz + z, exact place across i * dm + m
  float t = 0, dt = 0;                 // and i * dt + t of the way from corner to corner
  int error = 0, slope = 0, full = 1;  // stepped: at `full` the line moves across
  bool smooth = false;                 // painted in pairs: then `at` lies in row or column 0,
  int low = 0, high = 0;               // and the limits across are low .. high - 1
  LinePattern pattern{};               // from pixel `begin` on
};
// May swap the ends. The pattern is that at the start of the segment.
Steps plan(Corner& from, Corner& to, const KelvorDrawState& s, bool strip, const LinePattern& pattern);

// Fetches the next pixels of a smoothed segment and returns where they end: short lines wait for memory longer than
// they compute.
int expect(const KelvorDrawState& s, const Steps& w, int from);

// The colour along a segment.
class Ramp {
 public:
  Ramp(const Corner& a, const Corner& b, const Steps& w) : from_(w.t), step_(w.dt) {
    for (int i = 0; i < 3; ++i) start_[i] = a.diffuse[i], change_[i] = b.diffuse[i] - a.diffuse[i];
  }
  Fragment operator()(int i) const {
    const float t = float(i) * step_ + from_;
    Fragment f;
    for (int k = 0; k < 3; ++k) f.diffuse[k] = t * change_[k] + start_[k];
    return f;
  }

 private:
  float from_, step_, start_[3], change_[3];
};

template <Features F>
void stepped(const KelvorDrawState& s, const Corner& a, const Corner& b, const Steps& w) {
  const PixelStage<F> stage{s};
  const Row plane(s.target, 0);  // every pixel is an offset from row 0
  const Ramp colour(a, b, w);
  LinePattern pattern = w.pattern;
  for (int i = w.begin, at = w.at, error = w.error; i < w.end; ++i, at += w.along) {
    if (pattern.nextPixel()) stage(plane, at, i * w.dz + w.z, 1, [&] { return colour(i); });
    if ((error += w.slope) >= w.full) error -= w.full, at += w.across;
  }
}

// Walks a smoothed segment: where it passes between two neighbours across, `cell` and the next one.
struct Pairs {
  const Steps& w;
  int i = w.begin - 1, at = w.at - w.along, expected = w.begin;
  LinePattern pattern = w.pattern;
  int cell = 0;
  float f = 0, z = 0;  // the way from one to the other; the depth

  explicit Pairs(const Steps& steps) : w(steps) {}
  bool next(const KelvorDrawState& s) {
    while (++i < w.end) {
      at += w.along;
      if (i == expected) expected = expect(s, w, i);
      const float m = i * w.dm + w.m;
      if (!pattern.nextPixel() || !(m >= w.low - 1 && m < w.high)) continue;
      cell = int(m) - (m < int(m));  // floor
      f = m - cell, z = i * w.dz + w.z;
      return true;
    }
    return false;
  }
};
// Of two neighbours the one that is covered more takes the depth, so that no later area breaks the line into dashes.
template <Features F>
void pairs(const KelvorDrawState& s, const Corner& a, const Corner& b, const Steps& w) {
  const PixelStage<F, true> stage{s};
  const Row plane(s.target, 0);
  const Ramp colour(a, b, w);
  for (Pairs p(w); p.next(s);) {
    const auto source = [&] { return colour(p.i); };
    const int x = p.at + p.cell * w.across;
    if (p.cell >= w.low) stage(plane, x, p.z, s.ramp[int((1 - p.f) * 255)], source, p.f <= 0.5f);
    if (p.cell + 1 < w.high) stage(plane, x + w.across, p.z, s.ramp[int(p.f * 255)], source, p.f > 0.5f);
  }
}

extern const Routines<DrawLine> steppedLines, smoothedLines;
extern const Routines<DrawStrip> sharpStrips;  // without a pattern, in one colour; null for most sets
namespace lanes {
extern const Routines<DrawLine> smoothedLines;    // both pixels of a column at once; null for most sets
extern const Routines<DrawStrip> smoothedStrips;  // the same for whole strips without a pattern
}

}  // namespace kelvor
