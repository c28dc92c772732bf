// Whole models as CAD hosts have them: a city of boxes, a plant of pipes, and a terrain in one mesh. The time of what
// shows everything, on one core and on all, and of what shows little of it.

#include <benchmark/benchmark.h>

#include <cmath>
#include <optional>
#include <random>
#include <vector>

#include "bench/support/one_core.h"
#include "rendara.h"

namespace {

enum Kind { City, Plant, Terrain };
enum Shown { Whole, Corner, Speck };  // of the model: all, a ten-thousandth, all of it in a few pixels

class Model {
 public:
  explicit Model(Kind kind) {
    const double size[] = {1600, 1000}, corner[] = {0, 0};
    const float paper[] = {1, 1, 1};
    rd_init(window_, 0);
    view = rd_createView(), cache_ = rd_createCache(1);
    rd_assignDC(view, rdw_dc(window_), size, corner, size, paper);
    rd_viewSmooth(view, 0, 0);
    for (const uint32_t c : {0x4060C0, 0x60A040, 0x80B0A0, 0xC08040, 0x9090D0, 0x30A0D0, 0xB06090, 0x707070})
      looks_.push_back(rd_defineMatSymb(c, c, 1, 0));
    kind == City ? city(100'000) : kind == Plant ? plant(50'000) : terrain(707);
  }
  ~Model() {
    rd_deleteAll();
    rdw_destroy(window_);
  }
  void look(Shown shown) { look(view, shown); }
  void look(RDView* at, Shown shown) const {
    const double part = shown == Whole ? 1 : shown == Corner ? 0.01 : 300, half = width_ * part * 0.55;
    const double middle = (shown == Corner ? 0.503 : 0.5) * width_, away = 2 * width_ + half;
    const double ahead[] = {0, 0.64, -0.768}, up[] = {0, 0.768, 0.64};
    const double eye[] = {middle, middle - away * ahead[1], -away * ahead[2]};
    rd_defineCamera(at, eye, ahead, up, -half, half, -half * 0.625, half * 0.625, away / 100, 2 * away, away, 0);
  }
  void paint() { rd_paintFrame(view, 9, nullptr, nullptr); }

  RDView* view;

