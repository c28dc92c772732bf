// The cost of draws, vertices and light, and the heap allocations of a steady frame.
#include <benchmark/benchmark.h>

#include "bench/support/allocations.h"
#include "tests/kelvor/painter.h"

namespace {

struct Scene : Painter {
  LightRecord light;
  RenderMaterial material;
  Scene() : Painter(640, 480) {
    light.kind = LightKind::Directional, light.viewDirection = {0.2f, 0, -0.9f}, std::fill_n(light.colour, 3, 1.0f);
  }
};

void smallTriangle(benchmark::State& state) {
  Scene s;
  const Vec3f corners[] = {{10, 10, 0}, {14, 10, 0}, {10, 14, 0}};
  const uint16_t indices[] = {0, 1, 2};
  const auto draw = [&] { s.kelvor->setVertexArrays(3, corners), s.kelvor->drawIndexed(3, 3, indices); };
  draw();
  countAllocations(state, draw);
}
BENCHMARK(smallTriangle);

void shortLine(benchmark::State& state) {
  Scene s;
  const Vec3f ends[] = {{10, 10, 0}, {14, 12, 0}};
  const auto draw = [&] { s.kelvor->setVertexArrays(2, ends), s.kelvor->drawLineStrings(0); };
  draw();
  countAllocations(state, draw);
}
BENCHMARK(shortLine);

// Loading projects; the argument tells whether the element is known to lie in the view.
void projection(benchmark::State& state) {
  Scene s;
  if (state.range(1)) s.perspective(1, 0.75f, 0.1f, 100);
  s.context.insideView = state.range(0);
  std::vector<Vec3f> points;
  for (int i = 0; i < 10000; ++i)
    points.push_back(state.range(1) ? Vec3f{float(i % 100) / 100, float(i) / 20000, -2}
                                    : Vec3f{float(i % 600), float(i) / 25, 0});
  for (auto _ : state) s.kelvor->setVertexArrays(points.size(), points.data());
  state.SetItemsProcessed(state.iterations() * int64_t(points.size()));
}
BENCHMARK(projection)->ArgNames({"inside", "perspective"})->ArgsProduct({{0, 1}, {0, 1}});

// A mesh of small lit triangles that share their vertices.
void litMesh(benchmark::State& state) {
  Scene s;
  constexpr int n = 100;
  std::vector<Vec3f> points, normals;
  std::vector<uint16_t> indices;
  for (int y = 0; y < n; ++y)
    for (int x = 0; x < n; ++x) {
      points.push_back({float(x) * 2, float(y) * 2, 0}), normals.push_back({0, 0, 1});
      if (x + 1 < n && y + 1 < n)
        for (const int i : {0, 1, n + 1, n + 1, n, 0}) indices.push_back(uint16_t(y * n + x + i));
    }
  const auto draw = [&] {
    s.kelvor->setVertexArrays(points.size(), points.data(), normals.data());
    s.kelvor->drawIndexed(3, indices.size(), indices.data());
  };
  if (state.range(0)) lightUp(*s.kelvor, &s.material, &s.light);
  draw();
  countAllocations(state, draw);
  state.SetItemsProcessed(state.iterations() * int64_t(indices.size() / 3));
}
BENCHMARK(litMesh)->ArgName("lit")->Arg(0)->Arg(1);

}  // namespace
