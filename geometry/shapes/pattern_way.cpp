#include "geometry/shapes/pattern_way.h"

#include <algorithm>
#include <cmath>

#include "draw/project.h"

PatternWay::PatternWay(const RDDrawContext& context, const ContourList& lines) {
  constexpr int steps = 64;  // of a curve
  double passed = 0;
  const auto add = [&](const Vec3f& a, const Vec3f& b) {
    const auto [from, to] = lineOnPage(context, a, b);
    if (passed == 0) starts_.emplace(from.x, from.y);
    chords_.push_back({from, to, passed});
    passed += double(length(to - from));
  };
  for (const ContourRecord& piece : lines) {
    if (piece.flags & ContourRecord::LoopStart) passed = 0;
    if (!piece.isCurve()) {
      for (size_t i = 1; i < piece.count; ++i) add(piece.points[i - 1], piece.points[i]);
      continue;
    }
    Vec3f last = piece.first();
    for (int k = 1; k <= steps; ++k) {
      const Vec3f next = k == steps ? piece.last() : piece.segment().pointAt(float(k) / steps);
      add(last, next);
      last = next;
    }
  }
}

double PatternWay::before(Vec2f place) {
  constexpr float near = 0.1f;
  if (begins(place) || chords_.empty()) return 0;
  // The parts follow each other.
  float least = INFINITY;
  double passed = 0;
  for (size_t k = 0, i = last_; k < chords_.size() && least > near; ++k, i = (i + 1) % chords_.size()) {
    const auto& [a, b, before] = chords_[i];
    const Vec2f way = b - a;
    const float t = std::clamp(dot(place - a, way) / std::max(dot(way, way), 1e-12f), 0.0f, 1.0f);
    const float away = length(a + way * t - place);
    if (away < least) least = away, last_ = i, passed = before + double(t) * double(length(way));
  }
  return passed;
}
