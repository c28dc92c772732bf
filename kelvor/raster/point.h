// Points: a pixel or a disc.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <utility>

#include "kelvor/raster/pixel.h"

namespace kelvor {

// The weights of all points of a draw.
struct Disc {
  static constexpr int kept = 256;  // up to this size all weights are worked out once
  int size = 0;
  bool hard = false;
  float* weights = nullptr;  // size x size of them; none of a larger disc
  Fill middle = nullptr;     // of a larger disc in one colour

  bool operator==(const Disc&) const = default;
  size_t room() const { return size <= kept ? size_t(size) * size_t(size) : 0; }
  // With its first pixel in column `left` and row `top`: paints what it covers wholly of row y and gives these columns,
  // but for some along its rim.
  std::pair<int, int> paintMiddle(const KelvorDrawState& s, int y, int top, int left, std::pair<int, int> columns,
                                  float z) const;
};
// Weights of columns first .. end - 1 in one row of a disc; 0 leaves the pixel out.
void discRow(int size, int row, int first, int end, bool hard, const float* ramp, float* weight);

inline Fragment colourOf(const Corner& p) {
  Fragment f;
  std::copy(p.diffuse, p.diffuse + 3, f.diffuse);
  return f;
}

template <Features F>
void pixel(const KelvorDrawState& s, const Corner& p, const Disc&) {
  const int x = cell(p.x, s.clip.left, s.clip.right), y = cell(p.y, s.clip.top, s.clip.bottom);
  if (x < s.clip.left || x >= s.clip.right || y < s.clip.top || y >= s.clip.bottom) return;
  PixelStage<F>{s}(Row(s.target, y), x, p.z, 1, [&] { return colourOf(p); });
}

template <Features F>
void disc(const KelvorDrawState& s, const Corner& p, const Disc& d) {
  if (!(std::abs(p.x) < 0x1p30f && std::abs(p.y) < 0x1p30f)) return;
  const PixelStage<F> stage{s};
  const auto colour = [&] { return colourOf(p); };
  const float half = float(d.size) * 0.5f;
  const int left = int(std::floor(p.x - half)) + 1, top = int(std::floor(p.y - half)) + 1;
  const int first = std::max(left, s.clip.left), end = std::min(left + d.size, s.clip.right);
  if (first >= end) return;
  for (int y = std::max(top, s.clip.top); y < std::min(top + d.size, s.clip.bottom); ++y) {
    const Row row(s.target, y);
    const auto paint = [&](int from, int to, const float* weight) {
      for (int x = from; x < to; ++x, ++weight)
        if (*weight > 0) stage(row, x, p.z, *weight, colour, *weight >= s.leastDeep);
    };
    if (d.size <= Disc::kept) {
      paint(first, end, d.weights + ptrdiff_t(y - top) * d.size + (first - left));
      continue;
    }
    const auto rim = [&](int from, int to) {
      std::array<float, 64> weights;
      for (int next; from < to; from = next) {
        next = std::min(from + int(weights.size()), to);
        discRow(d.size, y - top, from - left, next - left, d.hard, s.ramp, weights.data());
        paint(from, next, weights.data());
      }
    };
    const auto [from, to] = d.paintMiddle(s, y, top, left, {first, end}, p.z);
    rim(first, from), rim(to, end);
  }
}

using DrawPoint = void (*)(const KelvorDrawState&, const Corner&, const Disc&);
extern const Routines<DrawPoint> pixelPoints, discPoints;

}  // namespace kelvor
