#include "geometry/shapes/text/glyph_loops.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "geometry/shapes/region.h"
#include "kernel/splines/bezier.h"

namespace {

constexpr float mostSteps = 1000;  // of a curve

void close(GlyphShape::Loops& loops) {
  const auto end = uint32_t(loops.points.size());
  if (end > (loops.ends.empty() ? 0 : loops.ends.back())) loops.ends.push_back(end);
}

// How many equal steps of its parameter a curve takes to stay that near to its chords. Weights pull points together.
int stepsFor(const BezierSeg& curve, float tolerance) {
  float bend = 0;
  for (size_t i = 2; i <= curve.degree; ++i) {
    const Vec3f d = curve.points[i] - curve.points[i - 1] * 2.0f + curve.points[i - 2];
    bend = std::max(bend, std::hypot(d.x, d.y));
  }
  if (curve.weights) {
    const auto [least, most] = std::minmax_element(curve.weights, curve.weights + curve.degree + 1);
    bend *= *least > 0 ? *most / *least : mostSteps;
  }
  const auto degree = float(curve.degree);
  const float steps = std::ceil(std::sqrt(degree * (degree - 1) / 8 * bend / tolerance));
  return steps < mostSteps ? std::max(int(steps), 1) : int(mostSteps);
}

void cut(GlyphShape::Loops& loops, const GlyphSide& side) {
  GlyphShape::Loops kept;
  size_t i = 0;
  for (const uint32_t end : loops.ends) {
    Vec2f from = loops.points[end - 1];
    float before = side.distance(from);
    for (; i < end; ++i) {
      const Vec2f to = loops.points[i];
      const float here = side.distance(to);
      if ((before < 0) != (here < 0)) kept.points.push_back(from + (to - from) * (before / (before - here)));
      if (!(here < 0)) kept.points.push_back(to);
      from = to, before = here;
    }
    close(kept);
  }
  loops = std::move(kept);
}

}  // namespace

void addLoops(const Region& region, float tolerance, GlyphShape::Loops& out) {
  const PointArray points = region.points.first(region.count);
  Vec2f last;
  for (const CurvePiece& piece : region.pieces) {
    const size_t count = piece.count(), begin = size_t(piece.firstPoint);
    const auto at = [&](size_t i) {
      const Vec3f p = to<float>(points[begin + i]);
      return Vec2f{p.x, p.y};
    };
    if (piece.word & CurvePiece::NewLoop || out.points.empty() || at(0) != last)
      close(out), out.points.push_back(at(0));
    if (piece.word & CurvePiece::Straight || count < 3 || count > maxBezierDegree + 1) {
      for (size_t i = 1; i < count; ++i) out.points.push_back(at(i));
    } else {
      std::array<Vec3f, maxBezierDegree + 1> corners;
      for (size_t i = 0; i < count; ++i) corners[i] = to<float>(points[begin + i]);
      const float* const weights = piece.firstWeight < 0 ? nullptr : region.weights.data() + piece.firstWeight;
      const BezierSeg curve{count - 1, corners.data(), weights};
      const int steps = stepsFor(curve, tolerance);
      for (int i = 1; i < steps; ++i) {
        const Vec3f p = curve.pointAt(float(i) / float(steps));
        out.points.push_back({p.x, p.y});
      }
      out.points.push_back(at(count - 1));
    }
    last = out.points.back();
  }
  close(out);
}

void CutGlyph::addPart(std::span<const GlyphSide> sides) {
  const Vec2f a = whole_.low, b = whole_.high;
  Loops box{{a, {b.x, a.y}, b, {a.x, b.y}}, {4}};
  for (const GlyphSide& side : sides) cut(box, side);
  if (box.points.empty()) return;
  if (parts_.empty()) low = high = box.points[0];
  for (const Vec2f p : box.points) {
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  parts_.emplace_back(sides.begin(), sides.end());
  corners_.insert(corners_.end(), box.points.begin(), box.points.end());
  hull = corners_;
}

void CutGlyph::makeLoops(float pixels, Loops& out) const {
  for (const std::vector<GlyphSide>& sides : parts_) {
    Loops part = *whole_.loops(pixels);
    for (const GlyphSide& side : sides) cut(part, side);
    const auto first = uint32_t(out.points.size());
    out.points.insert(out.points.end(), part.points.begin(), part.points.end());
    for (const uint32_t end : part.ends) out.ends.push_back(first + end);
  }
}
