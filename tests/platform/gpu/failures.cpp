#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <thread>

#include "platform/gpu/families.h"
#include "tests/platform/gpu/fixture.h"

namespace gpu {
namespace {

class GpuFailures : public GpuTest {
 protected:
  void startAgain() { start(adapters(true).back()); }
};

TEST_F(GpuFailures, OnceLostNothingWorksButTheNextDeviceDoes) {
  for (const Loss reason : {Loss::Hung, Loss::Removed, Loss::Reset, Loss::DriverError, Loss::OutOfMemory}) {
    const Draw draw = shape(rectangle(-1, -1, 1, 1, red));
    EXPECT_TRUE(device->draw(draw));
    const TextureRef other = target(Format::RGBA8);
    device->lose(reason);
    EXPECT_EQ(device->loss(), reason);
    uint32_t pixel = 0;
    EXPECT_FALSE(device->texture({Format::R8, 1, 1}));
    EXPECT_FALSE(device->room(1).data);
    EXPECT_FALSE(device->write(*colour, {0, 0, 1, 1}, &pixel, 4));
    EXPECT_FALSE(device->read(*colour, {0, 0, 1, 1}, &pixel, 4));
    EXPECT_FALSE(device->copy(*colour, 0, 0, *other, whole));
    EXPECT_FALSE(device->clear(targets(), whole, {}, 0.0f));
    EXPECT_FALSE(device->draw(draw));
    EXPECT_FALSE(device->prepare(shapePixel));
    EXPECT_FALSE(device->startWork());
    device->flush();
    device->endFrame();
    EXPECT_FALSE(device->finish());
    EXPECT_EQ(device->loss(), reason);
    startAgain();
    expectPicture();
  }
}

TEST_F(GpuFailures, OneCallFailsAndTheNextIsGood) {
  device->fail(Call::Texture, 1);
  EXPECT_TRUE(target(Format::R8));
  EXPECT_FALSE(target(Format::R8));
  EXPECT_TRUE(target(Format::R8));

  device->fail(Call::Memory);
  EXPECT_FALSE(device->room(4).data);
  EXPECT_TRUE(device->room(4).data);

  device->fail(Call::Read);
  uint32_t pixel = 0;
  EXPECT_FALSE(device->read(*colour, {0, 0, 1, 1}, &pixel, 4));
  EXPECT_TRUE(device->read(*colour, {0, 0, 1, 1}, &pixel, 4));

  device->fail(Call::Shader, 0, shapePixel.name);
  EXPECT_TRUE(device->prepare(shapeVertex));
  EXPECT_FALSE(device->draw(shape(rectangle(-1, -1, 1, 1, red))));
  EXPECT_TRUE(device->prepare(shape(rectangle(-1, -1, 1, 1, red))));
  expectPicture();

  device->fail(Call::Submit);
  EXPECT_TRUE(device->draw(shape(rectangle(-1, -1, 1, 1, red))));
  EXPECT_FALSE(device->finish());
  EXPECT_EQ(device->loss(), Loss::DriverError);
}

TEST_F(GpuFailures, TooLittleMemoryIsNoLoss) {
  device->limitMemory(0);
  EXPECT_FALSE(target(Format::R8));
  EXPECT_FALSE(device->room(1).data);
  device->limitMemory(100 << 20);
  EXPECT_TRUE(target(Format::R8));
  EXPECT_FALSE(device->texture({Format::RGBA32F, 4096, 4096}));
  EXPECT_FALSE(device->room(200 << 20).data);
  device->limitMemory(~uint64_t(0));
  expectPicture();
}

TEST_F(GpuFailures, StalledQueriesDoNotArrive) {
  const std::shared_ptr<Samples> samples = device->samples();
  Draw draw = shape(rectangle(-1, -1, 1, 1, red));
  draw.samples = samples.get();
  const uint32_t start = device->mark();
  EXPECT_TRUE(device->draw(draw));
  EXPECT_TRUE(device->finish());
  device->stallQueries(true);
  EXPECT_FALSE(device->count(*samples));
  EXPECT_FALSE(device->milliseconds(start, start));
  device->stallQueries(false);
  EXPECT_EQ(device->count(*samples), uint64_t(size * size));
}

TEST_F(GpuFailures, NewMemoryHoldsThePatternWhenAsked) {
  device->patternMemory(true);
  for (const Format format : {Format::RGBA8, Format::R32F, Format::DepthStencil})
    EXPECT_NE(pixels<uint32_t>(*target(format)), std::vector<uint32_t>(size * size)) << int(format);
  EXPECT_NE(device->room(1).data[0], std::byte(0));
  expectPicture();
}

TEST_F(GpuFailures, TestsReachADeviceBeforeItsFirstUse) {
  onCreate([](Device& made) { made.lose(Loss::Removed); });
  EXPECT_FALSE(Device::create(adapters(true).back()));
  onCreate([](Device& made) { made.fail(Call::Shader, 0, "shade"); });
  startAgain();
  EXPECT_FALSE(device->prepare(shapePixel));
  onCreate(nullptr);
}

// The driver must not lose its libraries while it draws, nor be asked for anything afterwards.
TEST_F(GpuFailures, AProcessMayEndWhileTheGpuDraws) {
  static struct Host {
    std::unique_ptr<Device> left;
    ~Host() {
      if (left && (left->loss() != Loss::Removed || left->texture({Format::R8, 1, 1}) || !adapters(true).empty()))
        _exit(1);
    }
  } host;
  expectPicture();
  for (const Shader* pixel : {&texturePixel, &otherTexturesPixel})
    for (const Blend blend : {Blend::Off, Blend::Add, Blend::Over, Blend::Multiply}) {
      Draw draw = shape(rectangle(-1, -1, 1, 1, red));
      draw.pixel = pixel, draw.blend = blend;
      EXPECT_TRUE(device->draw(draw));
    }
  device->flush();
  host.left = std::move(device);
}

TEST_F(GpuFailures, TwoDevicesWorkAtOnce) {
  const Adapter adapter = adapters(true).back();
  const auto work = [&](uint8_t value) {
    const std::unique_ptr<Device> own = Device::create(adapter);
    const TextureRef page = own->texture({Format::R8, 64, 64});
    for (int i = 0; i < 50; ++i) {
      const std::vector<uint8_t> sent(64 * 64, uint8_t(value + i));
      std::vector<uint8_t> read(64 * 64);
      if (!own->write(*page, {0, 0, 64, 64}, sent.data(), 64) || !own->read(*page, {0, 0, 64, 64}, read.data(), 64) ||
          read != sent)
        return false;
    }
    return true;
  };
  bool other = false;
  std::thread thread([&] { other = work(100); });
  EXPECT_TRUE(work(0));
  thread.join();
  EXPECT_TRUE(other);
}

constexpr int32_t least = std::numeric_limits<int32_t>::min(), most = std::numeric_limits<int32_t>::max();

TEST_F(GpuFailures, SizesAndAreasThatCannotBeAreRefused) {
  const TextureInfo infos[] = {{Format::R8, 0, 1},          {Format::R8, 1, -1},         {Format::R8, most, 1},
                               {Format::R8, 1 << 20, 1},    {Format::None, 1, 1},        {Format::RGB32F, 1, 1},
                               {Format::R8, 4, 4, 4},       {Format::R8, 4, 4, 0},       {Format::R8, 4, 4, 1, -1},
                               {Format::R8, 4, 4, 1, most}, {Format::DepthStencil, 4, 4}};
  for (const TextureInfo& info : infos) EXPECT_FALSE(device->texture(info)) << info.width << " x " << info.height;

  const TextureRef other = target(Format::RGBA8);
  std::vector<uint32_t> memory(size * size);
  const Area areas[] = {{0, 0, 0, 1},       {0, 0, 1, -1},    {-1, 0, 2, 2},      {size, 0, 1, 1},   {1, 0, size, 1},
                        {0, most, 1, most}, {least, 0, 1, 1}, {0, 0, most, most}, {most, 1, most, 1}};
  for (const Area& area : areas) {
    EXPECT_FALSE(device->write(*colour, area, memory.data(), 4 * size));
    EXPECT_FALSE(device->read(*colour, area, memory.data(), 4 * size));
    EXPECT_FALSE(device->copy(*other, 0, 0, *colour, area));
    EXPECT_FALSE(
        device->copy(*other, area.x, area.y, *colour, {0, 0, std::max(area.width, 1), std::max(area.height, 1)}) &&
        area.width > 0 && area.height > 0);
    EXPECT_FALSE(device->clear(targets(), area, {}, 1.0f));
  }
  EXPECT_FALSE(device->copy(*colour, 0, 0, *colour, whole));
  EXPECT_FALSE(device->copy(*depth, 0, 0, *colour, whole));
  EXPECT_FALSE(device->clear(targets(), whole, {}, NAN));
  EXPECT_FALSE(device->clear({}, whole, {}));
  for (const Part part : {Part{1, 0}, Part{0, 1}, Part{-1, 0}, Part{0, -1}, Part{most, most}})
    EXPECT_FALSE(device->write(*colour, {0, 0, 1, 1}, memory.data(), 4, part));
  expectPicture();
}

TEST_F(GpuFailures, DrawsThatLackSomethingAreRefused) {
  const Draw good = shape(rectangle(-1, -1, 1, 1, red));
  EXPECT_TRUE(device->draw(good));
  const std::array<uint16_t, 6> indices{};
  const TextureRef plain = device->texture({Format::RGBA8, 1, 1});
  const TextureRef large = device->texture({Format::RGBA8, size, size + 1, 1, 0, true});
  const auto refused = [&](auto change) {
    Draw draw = good;
    change(draw);
    EXPECT_FALSE(device->draw(draw));
  };
  refused([](Draw& d) { d.count = 7; });
  refused([](Draw& d) { d.count = ~0u; });
  refused([](Draw& d) { d.vertices = {}; });
  refused([](Draw& d) { d.vertices.buffer = 1000; });
  refused([](Draw& d) { d.vertices.offset += 1 << 30; });
  refused([&](Draw& d) { d.indices = put<uint16_t>(indices), d.count = 7; });
  refused([](Draw& d) { d.constants[4].size = ~0u; });
  refused([](Draw& d) { d.vertex = nullptr; });
  refused([](Draw& d) { d.targets = {}; });
  refused([&](Draw& d) { d.targets.colours[0].texture = plain.get(); });
  refused([&](Draw& d) { d.targets.colours[0].texture = large.get(); });
  refused([&](Draw& d) { d.targets.colours[0].slice = 1; });
  refused([&](Draw& d) { d.targets.colours[0].texture = depth.get(); });
  refused([&](Draw& d) { d.pixel = &texturePixel, d.textures[0].texture = colour.get(); });
  for (const Area& area : {Area{0, 0, 0, 1}, Area{0, 0, 1, -1}, Area{0, 0, most, 1}, Area{least, 0, 1, 1}})
    refused([&](Draw& d) { d.viewport = area; });
  expectPicture();
}

// What the driver must bear: it is drawn, or not, but nothing breaks.
TEST_F(GpuFailures, OddPointsIndicesAndScissorsDoNoHarm) {
  const float infinity = std::numeric_limits<float>::infinity();
  for (const float odd : {NAN, infinity, -infinity, 3e38f, -3e38f, 1e-44f}) {
    std::array<Corner, 6> corners = rectangle(-1, -1, 1, 1, red);
    corners[1].x = corners[4].z = odd;
    EXPECT_TRUE(device->draw(shape(corners)));
  }
  const std::array<uint16_t, 6> indices{0, 65535, 2, 0, 1, 60000};
  Draw draw = shape(rectangle(-1, -1, 1, 1, red));
  draw.indices = put<uint16_t>(indices);
  EXPECT_TRUE(device->draw(draw));
  const auto paintWithin = [&](const Area& scissor) {
    clear();
    draw = shape(rectangle(-1, -1, 1, 1, red));
    draw.scissor = scissor;
    EXPECT_TRUE(device->draw(draw));
    const std::vector<uint32_t> picture = pixels(*colour);
    return std::ranges::count(picture, redPixel);
  };
  for (const Area& area :
       {Area{-5, -5, 3, 3}, Area{0, 0, 0, 0}, Area{most, most, most, most}, Area{least, 0, most, -1}})
    EXPECT_EQ(paintWithin(area), 0);
  EXPECT_EQ(paintWithin({-5, -5, 6, 7}), 2);
  expectPicture();
}

// Only drivers that are no programs are asked for it.
TEST_F(GpuFailures, ShadersThatAreMadeAheadServeDrawsThatComeMeanwhile) {
  Adapter adapter = adapters(true).back();
  adapter.software = false;
  std::vector<DrawFamily> families;
  for (const Blend blend : {Blend::NoColour, Blend::Add, Blend::Multiply, Blend::Over, Blend::Off})
    families.push_back({shapeVertex, shapePixel, &cornerLayout, {Format::RGBA8}, true, blend});
  for (int i = 0; i < 5; ++i) {  // also where the device ends first
    start(adapter);
    prepareLater(*device, families);
  }
  expectPicture();
  EXPECT_EQ(unforeseenFamilies(*device), 0u);
}

// Whatever the driver offers, so that a back end's mistake shows everywhere.
TEST_F(GpuFailures, ADeviceOfLevel9HasOneTarget) {
  Adapter adapter = adapters(true).back();
  adapter.level = 9;
  start(adapter);
  expectPicture();
  const TextureRef second = target(Format::RG32U);
  Draw draw = shape(rectangle(-1, -1, 1, 1, red));
  draw.targets.colours[1].texture = second.get();
  EXPECT_FALSE(device->draw(draw));
  EXPECT_FALSE(device->clear(draw.targets, whole, {}, 0.0f));
}

}  // namespace
}  // namespace gpu
