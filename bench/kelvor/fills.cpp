// Pixels: faces of several sizes and kinds, lines and points, on a full-HD target.
#include <benchmark/benchmark.h>

#include <array>
#include <optional>
#include <random>

#include "bench/support/allocations.h"
#include "bench/support/one_core.h"
#include "kelvor/raster/fill.h"
#include "kelvor/raster/selection.h"
#include "tests/kelvor/painter.h"

namespace {

enum Kind { Opaque, Blended, Lit, Textured };
enum View { Parallel, Perspective, NearTheEye };

struct Scene : Painter {
  LightRecord light;
  RenderMaterial material;
  TextureRecord texture;
  std::vector<uint8_t> texels = std::vector<uint8_t>(64 * 64 * 4, 200);

  explicit Scene(bool floats = false) : Painter(1920, 1080) {
    if (floats) useFloats();
    light.kind = LightKind::Directional, light.viewDirection = {0.2f, 0, -0.9f}, std::fill_n(light.colour, 3, 1.0f);
    texture.width = texture.height = texture.storageWidth = texture.storageHeight = 64;
    texture.bytesPerTexel = 4, texture.levelCount = 1, texture.levels[0] = texels.data();
    kelvor->depthTestAlways();
  }
  void use(Kind kind) {
    if (kind == Blended) kelvor->look().blends = true, setColor(1, 0, 0, 0.5f);
    if (kind == Lit) lightUp(*kelvor, &material, &light);
    if (kind == Textured) useTexture(*kelvor, &texture, 0);
  }
};

// Triangles in boxes of this size, all in one call.
void faces(benchmark::State& state) {
  const auto size = float(state.range(0));
  const int triangles = size > 10 ? 1000 : 10000;
  const auto kind = Kind(state.range(1));
  const auto view = View(state.range(2));
  Scene s(state.range(3));
  if (view != Parallel) s.perspective(960, 540, 1e-3f, 100);
  s.use(kind);
  std::mt19937 random(1);
  std::vector<Vec3f> points, normals;
  std::vector<Vec2f> uvs;
  std::vector<uint16_t> indices;
  for (int i = 0; i < triangles; ++i) {
    const float x = float(random() % uint32_t(1919 - size)), y = float(random() % uint32_t(1079 - size));
    for (const Vec2f& c : {Vec2f{0, 0}, {size, size * 0.3f}, {size * 0.4f, size}}) {
      const Vec3f p{x + c.x, y + c.y, -0.5f};
      const float z = view == NearTheEye && c.x == 0 ? 0.0015f : 1;
      points.push_back(view == Parallel ? p : Vec3f{(p.x - 960) * z, (540 - p.y) * z, -z});
      normals.push_back({0, 0, 1}), uvs.push_back({c.x / 64, c.y / 64}), indices.push_back(uint16_t(indices.size()));
    }
  }
  const auto draw = [&] {
    s.kelvor->setVertexArrays(points.size(), points.data(), normals.data(), nullptr, uvs.data());
    s.kelvor->drawIndexed(3, indices.size(), indices.data());
  };
  draw();
  countAllocations(state, draw);
  state.SetItemsProcessed(state.iterations() * triangles);
}
BENCHMARK(faces)
    ->ArgNames({"box", "kind", "view", "floats"})
    ->ArgsProduct({{4, 10, 40, 300}, {Opaque, Blended, Lit, Textured}, {Parallel, Perspective, NearTheEye}, {0, 1}})
    ->UseRealTime();

// The routines alone: one column after the other, and as this processor does it.
void columns(benchmark::State& state) {
  using namespace kelvor;
  constexpr int width = 1920, height = 1080;
  const auto size = float(state.range(0));
  const auto kind = Kind(state.range(1));
  const Features f{.target = Target::Word,
                   .colour = kind == Lit ? Colour::Vertex : Colour::Flat,
                   .blend = kind == Blended,
                   .depthWrite = true};
  std::vector<float> depth(size_t(width) * height);
  std::vector<uint32_t> word(depth.size());
  KelvorDrawState s;
  s.target = {width, height, depth.data(), nullptr, word.data(), nullptr, nullptr};
  s.clip = {0, 0, width, height};
  s.depthTestOffset = 258, s.sourceTerms = {127, 0, 0, 127}, s.destFactors = {0.5f, 0.5f, 0.5f, 0.5f};
  std::mt19937 random(1);
  std::vector<kelvor::Shape> shapes;
  for (int i = 0; i < 1000; ++i) {
    const auto x = float(random() % uint32_t(width - size)), y = float(random() % uint32_t(height - size));
    Corner corners[3] = {};
    for (int k = 0; k < 3; ++k) {
      Corner& c = corners[k];
      c.x = x + size * std::array{0.0f, 1.0f, 0.4f}[size_t(k)], c.y = y + size * 0.35f * float(k);
      c.z = 0.5f + 0.1f * float(k);
      std::fill_n(c.diffuse, 3, c.z);
    }
    shapes.push_back(face(corners, 3, s.clip));
  }
  const Fill fill = state.range(2) ? faceFill(Road::Screen, f, s.target, Lanes::Most) : screenFaces[number(f)];
  for (auto _ : state)
    for (const kelvor::Shape& shape : shapes) fill(s, shape);
  state.SetItemsProcessed(state.iterations() * int64_t(shapes.size()));
}
BENCHMARK(columns)
    ->ArgNames({"box", "kind", "fastest"})
    ->ArgsProduct({{4, 10, 40, 300}, {Opaque, Blended, Lit}, {0, 1}});

// One lit wall of quads in perspective that fills the view, and small boxes before it, on one core and on all.
void scene(benchmark::State& state) {
  std::optional<OneCore> one;
  if (!state.range(0)) one.emplace();
  Scene s;
  s.perspective(0.96f, 0.54f, 0.1f, 100);
  s.use(Lit);
  std::vector<Vec3f> points, normals;
  std::vector<uint16_t> indices;
  std::mt19937 random(1);
  const auto quad = [&](Vec3f at, float size, float slope) {
    for (const uint16_t i : {0, 1, 2, 3}) indices.push_back(uint16_t(points.size() + i));
    for (const Vec2f& c : {Vec2f{0, 0}, {1, 0}, {1, 1}, {0, 1}})
      points.push_back(at + Vec3f{c.x * size, c.y * size, c.x * slope}), normals.push_back({slope, 0, 1});
  };
  for (int y = -8; y < 8; ++y)
    for (int x = -8; x < 8; ++x) quad({float(x), float(y), -8}, 1, 0);
  for (int i = 0; i < 8000; ++i)
    quad({float(random() % 8000) / 1000 - 4, float(random() % 4000) / 1000 - 2, -4 - float(random() % 3000) / 1000},
         0.1f, 0.05f);
  const auto draw = [&] {
    s.kelvor->setVertexArrays(points.size(), points.data(), normals.data());
    s.kelvor->drawIndexed(4, indices.size(), indices.data());
  };
  for (auto _ : state) draw();
}
BENCHMARK(scene)->ArgName("all")->Arg(0)->Arg(1)->UseRealTime();

enum Style { Solid, Dashed, Smoothed, Coloured, AsFaces };  // the last: faces of the lines' area

// Segments of this length and width, a thousand a call.
void lines(benchmark::State& state) {
  const auto length = float(state.range(0));
  const int width = int(state.range(1));
  const auto style = Style(state.range(2));
  Scene s(state.range(3));
  s.setColor(0, 0, 0), s.kelvor->look().width = width;
  if (style == Dashed) s.kelvor->look().style = 0xFF00FF00;
  s.kelvor->look().smoothing = Look::Smoothing(style == Smoothed);
  std::mt19937 random(1);
  std::vector<Vec3f> points;
  for (int i = 0; i < 1000; ++i) {
    const Vec3f p{20 + float(random() % 1200), 20 + float(random() % 600), -0.5f};
    points.push_back(p), points.push_back(p + Vec3f{length * 0.8f, length * 0.6f, 0});
  }
  const std::vector<Vec3f> colours(points.size(), {1, 0.5f, 0});
  std::vector<Vec3f> corners;
  std::vector<uint16_t> quads;
  const Vec3f half = Vec3f{-0.6f, 0.8f, 0} * (float(width) / 2);
  for (size_t i = 0; i < points.size(); i += 2) {
    corners.insert(corners.end(), {points[i] + half, points[i + 1] + half, points[i + 1] - half, points[i] - half});
    for (size_t k = 0; k < 4; ++k) quads.push_back(uint16_t(2 * i + k));
  }
  const auto draw = [&] {
    if (style == AsFaces) {
      s.kelvor->setVertexArrays(corners.size(), corners.data());
      return s.kelvor->drawIndexed(4, quads.size(), quads.data());
    }
    s.kelvor->setVertexArrays(points.size(), points.data(), nullptr, style == Coloured ? colours.data() : nullptr);
    s.kelvor->drawLineStrings(0x100);
  };
  draw();
  countAllocations(state, draw);
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(lines)
    ->ArgNames({"length", "width", "style", "floats"})
    ->ArgsProduct({{3, 400}, {1, 6}, {Solid, Dashed, Smoothed, Coloured}, {0}})
    ->ArgsProduct({{400}, {1, 6}, {Solid, Dashed, Smoothed, Coloured}, {1}})
    ->ArgsProduct({{3, 400}, {6}, {AsFaces}, {0}})
    ->UseRealTime();

void points(benchmark::State& state) {
  Scene s;
  s.kelvor->look().width = int(state.range(0));
  std::vector<Vec3f> places;
  for (int i = 0; i < 1000; ++i) places.push_back({float(i * 37 % 1900), float(i), -0.5f});
  for (auto _ : state) s.kelvor->setVertexArrays(places.size(), places.data()), s.kelvor->drawPoints();
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(points)->ArgName("size")->Arg(1)->Arg(5);

}  // namespace
