// The cost of each mapping beside the coordinates that a mesh brings, and how many of its triangles are cut.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "bench/support/allocations.h"
#include "draw/draw_context.h"
#include "fx/texcoords/texcoord_drivers.h"
#include "resources/material.h"

namespace {

// A sphere of 250 x 125 quads, two triangles each.
struct Sphere {
  std::vector<Vec3f> points;
  std::vector<Vec2f> texCoords;
  std::vector<uint16_t> indices;

  Sphere() {
    constexpr uint16_t around = 250, rows = 125;
    for (uint16_t j = 0; j <= rows; ++j)
      for (uint16_t i = 0; i <= around; ++i) {
        const float a = float(i) / around * 6.2831853f, b = (float(j) / rows - 0.5f) * 3.1415927f;
        points.push_back({std::cos(a) * std::cos(b), std::sin(a) * std::cos(b), std::sin(b)});
        texCoords.push_back({float(i) / around, float(j) / rows});
        const auto k = uint16_t(points.size() - 1), above = uint16_t(k + around + 1);
        if (i < around && j < rows)
          indices.insert(indices.end(), {k, uint16_t(k + 1), above, above, uint16_t(k + 1), uint16_t(above + 1)});
      }
  }
};

void mapping(benchmark::State& state) {
  const Sphere sphere;
  RDRenderState view;
  RDDrawContext context;
  MappingRecord record;
  record.kind = uint32_t(state.range(0));
  context.renderState = &view;
  context.textureMapping = &record;
  const FaceSet set{FaceKind::Triangles,
                    sphere.indices.size(),
                    sphere.indices.data(),
                    sphere.points.size(),
                    sphere.points.data(),
                    sphere.points.data(),
                    nullptr,
                    nullptr,
                    sphere.texCoords.data(),
                    TexKind::Coordinates};
  TexCoordDrivers drivers;
  size_t pieces = 0;
  const auto draw = [&] {
    drivers.prepareMeshTexCoords({context, true}, set, [&](const FaceSet& drawn) {
      if (drawn.positions != set.positions) pieces += drawn.indexCount / 3;
    });
  };
  draw();
  state.counters["pieces"] = double(pieces);
  countAllocations(state, draw);
  state.SetItemsProcessed(int64_t(state.iterations() * sphere.indices.size() / 3));
}
BENCHMARK(mapping)->ArgName("kind")->Arg(0)->Arg(2)->Arg(4)->Arg(8)->Arg(16)->Arg(32)->Arg(64)->Arg(128)->Unit(
    benchmark::kMicrosecond);

}  // namespace
