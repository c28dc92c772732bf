// Regions per second of drawings with many corners, islands and crossings.
#include <benchmark/benchmark.h>

#include <cmath>

#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"

namespace {

void add(RegionTessellator& contours, const std::vector<Vec2f>& points) {
  contours.pendingFlags = ContourRecord::NewLoop;
  contours.addClosedContour(PointArray(points.size(), points.data()));
}

void circle(RegionTessellator& contours, size_t n) {
  std::vector<Vec2f> points(n);
  for (size_t i = 0; i < n; ++i) {
    const double t = 2 * M_PI * double(i) / double(n);
    points[i] = {float(1000 * std::cos(t)), float(1000 * std::sin(t))};
  }
  add(contours, points);
}

void islands(RegionTessellator& contours, size_t n) {
  const auto side = size_t(std::sqrt(double(n)));
  for (size_t i = 0; i < n; ++i) {
    const float x = float(i % side), y = float(i / side);
    add(contours, {{x, y}, {x + 0.7f, y + 0.1f}, {x + 0.6f, y + 0.8f}, {x + 0.1f, y + 0.6f}});
  }
}

// Two hatches of long thin stripes; n is the number of crossings.
void hatches(RegionTessellator& contours, size_t n) {
  const auto lines = size_t(std::sqrt(double(n)) / 2);
  for (size_t i = 0; i < lines; ++i) {
    const float at = float(i) + 0.2f, size = float(lines);
    add(contours, {{at, 0}, {at + 0.5f, 0}, {at + 0.5f, size}, {at, size}});
    add(contours, {{0, at}, {size, at}, {size, at + 0.5f}, {0, at + 0.5f}});
  }
}

// Plates with round holes.
void holes(RegionTessellator& contours, size_t n) {
  const auto side = size_t(std::sqrt(double(n)));
  const float size = float(side);
  add(contours, {{-1, -1}, {size, -1}, {size, size}, {-1, size}});
  const float weights[] = {1, float(M_SQRT1_2), 1, float(M_SQRT1_2), 1, float(M_SQRT1_2), 1, float(M_SQRT1_2), 1};
  for (size_t i = 0; i < n; ++i) {
    const float x = float(i % side), y = float(i / side), r = 0.4f;
    const Vec2f ring[] = {{x + r, y},     {x + r, y + r}, {x, y + r},     {x - r, y + r}, {x - r, y},
                          {x - r, y - r}, {x, y - r},     {x + r, y - r}, {x + r, y}};
    contours.pendingFlags = ContourRecord::NewLoop;
    contours.addPolylineContours(2, PointArray(9, ring), weights);
  }
}

// Long teeth side by side, which slant.
void comb(RegionTessellator& contours, size_t n) {
  std::vector<Vec2f> points;
  for (size_t i = 0; i < n; ++i) {
    const float along = 800 * float(i) / float(n), across = i % 2 ? 500.0f : 10.0f;
    points.push_back({0.8f * along - 0.6f * across, 0.6f * along + 0.8f * across});
  }
  points.push_back({640, 480}), points.push_back({0, 0});
  add(contours, points);
}

void build(benchmark::State& state, void (*fill)(RegionTessellator&, size_t)) {
  RegionTessellator contours;
  fill(contours, size_t(state.range(0)));
  size_t triangles = 0;
  for (auto _ : state) triangles += buildRegion(contours).triangles.size() / 3;
  state.counters["triangles"] = benchmark::Counter(double(triangles), benchmark::Counter::kIsRate);
}
BENCHMARK_CAPTURE(build, circle, circle)->RangeMultiplier(10)->Range(10, 1000000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(build, islands, islands)->RangeMultiplier(10)->Range(100, 10000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(build, hatches, hatches)->RangeMultiplier(10)->Range(1000, 100000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(build, comb, comb)->RangeMultiplier(10)->Range(100, 100000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(build, holes, holes)->RangeMultiplier(10)->Range(1, 10000)->Unit(benchmark::kMicrosecond);

}  // namespace
