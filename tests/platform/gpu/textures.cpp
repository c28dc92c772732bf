#include <bit>
#include <functional>
#include <tuple>

#include "tests/platform/gpu/fixture.h"

namespace gpu {
namespace {

TEST_F(GpuTest, EachFormatSurvivesAWriteACopyAndARead) {
  const std::pair<Format, size_t> formats[] = {{Format::R8, 1},    {Format::RGBA8, 4},   {Format::BGRA8, 4},
                                               {Format::R32U, 4},  {Format::RG32U, 8},   {Format::R32F, 4},
                                               {Format::RG32F, 8}, {Format::RGBA32F, 16}};
  for (const auto& [format, bytes] : formats) {
    const TextureInfo info{format, 8, 4, 3, 2, true};
    const TextureRef from = device->texture(info), to = device->texture(info);
    ASSERT_TRUE(from && to) << int(format);
    std::vector<uint8_t> sent(7 * 2 * bytes + 5), read(sent.size());
    for (size_t i = 0; i < sent.size(); ++i) sent[i] = uint8_t(i * 7 % 61);  // no float of it is odd
    const size_t pitch = 7 * bytes;
    EXPECT_FALSE(device->write(*from, {1, 1, 3, 2}, sent.data() + bytes, pitch, {1, 1}));  // level 1 is 4 x 2
    EXPECT_TRUE(device->write(*from, {1, 0, 3, 2}, sent.data() + bytes, pitch, {1, 1}));
    EXPECT_TRUE(device->copy(*to, 4, 2, *from, {1, 0, 3, 2}, {0, 0}, {1, 1}));
    EXPECT_TRUE(device->read(*to, {4, 2, 3, 2}, read.data() + bytes, pitch));
    for (size_t y = 0; y < 2; ++y)
      EXPECT_EQ(std::memcmp(&sent[y * pitch + bytes], &read[y * pitch + bytes], 3 * bytes), 0) << int(format);
    EXPECT_EQ(read[0], 0);  // beside the area
    EXPECT_EQ(read[4 * bytes], 0);
  }
}

TEST_F(GpuTest, DepthIsClearedCopiedAndReadInBothPrecisions) {
  for (const int32_t bits : {32, 24}) {
    Adapter adapter = adapters(true).back();
    adapter.depthBits = bits;
    start(adapter);
    const TextureRef copy = target(Format::DepthStencil);
    EXPECT_TRUE(device->clear(targets(), {2, 0, 1, 1}, {}, 0.3f));
    EXPECT_TRUE(device->copy(*copy, 0, 0, *depth, whole));
    const std::vector<float> read = pixels<float>(*copy);
    EXPECT_EQ(read[0], 0);
    EXPECT_NEAR(read[2], 0.3f, bits == 32 ? 0 : 1e-7);
    EXPECT_TRUE(device->copy(*copy, 5, 1, *depth, {1, 0, 2, 1}));
    const std::vector<float> parts = pixels<float>(*copy);
    EXPECT_EQ(parts[size + 5], 0);
    EXPECT_EQ(parts[size + 6], read[2]);
    float depths = 0;
    EXPECT_FALSE(device->write(*copy, {0, 0, 1, 1}, &depths, 4));
  }
}

TEST_F(GpuTest, MarksInTheStencilAreCopiedWithTheDepth) {
  const TextureRef copy = target(Format::DepthStencil);
  Draw left = shape(rectangle(-1, -1, 0, 1, red)), right = shape(rectangle(0, -1, 1, 1, red));
  left.depth = {.write = true, .stencil = true, .front = {.pass = StencilOp::Replace}, .reference = 5};
  right.depth = {.stencil = true, .front = {.pass = StencilOp::Increment}};
  EXPECT_TRUE(device->draw(left) && device->draw(right));
  EXPECT_TRUE(device->copy(*copy, 0, 0, *depth, whole));
  EXPECT_TRUE(device->copy(*copy, 1, 0, *depth, {7, 0, 3, size}));
  EXPECT_TRUE(device->copy(*copy, 8, 0, *depth, {5, 0, 6, size}));  // large parts may go another way
  std::string marks, depths;
  for (const uint8_t mark : {1, 4, 5}) {
    Draw seen = shape(rectangle(-1, -1, 1, 1, {0, 0, 0, float(mark) / 255}));
    seen.targets.depth = copy.get();
    seen.depth = {.stencil = true, .front = {.compare = Compare::Equal}, .reference = mark};
    EXPECT_TRUE(device->draw(seen));
  }
  const std::vector<uint32_t> read = pixels(*colour);
  for (size_t x = 0; x < size; ++x) marks += char('0' + (read[x] >> 24));
  EXPECT_EQ(marks, "5511555555511111");
  for (const float each : pixels<float>(*copy)) depths += each ? '5' : '1';
  EXPECT_EQ(depths.substr(0, size), marks);
}

// All of a picture is cleared when the GPU first needs it, whoever asks for it then.
TEST_F(GpuTest, AClearedPictureLooksSoToWhateverComesNext) {
  constexpr uint32_t paper = 0xFF336699, other = 0xFF010203;
  const auto clearAll = [&](const std::array<float, 4>& c, const Area& area = whole) {
    const auto bits = std::bit_cast<std::array<uint32_t, 4>>(c);
    EXPECT_TRUE(device->clear(targets(), area, {&bits, 1}, 0.25f, uint8_t(0)));
  };
  const TextureRef picture = target(Format::BGRA8), second = target(Format::BGRA8);
  Texture* shown = nullptr;
  const auto drawColumn = [&](float z) {
    Draw draw = shape(rectangle(-1, -1, -0.9f, 1, red, z));
    draw.depth.test = true;
    EXPECT_TRUE(device->draw(draw));
  };
  // What comes next, and the first two pixels then.
  const std::tuple<const char*, std::function<void()>, uint32_t, uint32_t> cases[] = {
      {"nothing", [] {}, paper, paper},
      {"a write",
       [&] {
         device->write(*picture, {0, 0, 1, 1}, &other, 4);
       },
       other, paper},
      {"another clear",
       [&] {
         clearAll({}, {0, 0, 1, 1});
       },
       0, paper},
      {"a copy", [&] { device->copy(*second, 0, 0, *picture, whole), shown = second.get(); }, paper, paper},
      {"a draw before its depths", [&] { drawColumn(0.5f); }, 0xFFFF0000, paper},
      {"a draw behind them", [&] { drawColumn(0.125f); }, paper, paper},
      {"a draw that reads it",
       [&] {
         Draw draw = shape(rectangle(-1, -1, 1, 1, {}));
         draw.pixel = &texturePixel, draw.textures[0].texture = picture.get();
         draw.targets = {{{{second.get()}}}};
         EXPECT_TRUE(device->draw(draw)), shown = second.get();
       },
       paper, paper},
  };
  for (const auto& [name, next, first, beside] : cases) {
    colour = picture, shown = picture.get();
    clearAll({0.2f, 0.4f, 0.6f, 1});
    next();
    const std::vector<uint32_t> read = pixels(*shown);
    EXPECT_EQ(read[0], first) << name;
    EXPECT_EQ(read[1], beside) << name;
    EXPECT_EQ(pixels<float>(*depth)[1], 0.25f) << name;
  }
}

// New glyphs go into one texture, cell after cell; a cell that is written twice keeps the second.
TEST_F(GpuTest, ManySmallWritesArriveInOrder) {
  const TextureRef page = device->texture({Format::R8, 64, 64});
  std::vector<uint8_t> expected(64 * 64);
  for (int i = 0; i < 1000; ++i) {
    const int x = i * 37 % 16 * 4, y = i * 11 % 16 * 4;
    const std::vector<uint8_t> cell(16, uint8_t(i));
    EXPECT_TRUE(device->write(*page, {x, y, 4, 4}, cell.data(), 4));
    for (int j = 0; j < 16; ++j) expected[size_t((y + j / 4) * 64 + x + j % 4)] = uint8_t(i);
  }
  EXPECT_EQ(pixels<uint8_t>(*page), expected);
}

TEST_F(GpuTest, ATextureMayGoWhileDrawsUseItAndMayOutliveItsDevice) {
  TextureRef picture = device->texture({Format::RGBA8, 1, 1});
  const uint32_t texel = 0xFF112233;
  EXPECT_TRUE(device->write(*picture, {0, 0, 1, 1}, &texel, 4));
  Draw draw = shape(rectangle(-1, -1, 1, 1, {}));
  draw.pixel = &texturePixel;
  draw.textures[0].texture = picture.get();
  EXPECT_TRUE(device->draw(draw));
  picture.reset();
  const uint32_t other = 0xFF998877;
  picture = device->texture({Format::RGBA8, 1, 1});  // takes its memory, but not yet
  EXPECT_TRUE(device->write(*picture, {0, 0, 1, 1}, &other, 4));
  EXPECT_EQ(pixels(*colour)[0], texel);

  const std::shared_ptr<Samples> samples = device->samples();
  device = Device::create(adapters(true).back());
  uint32_t read = 0;
  EXPECT_FALSE(device->read(*picture, {0, 0, 1, 1}, &read, 4));
  EXPECT_EQ(infoOf(*picture).width, 1);
}

}  // namespace
}  // namespace gpu