 private:
  double upTo(double range) { return range * random_() / double(std::mt19937::max()); }
  template <class Add>
  void element(uint32_t look, Add add) {
    RDElement* const e = rd_beginElement(cache_, ++elements_, nullptr);
    rd_setElemMatSymb(e, looks_[look % looks_.size()]);
    add(e);
    rd_endElement(e);
    rd_assignElementToView(view, e, 0);
  }
  static void box(RDElement* e, double x, double y, double z, double w, double h) {
    double points[8][3];
    for (int i = 0; i < 8; ++i)
      points[i][0] = x + (i & 1) * w, points[i][1] = y + (i >> 1 & 1) * w, points[i][2] = z + (i >> 2) * h;
    static constexpr int32_t faces[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
    rd_addIndexPolys(e, 4, 24, faces, nullptr, nullptr, points[0], nullptr, nullptr, nullptr);
  }
  // Seven houses, two squares and a path, again and again.
  void city(uint32_t count) {
    const auto side = uint32_t(std::sqrt(count));
    width_ = side * 20.0;
    for (uint32_t i = 0; i < count; ++i)
      element(i, [&, x = i % side * 20.0, y = i / side * 20.0](RDElement* e) {
        const double square[] = {x, y, 0.1, x + 18, y, 0.1, x + 18, y + 18, 0.1, x, y + 18, 0.1};
        if (i % 10 < 7) return box(e, x + 2 + upTo(4), y + 2 + upTo(4), 0, 10, 5 + upTo(40));
        i % 10 < 9 ? rd_addShape(e, 4, square, 1) : rd_addLineStrip(e, 3, square);
      });
  }
  // A pipe, a bend, a funnel and a box in each element, ten of them above each other.
  void plant(uint32_t count) {
    static constexpr double x1[] = {1, 0, 0}, y1[] = {0, 1, 0}, z1[] = {0, 0, 1}, down[] = {0, -1, 0};
    const auto side = uint32_t(std::sqrt(count / 10));
    width_ = side * 12.0;
    for (uint32_t i = 0; i < count; ++i)
      element(i, [&, x = i / 10 % side * 12.0, y = i / 10 / side * 12.0, z = i % 10 * 8.0](RDElement* e) {
        const double pipe[2][3] = {{x, y, z}, {x + 8, y, z}}, bend[2][3] = {{x + upTo(5), y, z}, {x, y + 2, z}};
        const double funnel[2][3] = {{x, y + 5, z}, {x, y + 5, z + 6}};
        rd_addCone(e, y1, z1, pipe[0], pipe[1], 0.5, 0.5, 0);
        rd_addTorus(e, x1, z1, bend[0], 0.5, 0.5, down, x1, bend[1], 2, 2, 0, 1.5708, 0);
        rd_addCone(e, x1, y1, funnel[0], funnel[1], 1, 0.6, 1);
        box(e, x + upTo(5), y + 5, z, 3, 2);
      });
  }
  void terrain(int side) {
    width_ = side;
    std::vector<double> points, normals;
    std::vector<int32_t> faces;
    for (int y = 0; y <= side; ++y)
      for (int x = 0; x <= side; ++x) {
        const double u = 0.02 * std::cos(0.02 * x), v = 0.03 * std::cos(0.03 * y),
                     k = 10 / std::hypot(10 * u, 10 * v, 1);
        points.insert(points.end(), {double(x), double(y), 10 * (std::sin(0.02 * x) + std::sin(0.03 * y))});
        normals.insert(normals.end(), {-u * k, -v * k, k / 10});
      }
    for (int y = 0; y < side; ++y)
      for (int x = 0; x < side; ++x) {
        const int a = y * (side + 1) + x + 1, b = a + side + 1;
        faces.insert(faces.end(), {a, a + 1, b + 1, a, b + 1, b});
      }
    element(2, [&](RDElement* e) {
      rd_addIndexedPolys(e, 3, int32_t(faces.size()), faces.data(), faces.data(), nullptr, points.data(),
                         normals.data(), nullptr, nullptr, 0);
    });
  }

  HWND window_ = rdw_create(0, 0, 1600, 1000);
  RDCache* cache_;
  std::vector<const RDMatSymb*> looks_;
  std::mt19937 random_{7};
  uint32_t elements_ = 0;
  double width_ = 0;
};

constexpr const char* kinds[] = {"city", "plant", "terrain"};

void whole(benchmark::State& state) {
  std::optional<OneCore> one;
  if (!state.range(1)) one.emplace();
  Model model{Kind(state.range(0))};
  model.look(Whole);
  state.SetLabel(kinds[state.range(0)]);
  for (auto _ : state) model.paint();
}
BENCHMARK(whole)
    ->ArgNames({"model", "all"})
    ->ArgsProduct({{City, Plant, Terrain}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

void little(benchmark::State& state) {
  Model model{Kind(state.range(0))};
  model.look(Shown(state.range(1)));
  state.SetLabel(kinds[state.range(0)]);
  for (auto _ : state) model.paint();
}
BENCHMARK(little)
    ->ArgNames({"model", "speck"})
    ->ArgsProduct({{City, Plant, Terrain}, {Corner, Speck}})
    ->Unit(benchmark::kMillisecond);

void hiddenLines(benchmark::State& state) {
  Model model{Kind(state.range(0))};
  model.look(Whole);
  rd_viewRasterHLine(model.view, 0, 0);
  state.SetLabel(kinds[state.range(0)]);
  for (auto _ : state) model.paint();
}
BENCHMARK(hiddenLines)->ArgName("model")->DenseRange(City, Terrain)->Unit(benchmark::kMillisecond)->UseRealTime();

void shadowsInCorner(benchmark::State& state) {
  Model model{Kind(state.range(0))};
  model.look(Corner);
  const float dim[] = {0.3f, 0.3f, 0.3f}, bright[] = {0.7f, 0.7f, 0.7f};
  const double sun[] = {0.5, 0.4, -0.8};
  rd_addAmbientLight(model.view, dim), rd_addSolarLight(model.view, bright, sun);
  rd_viewPhong(model.view, 0, 0);
  state.SetLabel(kinds[state.range(0)]);
  for (auto _ : state) model.paint();
}
BENCHMARK(shadowsInCorner)->ArgName("model")->DenseRange(City, Terrain)->Unit(benchmark::kMillisecond);

void exportOfCorner(benchmark::State& state) {
  Model model{Kind(state.range(0))};
  RDView* const page = rd_createView();
  model.look(Corner);
  rd_cloneView(model.view, page);
  const float paper[] = {1, 1, 1};
  rd_assignPlot(page, 1600, 1000, 800, 500, 0, 0, 1, 0, 1, 1600, 1000, paper);
  const auto path = [](int32_t, const uint8_t*, const float*, int32_t) {};
  const auto looks = [](uint32_t, uint32_t, int32_t, uint32_t, int32_t, int32_t) {};
  state.SetLabel(kinds[state.range(0)]);
  for (auto _ : state)
    rd_paintExportPlot2(
        page, 0, path, [] {}, looks, path, path, nullptr, nullptr, nullptr, nullptr, nullptr);
}
BENCHMARK(exportOfCorner)->ArgName("model")->DenseRange(City, Terrain)->Unit(benchmark::kMillisecond);

}  // namespace
