// Triangles per second of outlines that swing in different ways.
#include "kernel/regions/triangulator.h"

#include <benchmark/benchmark.h>

#include <cmath>

namespace {

using Outline = Vec2f (*)(size_t i, size_t n);

Vec2f circle(size_t i, size_t n) {
  const double t = 2 * M_PI * double(i) / double(n);
  return {float(1000 * std::cos(t)), float(1000 * std::sin(t))};
}

// Teeth side by side, or one over the other.
Vec2f combAlongX(size_t i, size_t n) {
  if (i >= n - 2) return {i == n - 2 ? float(n) : 0, -100};
  return {float(i), i % 2 ? 1000.0f : 0.0f};
}
Vec2f combAlongY(size_t i, size_t n) {
  const Vec2f p = combAlongX(i, n);
  return {-p.y, p.x};
}

// Out on one side and back on the other.
Vec2f spiral(size_t i, size_t n) {
  const bool back = i >= n / 2;
  const double t = 200 * M_PI * double(back ? n - 1 - i : i) / double(n / 2), r = 10 + t + (back ? 2 : 0);
  return {float(r * std::cos(t)), float(r * std::sin(t))};
}

void triangulate(benchmark::State& state, Outline outline) {
  const auto n = size_t(state.range(0));
  std::vector<Vec2f> points(n);
  for (size_t i = 0; i < n; ++i) points[i] = outline(i, n);
  std::vector<uint32_t> indices;
  size_t triangles = 0;
  for (auto _ : state) {
    indices.clear();
    Triangulator triangulator(0);
    for (size_t i = 0; i < n; ++i) triangulator.point(points[i].x, points[i].y, uint32_t(i));
    triangulator.closeRing();
    triangles += triangulator.triangulate(indices);
    if (!triangulator.covered()) state.SkipWithError("not covered");
  }
  state.counters["triangles"] = benchmark::Counter(double(triangles), benchmark::Counter::kIsRate);
}
BENCHMARK_CAPTURE(triangulate, circle, circle)->RangeMultiplier(10)->Range(10, 1000000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(triangulate, comb_x, combAlongX)
    ->RangeMultiplier(10)
    ->Range(1000, 1000000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(triangulate, comb_y, combAlongY)
    ->RangeMultiplier(10)
    ->Range(1000, 1000000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(triangulate, spiral, spiral)
    ->RangeMultiplier(10)
    ->Range(1000, 1000000)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
