// Triangles of a mesh a second: added each way, and painted again and again without a heap allocation.
#include <random>
#include <vector>

#include "bench/support/allocations.h"
#include "displaylist/element.h"
#include "geometry/meshes/tri_face.h"
#include "tests/support/bound_view.h"

namespace {

enum Way { Fast, General, Quads, Strips };

// A wavy sheet of about n triangles.
struct Sheet {
  int32_t side;
  std::vector<double> points, normals;
  std::vector<int32_t> triangles, quads;
  std::vector<uint32_t> records, ids;
  std::vector<int32_t> twins, vertices, places;

  Sheet(int64_t n, bool wholeNumbers) : side(int32_t(std::sqrt(double(n) / 2))) {
    std::mt19937 random(1);
    const double size = wholeNumbers ? 1 : 1000.0 / side;
    const auto jitter = [&] { return wholeNumbers ? 0 : size * 1e-5 * double(random() % 10000); };
    for (int32_t y = 0; y <= side; ++y)
      for (int32_t x = 0; x <= side; ++x) {
        points.insert(points.end(), {x * size + jitter(), y * size + jitter(), double((x + y) % 3) * size * 0.1});
        normals.insert(normals.end(), {0, 0, 1});
      }
    for (int32_t y = 0; y < side; ++y)
      for (int32_t x = 0; x < side; ++x) {
        const int32_t a = 1 + y * (side + 1) + x, b = a + side + 1;
        triangles.insert(triangles.end(), {a, a + 1, b + 1, b + 1, b, a});
        quads.insert(quads.end(), {a, a + 1, b + 1, b});
      }
    ids.assign(quads.size() / 4, 1);
    for (uint32_t c = 0; c < quads.size(); ++c) {
      records.insert(records.end(), {c / 4, c});
      vertices.push_back(quads[c] - 1);
      // Across the edge to the previous corner: left, below, right, above.
      const auto q = int32_t(c / 4), x = q % side, y = q / side;
      const int32_t twin[] = {x > 0 ? 4 * (q - 1) + 2 : -1, y > 0 ? 4 * (q - side) + 3 : -1,
                              x + 1 < side ? 4 * (q + 1) : -1, y + 1 < side ? 4 * (q + side) + 1 : -1};
      twins.push_back(twin[c % 4]);
    }
    for (int32_t i = 0; i < int32_t(points.size() / 3); ++i) places.push_back(i);
  }

  void add(RDElement* e, Way way) const {
    const int32_t* t = triangles.data();
    if (way == Strips) return addStrips(e);
    if (way == Quads)
      return rd_addIndexPolys(e, 4, int32_t(quads.size()), quads.data(), nullptr, nullptr, points.data(), nullptr,
                              nullptr, nullptr);
    rd_addIndexPolys(e, 3, int32_t(triangles.size()), t, way == Fast ? t : nullptr, nullptr, points.data(),
                     way == Fast ? normals.data() : nullptr, nullptr, nullptr);
  }

 private:
  // One face id for all squares.
  void addStrips(RDElement* e) const {
    const auto n = int32_t(quads.size());
    rd_addFaceTriStrips(e, 0, 0, n, n, records.data(), twins.data(), vertices.data(), places.data(), places.data(),
                        nullptr, points.data(), normals.data(), nullptr, ids.data(), 0);
  }
};

double bytesOf(RDElement* e) {
  double bytes = 0;
  for (RDGeom* g = e->geometry; g; g = g->next) {
    GeomByType as;
    g->classify(as);
    const TriFace& mesh = *as.triFace;
    bytes += sizeof(TriFace) + double(mesh.vertexCount) * (mesh.normals ? 24 : 12);
    for (uint32_t i = 0; i < mesh.groupCount; ++i) bytes += sizeof(TriFaceGroup) + 2.0 * mesh.groups[i].count;
  }
  return bytes;
}

void addMesh(benchmark::State& state) {
  const auto way = Way(state.range(0));
  const Sheet sheet(state.range(1), state.range(2));
  BoundView view(1000, 1000);
  const double triangles = double(sheet.triangles.size()) / 3;
  countAllocations(state, [&] {
    RDElement* e = rd_beginElement(view.cache, 1, nullptr);
    sheet.add(e, way);
    rd_endElement(e);
    state.PauseTiming();
    state.counters["bytes/triangle"] = bytesOf(e) / triangles;
    rd_deleteElement(e);
    state.ResumeTiming();
  });
  state.SetItemsProcessed(int64_t(double(state.iterations()) * triangles));
}
BENCHMARK(addMesh)
    ->ArgNames({"way", "triangles", "whole"})
    ->ArgsProduct({{Fast, General, Quads, Strips}, {18, 100000, 1000000}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

void paintMesh(benchmark::State& state) {
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, 0);
  const Sheet sheet(state.range(0), false);
  view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) { sheet.add(e, Quads); });
  for (int i = 0; i < 2; ++i) rd_paint(view.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * int64_t(sheet.triangles.size() / 3));
}
BENCHMARK(paintMesh)->Arg(200)->Arg(180000)->Unit(benchmark::kMillisecond);

// Closed meshes side by side, of about a million triangles, with or without their edges.
void paintClosedMeshes(benchmark::State& state) {
  const auto side = int32_t(std::sqrt(double(state.range(0)) / 2)), row = side + 1;
  std::vector<double> points, normals;
  std::vector<int32_t> quads;
  for (int32_t y = 0; y <= side; ++y)
    for (int32_t x = 0; x <= side; ++x) {
      const double u = 2 * M_PI * (x % side) / side, v = M_PI * y / side, r = y % side ? std::sin(v) : 0;
      const double n[] = {r * std::cos(u), r * std::sin(u), y == side ? -1 : std::cos(v)};
      normals.insert(normals.end(), n, n + 3);
      for (const double c : n) points.push_back(9 * c);
      const int32_t a = 1 + y * row + x, b = a + row;
      if (y < side && x < side) quads.insert(quads.end(), {a, b, b + 1, a + 1});
    }
  BoundView view(1000, 1000);
  rd_viewSmooth(view.view, 0, uint32_t(state.range(1)));
  const auto count = int32_t(1000000 / state.range(0));
  for (int32_t i = 0; i < count; ++i)
    view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* e) {
      const double moved[] = {1, 0, 0, 10.0 + i % 50 * 20, 0, 1, 0, 10.0 + i / 50 * 20, 0, 0, 1, 0, 0, 0, 0, 1};
      rd_setPlacementTransform(e, moved);
      rd_addIndexPolys(e, 4, int32_t(quads.size()), quads.data(), quads.data(), nullptr, points.data(), normals.data(),
                       nullptr, nullptr);
    });
  for (int i = 0; i < 2; ++i) rd_paint(view.view, 9, nullptr, nullptr, 1);
  countAllocations(state, [&] { rd_paint(view.view, 9, nullptr, nullptr, 1); });
  state.SetItemsProcessed(state.iterations() * count * int64_t(quads.size() / 2));
}
BENCHMARK(paintClosedMeshes)
    ->ArgNames({"triangles", "edges"})
    ->ArgsProduct({{500, 10000}, {0, 1}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
