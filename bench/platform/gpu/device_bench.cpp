// On Mesa's software driver these times are those of the processor, on a GPU those of its driver.

#include <cstring>
#include <stdexcept>

#include "bench/support/allocations.h"
#include "platform/gpu/gpu.h"

namespace {

using namespace gpu;

constexpr int32_t width = 1920, height = 1080;
constexpr Area all{0, 0, width, height};
struct Point {
  float x, y, z;
};
using Colour = std::array<float, 4>;

constexpr uint32_t vertexCode[] = {
#include "bench/platform/gpu/shaders/shape.vert.inc"
};
constexpr uint32_t pixelCode[] = {
#include "bench/platform/gpu/shaders/shape.frag.inc"
};
constexpr Shader vertex{"shape", vertexCode}, pixel{"material", pixelCode};
constexpr Element elements[] = {{0, 0, Format::RGB32F}};
constexpr Layout layout{sizeof(Point), elements};

struct Scene {
  std::unique_ptr<Device> device = Device::create(adapters(true).at(0));
  TextureRef colour = device->texture({Format::RGBA8, width, height, 1, 0, true});
  TextureRef depth = device->texture({Format::DepthStencil, width, height, 1, 0, true});

  template <class T>
  Slice put(std::span<const T> data) {
    const Slice slice = device->room(data.size_bytes());
    if (!slice.data) throw std::runtime_error("no memory");
    std::memcpy(slice.data, data.data(), data.size_bytes());
    return slice;
  }
  Draw start() {
    Draw draw;
    draw.vertex = &vertex;
    draw.pixel = &pixel;
    draw.layout = &layout;
    draw.targets = {{{{colour.get()}}}, depth.get()};
    draw.viewport = all;
    draw.depth = {.test = true, .write = true};
    const std::array<std::array<uint32_t, 4>, 1> black{};
    device->clear(draw.targets, all, black, 0.0f, uint8_t(0));
    constexpr std::array<Colour, 4> unit{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
    draw.constants[0] = put<Colour>(unit);
    return draw;
  }
};

// Small triangles in rows.
std::vector<Point> triangles(size_t count) {
  std::vector<Point> points;
  constexpr size_t row = 1000;
  const float step = 2.0f / row, down = 2.0f * row / float(count);
  for (size_t i = 0; i < count; ++i) {
    const float x = -1 + step * float(i % row), y = -1 + down * float(i / row), z = float(i % 7) / 8;
    points.insert(points.end(), {{x, y, z}, {x, y + down, z}, {x + step, y, z}});
  }
  return points;
}

// Of steady frames.
template <class Frame>
void countFrames(benchmark::State& state, const Frame& frame) {
  for (int i = 0; i < 10; ++i) frame();
  countAllocations(state, frame);
}

void drawSmallThings(benchmark::State& state) {
  Scene scene;
  const std::vector<Point> points = triangles(10'000);
  countFrames(state, [&] {
    Draw draw = scene.start();
    for (size_t i = 0; i < points.size(); i += 3) {
      const std::array<Colour, 1> colour{{{float(i % 256) / 256, 0, 1, 1}}};
      draw.constants[1] = scene.put<Colour>(colour);
      draw.vertices = scene.put<Point>({&points[i], 3});
      draw.count = 3;
      scene.device->draw(draw);
    }
    scene.device->endFrame();
    scene.device->finish();
  });
}
BENCHMARK(drawSmallThings)->Unit(benchmark::kMillisecond);

void drawAMillionTriangles(benchmark::State& state) {
  Scene scene;
  const std::vector<Point> points = triangles(1'000'000);
  countFrames(state, [&] {
    Draw draw = scene.start();
    draw.vertices = scene.put<Point>(points);
    draw.count = uint32_t(points.size());
    scene.device->draw(draw);
    scene.device->endFrame();
    scene.device->finish();
  });
}
BENCHMARK(drawAMillionTriangles)->Unit(benchmark::kMillisecond);

void readThePicture(benchmark::State& state) {
  Scene scene;
  scene.start();
  std::vector<uint32_t> pixels(size_t(width) * height);
  countAllocations(state, [&] { scene.device->read(*scene.colour, all, pixels.data(), size_t(width) * 4); });
  state.SetBytesProcessed(state.iterations() * int64_t(pixels.size() * 4));
}
BENCHMARK(readThePicture)->Unit(benchmark::kMillisecond);

void makeADevice(benchmark::State& state) {
  const Adapter adapter = adapters(true).at(0);
  for (auto _ : state) benchmark::DoNotOptimize(Device::create(adapter));
}
BENCHMARK(makeADevice)->Unit(benchmark::kMillisecond);

// Of a new device, for which the draw was prepared or not.
void paintAFirstFrame(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    Scene scene;
    if (state.range(0)) scene.device->prepare(scene.start());
    scene.device->finish();
    Draw draw = scene.start();
    draw.vertices = scene.put<Point>(triangles(1));
    draw.count = 3;
    state.ResumeTiming();
    scene.device->draw(draw);
    scene.device->finish();
  }
}
BENCHMARK(paintAFirstFrame)->ArgName("prepared")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
