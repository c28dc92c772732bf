// The cost of the effects layer beside the paint it leads to, and of finding silhouettes.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "base/restore.h"
#include "bench/support/allocations.h"
#include "draw/rdfx.h"
#include "fx/silhouette.h"
#include "paint/placement.h"
#include "rendara.h"
#include "resources/light.h"
#include "view/view.h"

namespace {

// An open frame of 1000 x 1000 pixels, in which the effects object draws.
struct Frame {
  HWND window = rdw_create(0, 0, 1000, 1000);
  RDView* view;
  RDFX* fx;

  Frame() {
    rd_init(window, 0);
    view = rd_createView();
    const double size[] = {1000, 1000}, corner[] = {0, 0};
    const float paper[] = {1, 1, 1};
    rd_assignDC(view, rdw_dc(window), size, corner, size, paper);
    rd_viewWireframe(view, 0, 0);
    rdi_beginPaint(view, 9, nullptr, nullptr, 1);
    RDDrawContext& context = view->drawContext;
    context.symbology = rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0);
    context.setDrawSymbology();
    setIdentityPlacement(context);
    fx = context.fx;
    fx->setTransformPoints(true);
  }
  ~Frame() {
    rdi_endPaint(view);
    rd_deleteView(view);
    rdw_destroy(window);
  }

  // Draws with the back end, or without it: then only this layer's work is left.
  template <class Draw>
  void run(benchmark::State& state, size_t count, Draw draw) {
    RDKelvor*& kelvor = view->drawContext.softTarget;
    RDKelvor* const own = kelvor;
    if (!state.range(0)) kelvor = nullptr;
    draw();
    countAllocations(state, draw);
    state.SetItemsProcessed(int64_t(state.iterations() * count));
    kelvor = own;
  }
};

// A wavy sheet of side x side quads, two triangles each, in groups that 16 bits can number.
struct Sheet {
  std::vector<Vec3f> positions, normals;
  std::vector<uint16_t> indices;  // of a full group
  std::vector<TriFaceGroup> groups;

  explicit Sheet(size_t side) {
    const size_t row = side + 1, most = 65535 / row - 1;
    for (size_t y = 0; y <= side; ++y)
      for (size_t x = 0; x <= side; ++x) {
        const float k = 1000.0f / float(side);
        positions.push_back({float(x) * k, float(y) * k, 20 * std::sin(float(x + y) * k / 20)});
        normals.push_back({0, 0, 1});
      }
    for (size_t y = 0; y < std::min(most, side); ++y)
      for (size_t x = 0; x < side; ++x) {
        const auto i = uint16_t(y * row + x), above = uint16_t(i + row);
        indices.insert(indices.end(), {i, uint16_t(i + 1), above, above, uint16_t(i + 1), uint16_t(above + 1)});
      }
    // The index count of a group has 16 bits too.
    const size_t rows = std::max(size_t(1), std::min(most, 65535 / (6 * side)));
    for (size_t y = 0; y < side; y += rows) {
      const size_t n = std::min(rows, side - y);
      groups.push_back({TriFaceGroup::Triangles, uint16_t(n * side * 6), indices.data(), uint32_t(y * row),
                        uint32_t((y + n + 1) * row - 1)});
    }
  }
};

void mesh(benchmark::State& state) {
  const Sheet sheet(707);  // a million triangles
  Frame frame;
  frame.run(state, 1000000, [&] {
    frame.fx->mesh(
        {true, true, sheet.groups.size(), sheet.groups.data(), sheet.positions.data(), sheet.normals.data()});
  });
}
BENCHMARK(mesh)->ArgName("painted")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// The same sheet in a view that shows edges: without any, with those of its border, and with contours.
void shownEdges(benchmark::State& state) {
  const Sheet sheet(707);
  std::vector<TriFaceGroup> groups = sheet.groups;
  std::vector<uint16_t> border;
  for (uint16_t i = 0; i < 707; ++i) border.insert(border.end(), {i, uint16_t(i + 1)});
  groups.push_back({TriFaceGroup::Pairs, uint16_t(border.size()), border.data(), 0, 707});
  Frame frame;
  RDDrawContext& context = frame.view->drawContext;
  context.renderState->wireframeDisplay = 0;
  context.renderState->edge.silhouettes = state.range(0) == 2;
  const bool edges = state.range(0) != 0;
  const auto draw = [&] {
    frame.fx->setShadingParams(edges, true);
    frame.fx->mesh({edges, true, groups.size(), groups.data(), sheet.positions.data(), sheet.normals.data()});
  };
  draw();
  countAllocations(state, draw);
  state.SetItemsProcessed(state.iterations() * 1000000);
}
BENCHMARK(shownEdges)->ArgName("edges")->DenseRange(0, 2)->Unit(benchmark::kMillisecond);

