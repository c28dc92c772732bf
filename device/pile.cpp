#include "device/pile.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include "device/cover.h"

namespace device {
namespace {

constexpr uint8_t many = 64;  // so many are seen as one, even where each hides little

// The columns that a quad has between two rows.
Vec2f spanOf(const float (&x)[4], const float (&y)[4], float top, float bottom) {
  float left = std::numeric_limits<float>::max(), right = -left;
  for (size_t i = 0; i < 4; ++i) {
    const size_t a = y[i] <= y[(i + 1) % 4] ? i : (i + 1) % 4, b = a == i ? (i + 1) % 4 : i;
    if (!(y[b] >= top && y[a] <= bottom)) continue;
    const float slope = y[b] > y[a] ? (x[b] - x[a]) / (y[b] - y[a]) : 0;
    const float from = y[a] < top ? x[a] + (top - y[a]) * slope : x[a];
    const float to = y[b] > bottom ? x[b] + (bottom - y[b]) * slope : x[b];
    left = std::min({left, from, to}), right = std::max({right, from, to});
  }
  return {left, right};
}

}  // namespace

void Pile::begin(Vec2<int32_t> picture) {
  constexpr int most = 256;
  const int step = std::max(picture.x, picture.y) / most + 1;
  scale_ = 1 / float(step), columns_ = (picture.x - 1) / step + 1, rows_ = (picture.y - 1) / step + 1;
  layers_.assign(size_t(columns_) * size_t(rows_), 0);
}

bool Pile::add(const float (&x)[4], const float (&y)[4], uint32_t colour, Vec2<int32_t> picture) {
  constexpr uint32_t faint = 32;  // it takes more of them
  if (colour != colour_) colour_ = colour, pixels_ = 0;
  if (colour >> 24 < faint) return true;
  const auto [left, right] = std::minmax({x[0], x[1], x[2], x[3]});
  const auto [top, bottom] = std::minmax({y[0], y[1], y[2], y[3]});
  const auto within = [](float from, float to, int size) {
    return std::max(std::min(to, float(size)) - std::max(from, 0.0f), 0.0f);
  };
  // So many pixels take less time than to count them. In a small picture many lie on each other sooner.
  const double few = std::min(double(1 << 24), double(many) * picture.x * picture.y);
  const bool begins = pixels_ < few;
  pixels_ += double(std::min(coverOf(x, y), within(left, right, picture.x) * within(top, bottom, picture.y)));
  if (!(pixels_ >= few)) return true;
  if (begins) begin(picture);

  float u[4], v[4];
  for (size_t i = 0; i < 4; ++i) u[i] = x[i] * scale_, v[i] = y[i] * scale_;
  // Also for what is not a number.
  const auto limit = [](float at, int size) { return at > 0 ? int(std::min(at, float(size))) : 0; };
  const int first = limit(std::floor(top * scale_), rows_), end = limit(std::ceil(bottom * scale_) + 1, rows_);
  const auto visit = [&](float beside, auto row) {
    for (int r = first; r < end; ++r) {
      const Vec2f span = spanOf(u, v, float(r) - beside, float(r) + beside);
      const int from = limit(std::ceil(span.x - beside), columns_),
                to = limit(std::floor(span.y + beside) + 1, columns_);
      if (from < to && row(std::span(layers_).subspan(size_t(r) * size_t(columns_) + size_t(from), size_t(to - from))))
        return true;
    }
    return false;
  };
  const auto isThin = [](std::span<const uint8_t> row) { return *std::ranges::min_element(row) < many; };
  if (!visit(1, isThin)) return false;
  visit(0, [](std::span<uint8_t> row) {
    for (uint8_t& layers : row) layers = uint8_t(layers + (layers < many));
    return false;
  });
  return true;
}

}  // namespace device
