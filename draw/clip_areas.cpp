#include "draw/clip_areas.h"

#include <algorithm>
#include <cmath>

static constexpr float rounding = 0x1p-8f;  // pixels

// Those of two triangles that lie side by side without a notch.
static std::array<Vec3f, 4> sidesOf(std::span<const Vec2f> corners) {
  std::array<Vec3f, 4> sides{};
  size_t count = 0;
  Vec2f middle{};
  for (const Vec2f& p : corners) middle = middle + p * (1 / float(corners.size()));
  for (size_t i = 0; i < corners.size() && count < sides.size(); ++i) {
    const Vec2f &from = corners[i], way = corners[i / 3 * 3 + (i + 1) % 3] - from;
    const float side = cross(way, corners[i / 3 * 3 + (i + 2) % 3] - from) < 0 ? -1 : 1;
    const Vec2f in = Vec2f{-way.y, way.x} * (side / length(way));
    const auto isWithin = [&](const Vec2f& p) { return dot(in, p - from) > -rounding; };
    if (std::ranges::all_of(corners, isWithin)) sides[count++] = {in.x, in.y, -dot(in, from) - ClipPlace::border};
  }
  const auto hasMiddle = [&](const Vec3f& s) { return s.x * middle.x + s.y * middle.y + s.z > 0; };
  return count == sides.size() && std::ranges::all_of(sides, hasMiddle) ? sides : std::array<Vec3f, 4>();
}

ClipPlace placeOnScreen(std::span<const Vec2f> corners) {
  constexpr float most = 1 << 24;
  if (corners.empty()) return {};
  Vec2f low = corners[0], high = low;
  for (const Vec2f& p : corners)
    for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
  // The first corner may be no number in one direction alone.
  if (!(low.x > -most && low.y > -most && high.x < most && high.y < most)) return {};
  const auto first = [](float v) { return int32_t(std::ceil(v - rounding)); };
  const int32_t x = first(low.x), y = first(low.y);
  const ClipPlace box{{x, y, first(high.x) - x, first(high.y) - y}, true, {}};
  ClipPlace other{{x, y, first(high.x) + 1 - x, first(high.y) + 1 - y}, false, {}};

  if (corners.size() != 6) return other;
  other.sides = sidesOf(corners);
  // Each triangle lacks one corner of the box, and they lack opposite ones.
  uint32_t missing[2] = {6, 6};  // 0 + 1 + 2 + 3
  for (size_t i = 0; i < 6; ++i) {
    uint32_t corner = 0;
    for (size_t k = 0; k < 2; ++k) {
      const bool far = high[k] - corners[i][k] < corners[i][k] - low[k];
      if (!(std::abs(corners[i][k] - (far ? high : low)[k]) < rounding)) return other;
      corner |= uint32_t(far) << k;
    }
    missing[i / 3] -= corner;
  }
  const auto isTriangle = [&](size_t i) {
    return std::abs(cross(corners[i + 1] - corners[i], corners[i + 2] - corners[i])) > rounding;
  };
  return missing[0] + missing[1] == 3 && isTriangle(0) && isTriangle(3) ? box : other;
}