void smallCones(benchmark::State& state) {
  Frame frame;
  const bool edges = state.range(0) != 0;
  const auto draw = [&] {
    frame.fx->setTransformPoints(false);
    for (int i = 0; i < 100000; ++i) {
      const Vec3f foot{float(i % 997), -float(i % 991), 0};
      const Ring normals{{0, 0.5f, 0}, {1, 0, 0}, {0, 0, 1}, 8};
      ConeSet set;
      set.edges = edges, set.caps[0] = true;
      set.rings[0] = {foot, {4, 0, 0}, {0, 0, 4}, 8}, set.rings[1] = {foot + Vec3f{0, 9, 0}, {}, {}};
      set.normals = &normals;
      frame.fx->cone(set);
    }
  };
  draw();
  countAllocations(state, draw);
  state.SetItemsProcessed(state.iterations() * 100000);
}
BENCHMARK(smallCones)->ArgName("edges")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void smallElements(benchmark::State& state) {
  const Vec3f fan[] = {{0, 0, 0},  {5, 0, 0},   {4, 3, 0},   {2, 5, 0},  {0, 5, 0}, {-3, 4, 0},
                       {-5, 1, 0}, {-4, -3, 0}, {-1, -5, 0}, {2, -5, 0}, {5, -2, 0}};
  const uint16_t indices[] = {0, 1, 2, 0, 2, 3, 0, 3, 4, 0, 4, 5,  0, 5,  6,
                              0, 6, 7, 0, 7, 8, 0, 8, 9, 0, 9, 10, 0, 10, 1};
  Frame frame;
  frame.run(state, 1000000, [&] {
    Vec3d& place = frame.view->drawContext.placement.originView;
    const Restore keep(place);
    for (int i = 0; i < 100000; ++i) {
      place = keep.saved() + Vec3d{double(i % 997), -double(i % 991), 0};
      frame.fx->faces({FaceKind::Triangles, 30, indices, 11, fan});
    }
  });
}
BENCHMARK(smallElements)->ArgName("painted")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void segments(benchmark::State& state) {
  std::vector<Vec3d> points;
  for (int i = 0; i <= 1000000; ++i)  // some 7 pixels long
    points.push_back({500 + 499 * std::sin(i * 0.013), 500 + 499 * std::cos(i * 0.009), 0});
  Frame frame;
  frame.run(state, 1000000, [&] {
    for (size_t first = 0; first < 1000000; first += 20) frame.fx->lines({0, {21, &points[first]}});
  });
}
BENCHMARK(segments)->ArgName("painted")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Volumes of a sheet that shades itself, and of 10,000 boxes.
void shadowVolumes(benchmark::State& state) {
  const Sheet sheet(707);
  const uint16_t sides[] = {0, 2, 3, 1, 4, 5, 7, 6, 0, 1, 5, 4, 2, 6, 7, 3, 0, 4, 6, 2, 1, 3, 7, 5};
  const TriFaceGroup boxSides = {TriFaceGroup::Quads, 24, const_cast<uint16_t*>(sides), 0, 7};
  const bool boxes = state.range(1) != 0;
  Frame frame;
  LightRecord light;
  light.kind = LightKind::Directional, light.viewDirection = normalized(Vec3f{1, 0.7f, -0.3f});
  frame.fx->shadowVolumePass(&light);
  frame.run(state, boxes ? 60000 : 1000000, [&] {
    if (!boxes)
      return frame.fx->mesh(
          {true, true, sheet.groups.size(), sheet.groups.data(), sheet.positions.data(), sheet.normals.data()});
    for (int i = 0; i < 10000; ++i) {
      Vec3f corners[8];
      for (int k = 0; k < 8; ++k)
        corners[k] = {float(10 * (i % 100) + 5 * (k & 1)), float(i / 100 * 10 + 5 * (k >> 1 & 1)),
                      -5.0f * float(k >> 2)};
      frame.fx->mesh({false, true, 1, &boxSides, corners});
    }
  });
  frame.fx->endShadows();
}
BENCHMARK(shadowVolumes)->ArgNames({"painted", "boxes"})->ArgsProduct({{0, 1}, {0, 1}})->Unit(benchmark::kMillisecond);

void silhouettes(benchmark::State& state) {
  const Sheet sheet(size_t(std::sqrt(double(state.range(0)) / 2)));
  EdgeHash<HalfEdge> edges;
  size_t found = 0;
  const auto add = [&](const Vec3f&, const Vec3f&, WholeEdge) { ++found; };
  size_t faces = 0;
  for (auto _ : state) {
    SilhouetteFinder finder(edges, false, add);
    for (const TriFaceGroup& group : sheet.groups) {
      for (size_t k = 0; k < group.count; k += 3)
        finder.face(group.indices + k, 3, &sheet.positions[group.firstVertex]);
      faces += group.count / 3u;
    }
  }
  benchmark::DoNotOptimize(found);
  state.SetItemsProcessed(int64_t(faces));
}
BENCHMARK(silhouettes)->ArgName("faces")->RangeMultiplier(10)->Range(10000, 1000000)->Unit(benchmark::kMillisecond);

}  // namespace
