// Triangles per second through clips of few and many pieces, beside the direct road.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "display/clip_compile.h"
#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

namespace {

// Takes what it gets.
class Sink : public RDFX {
 public:
  size_t indices = 0;
  void attach(RDDrawContext*, int32_t) override {}
  void detach() override {}
  void updateViewTolerances() override {}
  void setTransformPoints(bool) override {}
  void setTexture(TextureRecord*, Role) override {}
  void setLineState(bool) override {}
  void setSoftRims(bool) override {}
  void setMeshFlag(bool) override {}
  void setShadingParams(bool, bool) override {}
  void setOutlineMode(bool) override {}
  void setSideFlag(bool) override {}
  bool setDeferPolygons(bool) override { return false; }
  void points(const PointArray&, const uint8_t*) override {}
  void lines(const LineSet&) override {}
  void faces(const FaceSet&) override {}
  void mesh(const MeshView& mesh) override {
    for (size_t i = 0; i < mesh.groupCount; ++i) indices += mesh.groups[i].count;
  }
  void ellipse(const EllipseSet&) override {}
  void filledEllipse(const EllipseSet&) override {}
};

constexpr int side = 70;  // cells of the mesh

struct Setting {
  RDRenderState view;
  RDDrawContext context;
  Sink fx;
  DisplayContext display{context};
  PlaneSetPool pool;
  std::vector<Vec3f> positions;
  std::vector<uint16_t> triangles;
  TriFaceGroup group;

  Setting() {
    context.renderState = &view;
    context.fx = &fx;
    view.def.xMin = view.def.yMin = -50;
    view.def.xMax = view.def.yMax = 50;
    view.def.near = -100;
    view.def.far = 100;
    for (int i = 0; i < 3; ++i) view.def.rows[i][i] = 1;
    view.pixelsPerUnit[0] = view.pixelsPerUnit[1] = 10;
    for (int i = 0; i <= side; ++i)
      for (int j = 0; j <= side; ++j)
        positions.push_back({float(i) * 90 / side - 45, float(j) * 90 / side - 45, std::sin(float(i * j))});
    for (int i = 0; i < side; ++i) {
      for (int j = 0; j < side; ++j) {
        const auto at = [&](int k, int l) { return uint16_t((i + k) * (side + 1) + j + l); };
        triangles.insert(triangles.end(), {at(0, 0), at(1, 0), at(1, 1), at(0, 0), at(1, 1), at(0, 1)});
      }
    }
    group = {TriFaceGroup::Triangles, uint16_t(triangles.size()), triangles.data(), 0, uint32_t(positions.size() - 1)};
  }
  // Tiles with gaps over the view, n in each direction; tilted ones make the region solid.
  void clip(int n, bool tilted) {
    PlaneSet *head = nullptr, **end = &head;
    const double size = 100.0 / n;
    for (int i = 0; i < n * n; ++i) {
      const double x = -50 + i % n * size, y = -50 + i / n * size;
      const Vec3d normals[] = {{1, 0, tilted ? 0.01 : 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}};
      const double distances[] = {x, -(x + 0.9 * size), y, -(y + 0.9 * size)};
      for (int k = 0; k < 4; ++k) {
        PlaneSet* plane = pool.take();
        plane->normal = normalized(normals[k]);
        plane->point = plane->normal * distances[k];
        plane->pieceId = uint32_t(i);
        *end = plane;
        end = &plane->next;
      }
    }
    display.buildPaintClip(head);
    display.clipMode = 0x10000000;
  }
};

void draw(benchmark::State& state, Setting& setting) {
  for (auto _ : state) {
    setting.display.loadMeshVertices(setting.positions.size(), setting.positions.data(), nullptr, nullptr, nullptr);
    setting.display.drawPolygons(false, true, 1, &setting.group);
  }
  benchmark::DoNotOptimize(setting.fx.indices);
  state.SetItemsProcessed(state.iterations() * int64_t(setting.triangles.size() / 3));
}

// Pieces in each direction.
void flatClip(benchmark::State& state) {
  Setting setting;
  setting.clip(int(state.range(0)), false);
  draw(state, setting);
}
void solidClip(benchmark::State& state) {
  Setting setting;
  setting.clip(int(state.range(0)), true);
  draw(state, setting);
}
BENCHMARK(flatClip)->Arg(1)->Arg(3)->Arg(8)->Arg(32);
BENCHMARK(solidClip)->Arg(1)->Arg(3)->Arg(8)->Arg(32);

// What the direct road costs at least: the transformation of the points.
void direct(benchmark::State& state) {
  Setting setting;
  std::vector<Vec3f> out(setting.positions.size());
  const MeshView mesh{.groupCount = 1, .groups = &setting.group, .positions = out.data()};
  for (auto _ : state) {
    const Placement& placement = setting.context.placement;
    for (size_t i = 0; i < out.size(); ++i) out[i] = placement.toView(setting.positions[i]);
    setting.fx.mesh(mesh);
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * int64_t(setting.triangles.size() / 3));
}
BENCHMARK(direct);

// Compiling a clip for a view and finding its visible region.
void region(benchmark::State& state) {
  Setting setting;
  setting.clip(int(state.range(0)), state.range(1) != 0);
  for (auto _ : state) {
    setting.display.releaseRangeRecords();
    benchmark::DoNotOptimize(setting.display.setupViewVolume());
  }
}
BENCHMARK(region)->Args({1, 0})->Args({8, 0})->Args({32, 0})->Args({1, 1})->Args({8, 1})->Args({32, 1});

}  // namespace
