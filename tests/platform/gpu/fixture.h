// A device of the software driver, and a shape to draw.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "platform/gpu/gpu.h"

namespace gpu {

struct Corner {
  float x, y, z;
  std::array<float, 4> colour;
  uint32_t word = 0;
};
inline constexpr Element cornerElements[] = {{0, 0, Format::RGB32F}, {1, 12, Format::RGBA32F}, {2, 28, Format::R32U}};
inline constexpr Layout cornerLayout{sizeof(Corner), cornerElements};

inline constexpr uint32_t shapeVertexCode[] = {
#include "tests/platform/gpu/shaders/shape.vert.inc"
};
inline constexpr uint32_t shapePixelCode[] = {
#include "tests/platform/gpu/shaders/shape.frag.inc"
};
inline constexpr Shader shapeVertex{"shape", shapeVertexCode}, shapePixel{"shade", shapePixelCode},
    texturePixel{"texture", shapePixelCode, 1}, otherTexturesPixel{"other textures", shapePixelCode, 2},
    recordVertex{"records", shapeVertexCode, 1};

inline constexpr std::array<float, 4> red{1, 0, 0, 1};
inline constexpr uint32_t redPixel = 0xFF0000FF;

class GpuTest : public testing::Test {
 protected:
  static constexpr int32_t size = 16;
  static constexpr Area whole{0, 0, size, size};

  std::unique_ptr<Device> device;
  TextureRef colour, depth;

  void SetUp() override {
    const std::vector<Adapter> found = adapters(true);
    if (found.empty()) GTEST_SKIP() << "no driver is installed";
    start(found.back());
  }
  void start(const Adapter& adapter) {
    device = Device::create(adapter);
    ASSERT_TRUE(device);
    colour = target(Format::RGBA8);
    depth = target(Format::DepthStencil);
    ASSERT_TRUE(colour && depth);
    clear();
  }

  TextureRef target(Format format) { return device->texture({format, size, size, 1, 0, true}); }
  Targets targets() const { return {{{{colour.get()}}}, depth.get()}; }
  void clear() {
    const std::array<std::array<uint32_t, 4>, 1> black{};
    EXPECT_TRUE(device->clear(targets(), whole, black, 0.0f, uint8_t(0)));
  }

  template <class T>
  Slice put(std::span<const T> data, Until until = Until::Flush) {
    const Slice slice = device->room(data.size_bytes(), until);
    if (slice.data) std::ranges::copy(std::as_bytes(data), slice.data);
    return slice;
  }
  // Two triangles over an area of -1 to 1; clockwise, so that their front is seen.
  static std::array<Corner, 6> rectangle(float left, float bottom, float right, float top, std::array<float, 4> c,
                                         float z = 0.5f) {
    const Corner a{left, bottom, z, c}, b{left, top, z, c}, d{right, top, z, c}, e{right, bottom, z, c};
    return {a, b, d, a, d, e};
  }
  Draw shape(std::span<const Corner> corners) {
    Draw draw;
    draw.vertex = &shapeVertex;
    draw.pixel = &shapePixel;
    draw.layout = &cornerLayout;
    draw.vertices = put(corners);
    draw.count = uint32_t(corners.size());
    draw.targets = targets();
    draw.viewport = whole;
    return draw;
  }
  template <class T = uint32_t>
  std::vector<T> pixels(Texture& texture, Part part = {}) {
    const TextureInfo& info = infoOf(texture);
    const int32_t width = info.width >> part.level, height = info.height >> part.level;
    std::vector<T> read(size_t(width) * size_t(height));
    EXPECT_TRUE(device->read(texture, {0, 0, width, height}, read.data(), size_t(width) * sizeof(T), part));
    return read;
  }
  // Whether the device works.
  void expectPicture() {
    clear();
    EXPECT_TRUE(device->draw(shape(rectangle(-1, -1, 0, 1, red))));
    const std::vector<uint32_t> picture = pixels(*colour);
    EXPECT_EQ(picture[0], redPixel);
    EXPECT_EQ(picture[size - 1], 0u);
    EXPECT_EQ(device->loss(), Loss::None);
  }
};

}  // namespace gpu
