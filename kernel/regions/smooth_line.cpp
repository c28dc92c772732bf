#include "kernel/regions/smooth_line.h"

#include <algorithm>
#include <cmath>

namespace {

float length2(Vec3f v) { return dot(v, v); }

float distance2(Vec3f p, Vec3f a, Vec3f b) {
  const Vec3f along = b - a;
  const float size = length2(along), t = size > 0 ? std::clamp(dot(p - a, along) / size, 0.0f, 1.0f) : 0;
  return length2(a + along * t - p);
}

}  // namespace

std::vector<Vec3f> smoothed(std::span<const Vec3f> points, const PlaneBasis& plane, float distance) {
  const float limit = distance * distance, longest = 4 * limit;
  const Vec3f normal = plane.normal();
  const auto turned = [&](Vec3f a, Vec3f b) { return dot(normal, cross(a, b)); };
  std::vector<Vec3f> out(points.begin(), points.begin() + std::min(points.size(), size_t(1)));

  // A short step behind the last point becomes the corner of the edges before and after it.
  const auto add = [&](Vec3f p) {
    if (const size_t n = out.size(); n >= 3) {
      const Vec3f step = out[n - 1] - out[n - 2], before = out[n - 3] - out[n - 2], after = p - out[n - 1];
      if (length2(step) < limit) {
        const float whole = turned(after, before), share = turned(after, step), least = 0.01f * std::abs(whole);
        const bool corner = std::abs(share) <= least && std::abs(turned(before, step)) <= least && whole != 0 &&
                            length2(before) >= limit && length2(after) >= limit;
        out[n - 2] = out[n - 2] + (corner ? before * (share / whole) : step * 0.5f);
        out.pop_back();
      }
    }
    out.push_back(p);
  };

  std::vector<size_t> ends;
  for (size_t start = 0; start + 1 < points.size();) {
    size_t end = start + 1;
    while (end + 1 < points.size()) {
      const Vec3f before = points[end - 1], middle = points[end], after = points[end + 1];
      if (length2(middle - before) > longest || length2(after - middle) > longest ||
          distance2(middle, before, after) > limit)
        break;
      ++end;
    }
    // Halved until the chords are near enough to all points.
    ends.assign(1, end);
    while (!ends.empty()) {
      const size_t to = ends.back();
      const auto inner = points.subspan(start + 1, to - start - 1);
      const auto isFar = [&](Vec3f p) { return distance2(p, points[start], points[to]) > limit; };
      if (inner.size() > 1 && ends.size() < 19 && std::ranges::any_of(inner, isFar)) {
        ends.push_back((start + to) / 2);
        continue;
      }
      add(points[to]);
      start = to;
      ends.pop_back();
    }
  }
  return out;
}
