/*
 * Draws small shapes into the fixture's targets and reads the pixels back, to check coverage,
 * depth, stencil, blending, several targets, shader inputs, sampling, counters and the lifetime of
 * lent memory. Each test gets a Draw from shape(), alters it where needed, hands it to
 * device->draw() and compares what pixels() or the counters give. Colour pixels come back as words
 * with red in the lowest byte and alpha in the highest. Many expected values are worked out from
 * the size of the target and the place of the corners, so they change together.
 */
#include <cmath>

#include "tests/platform/gpu/fixture.h"

namespace gpu {
namespace {

using Colour = std::array<float, 4>;
constexpr Colour green{0, 1, 0, 1};
constexpr uint32_t greenPixel = 0xFF00FF00;

TEST_F(GpuTest, AFanPaintsEveryPixelOnce) {
  std::vector<Corner> fan;
  const std::array<std::array<float, 2>, 9> rim{
      {{-1, -1}, {-1, 0.3f}, {-1, 1}, {0.1f, 1}, {1, 1}, {1, -0.2f}, {1, -1}, {-0.4f, -1}, {-1, -1}}};
  // Eight triangles share one inner point and follow the rim, whose last point repeats the first
  // to close the fan.
  for (size_t i = 0; i + 1 < rim.size(); ++i)
    for (const auto& [x, y] : {std::array<float, 2>{0.13f, -0.21f}, rim[i], rim[i + 1]})
      fan.push_back({x, y, 0.5f, {0.2f, 0, 0, 0}});
  Draw draw = shape(fan);
  draw.blend = Blend::Add;
  EXPECT_TRUE(device->draw(draw));
  // One layer gives 0.2 * 255 = 51 in red. A gap between triangles would leave 0, and a pixel
  // painted twice would hold 102.
  EXPECT_EQ(pixels(*colour), std::vector<uint32_t>(size * size, 51));
}

TEST_F(GpuTest, DepthDecidesWhatIsSeen) {
  const auto paint = [&](Colour c, float z, bool write) {
    Draw draw = shape(rectangle(-1, -1, 1, 1, c, z));
    draw.depth.test = true;
    draw.depth.write = write;
    EXPECT_TRUE(device->draw(draw));
    return pixels(*colour)[0];
  };
  // Greater depths are nearer. 0.25 lies behind the stored 0.5 and is refused, 0.75 lies before it
  // and shows. Had 0.75 been stored, the last red at 0.5 would stay hidden; as it is, it meets an
  // equal depth, which passes.
  EXPECT_EQ(paint(red, 0.5f, true), redPixel);
  EXPECT_EQ(paint(green, 0.25f, true), redPixel);  // farther
  EXPECT_EQ(paint(green, 0.75f, false), greenPixel);
  EXPECT_EQ(paint(red, 0.5f, true), redPixel);  // the depth was not written
  EXPECT_EQ(pixels<float>(*depth), std::vector<float>(size * size, 0.5f));
}

// A closed volume is counted up at its front and down at its back, where it reaches behind what is drawn.
TEST_F(GpuTest, TheStencilCountsEachSide) {
  Draw draw = shape(rectangle(-1, -1, 1, 1, red, 0.5f));
  draw.depth = {.test = true, .write = true};
  EXPECT_TRUE(device->draw(draw));
  // Draws one side of a volume for the stencil alone, with no pixel shader and no colour. The
  // count changes only where the depth test fails, which is behind the 0.5 drawn first.
  const auto count = [&](float left, float right, float z) {
    Draw face = shape(rectangle(left, -1, right, 1, {}, z));
    face.pixel = nullptr;
    face.blend = Blend::NoColour;
    face.depth = {.test = true, .stencil = true};
    face.depth.front.depthFail = StencilOp::Increment;
    face.depth.back.depthFail = StencilOp::Decrement;
    EXPECT_TRUE(device->draw(face));
  };
  count(-1, 0, 0.25f);  // the left half, behind; clockwise: a front
  count(-1, 0, 0.2f);
  count(0, -1, 0.1f);  // turned: a back
  count(0, 1, 0.75f);  // the right half, before: passes
  Draw seen = shape(rectangle(-1, -1, 1, 1, green));
  // The left half holds 1 + 1 - 1 = 1 and turns green; the right half still holds 0 and stays red.
  // Without the back side the left would hold 2 and stay red too.
  seen.depth = {.stencil = true, .front = {.compare = Compare::Equal}, .reference = 1};
  EXPECT_TRUE(device->draw(seen));
  const std::vector<uint32_t> picture = pixels(*colour);
  EXPECT_EQ(picture[0], greenPixel);
  EXPECT_EQ(picture[size / 2], redPixel);
}

TEST_F(GpuTest, EachBlendModeMixesAsItSays) {
  const Colour ground{0.2f, 0.4f, 0.6f, 1}, over{0.4f, 1, 0.8f, 0.5f};
  // Sums stop at 1: Add gives 0.4 + 1 = 1.4 in green, stored as 1. Over weighs by the new alpha of
  // 0.5, so red is 0.4 * 0.5 + 0.2 * 0.5 = 0.3. Multiply and Largest leave alpha at 1, the
  // ground's.
  const struct {
    Blend blend;
    Colour mixed;
  } cases[] = {{Blend::Off, over},
               {Blend::NoColour, ground},
               {Blend::Add, {0.6f, 1, 1, 1}},
               {Blend::Over, {0.3f, 0.7f, 0.7f, 1}},
               {Blend::Multiply, {0.08f, 0.4f, 0.48f, 1}},
               {Blend::Largest, {0.4f, 1, 0.8f, 1}}};
  for (const auto& [blend, mixed] : cases) {
    // The ground is painted anew for each mode, or the results would build on each other.
    EXPECT_TRUE(device->draw(shape(rectangle(-1, -1, 1, 1, ground))));
    Draw draw = shape(rectangle(-1, -1, 1, 1, over));
    draw.blend = blend;
    EXPECT_TRUE(device->draw(draw));
    // Channel i lies in byte i. One step of difference is allowed for rounding, as 0.3 * 255 =
    // 76.5 may go either way.
    const uint32_t pixel = pixels(*colour)[0];
    for (size_t i = 0; i < 4; ++i)
      EXPECT_NEAR(pixel >> 8 * i & 0xFF, mixed[i] * 255, 1) << int(blend) << " channel " << i;
  }
}

TEST_F(GpuTest, FourTargetsAreWrittenTogetherAndThoseLeftOutStay) {
  const TextureRef numbers = target(Format::RG32U), places = target(Format::RGBA32F), sides = target(Format::R32F);
  std::array<Corner, 6> corners = rectangle(-1, -1, 1, 1, red, 0.25f);
  // Too large for a float to hold exactly: it would become 1234567936. The number arrives whole
  // only if it stays an integer all the way to the target.
  for (Corner& corner : corners) corner.word = 1234567890;
  Draw draw = shape(corners);
  draw.targets.colours = {{{colour.get()}, {numbers.get()}, {places.get()}, {sides.get()}}};
  draw.blend = Blend::Over;  // only the first can
  EXPECT_TRUE(device->draw(draw));
  // Index 17 is the second pixel of the second row in a picture 16 wide, so its centre is at 1.5,
  // 1.5.
  EXPECT_EQ(pixels(*colour)[17], redPixel);
  EXPECT_EQ((pixels<std::array<uint32_t, 2>>(*numbers)[17]), (std::array<uint32_t, 2>{1234567890, 7}));
  EXPECT_EQ(pixels<Colour>(*places)[17], (Colour{1.5f, 1.5f, 0.25f, 1}));  // rows go down
  EXPECT_EQ(pixels<float>(*sides)[17], 1.0f);                              // clockwise is the front

  // Left and right are exchanged, which turns the rectangle round and shows its back, for which
  // the last target gets 0.5. That target keeps its fourth place although the two before it are
  // empty.
  draw = shape(rectangle(1, -1, -1, 1, green, 0.25f));
  draw.targets.colours = {{{colour.get()}, {}, {}, {sides.get()}}};
  EXPECT_TRUE(device->draw(draw));
  EXPECT_EQ(pixels(*colour)[17], greenPixel);
  EXPECT_EQ(pixels<Colour>(*places)[17][2], 0.25f);
  EXPECT_EQ(pixels<float>(*sides)[17], 0.5f);
}

TEST_F(GpuTest, ShadersReadRecordsConstantsAndIndices) {
  const std::array<Colour, 4> records{{{-1, -1, 0.5f}, {-1, 1, 0.5f}, {1, 1, 0.5f}, {1, -1, 0.5f}}};
  const std::array<Colour, 2> object{{{1, 0, 0, 0}, green}};  // moved by half the picture
  const std::array<uint16_t, 6> indices{0, 1, 2, 0, 2, 3};
  Draw draw = shape({});
  // This shader fetches its corners from the records itself, so the draw has neither a layout nor
  // vertices.
  draw.vertex = &recordVertex;
  draw.layout = nullptr;
  draw.vertices = {};
  draw.records = put<Colour>(records);
  draw.constants[0] = put<Colour>(object);
  draw.indices = put<uint16_t>(indices);
  // Counts indices, not records: six of them make two triangles out of four corners.
  draw.count = 6;
  EXPECT_TRUE(device->draw(draw));
  const std::vector<uint32_t> picture = pixels(*colour);
  // Clip space is 2 wide, so a shift by 1 moves the left edge to the middle. The column just
  // before it is still as cleared.
  EXPECT_EQ(picture[size / 2 - 1], 0u);
  EXPECT_EQ(picture[size / 2], greenPixel);
}

TEST_F(GpuTest, EmptyPlacesReadAsZerosWhateverTheirKind) {
  Draw draw = shape(rectangle(-1, -1, 1, 1, red));
  // With nothing bound, the draw must still succeed and the shader gets zeros: black, with full
  // alpha.
  draw.pixel = &otherTexturesPixel;
  EXPECT_TRUE(device->draw(draw));
  EXPECT_EQ(pixels(*colour)[0], 0xFF000000);

  const TextureRef numbers = device->texture({Format::R32U, 1, 1}), slices = device->texture({Format::R8, 1, 1, 1, 2}),
                   numberSlices = device->texture({Format::R32U, 1, 1, 1, 1});
  const uint32_t one = 1;
  const uint8_t full = 255;
  EXPECT_TRUE(device->write(*numbers, {0, 0, 1, 1}, &one, 4));
  // Only the second slice is filled.
  EXPECT_TRUE(device->write(*slices, {0, 0, 1, 1}, &full, 1, {.slice = 1}));
  EXPECT_TRUE(device->write(*numberSlices, {0, 0, 1, 1}, &one, 4));
  draw = shape(rectangle(-1, -1, 1, 1, red));
  draw.pixel = &otherTexturesPixel;
  draw.textures[1] = {numbers.get(), {.magnify = true, .minify = true}};  // whole numbers are never mixed
  draw.textures[2].texture = slices.get();
  draw.textures[3].texture = numberSlices.get();
  EXPECT_TRUE(device->draw(draw));
  EXPECT_EQ(pixels(*colour)[0], 0xFFFFFFFF);
  // An array of one slice is not the same as a plain texture, so neither fits the other's place
  // and the draw is refused.
  std::swap(draw.textures[1], draw.textures[3]);
  EXPECT_FALSE(device->draw(draw));
}

TEST_F(GpuTest, TexturesAreMixedWrappedAndReadFromTheirLevels) {
  const TextureRef pair = device->texture({Format::R8, 2, 1}), levels = device->texture({Format::R8, 32, 32, 2});
  const std::vector<uint8_t> texels{0, 200}, fine(32 * 32, 9), coarse(16 * 16, 80);
  EXPECT_TRUE(device->write(*pair, {0, 0, 2, 1}, texels.data(), 2));
  EXPECT_TRUE(device->write(*levels, {0, 0, 32, 32}, fine.data(), 32));
  EXPECT_TRUE(device->write(*levels, {0, 0, 16, 16}, coarse.data(), 16, {.level = 1}));
  // The row of pixels that the texture gives, or its repetition to the right.
  const auto sample = [&](const TextureRef& texture, Sampler sampler, bool beside = false) {
    // The corners lie one picture width to the right and the constants move them back. The same
    // pixels are covered, but the texture coordinates run from 1 to 2 instead of 0 to 1.
    const float x = beside ? 2 : 0;
    const std::array<Colour, 2> object{{{-x, 0, 0, 0}}};
    Draw draw = shape(rectangle(x - 1, -1, x + 1, 1, {}));
    draw.constants[0] = put<Colour>(object);
    draw.pixel = &texturePixel;
    draw.textures[0] = {texture.get(), sampler};
    EXPECT_TRUE(device->draw(draw));
    const std::vector<uint32_t> picture = pixels(*colour);
    return std::array{picture[0] & 0xFF, picture[size / 2 - 1] & 0xFF, picture[size - 1] & 0xFF};
  };
  using Row = std::array<uint32_t, 3>;
  EXPECT_EQ(sample(pair, {}), (Row{0, 0, 200}));
  // Pixel 7 of 16 has its centre at 7.5 / 16 of the width, 0.4375 of the way from the first
  // texel's centre to the second's: 0.4375 * 200 = 87.5. The outer pixels lie beyond the texels'
  // centres and are not mixed.
  EXPECT_EQ(sample(pair, {.magnify = true}), (Row{0, 88, 200}));
  // Without wrapping, the last texel goes on for ever; with it, the row starts again.
  EXPECT_EQ(sample(pair, {}, true), (Row{200, 200, 200}));
  EXPECT_EQ(sample(pair, {.wrapU = true}, true), (Row{0, 0, 200}));
  // 32 texels on 16 pixels are two for each pixel, which selects level 1 and its 80, even with the
  // plain sampler.
  EXPECT_EQ(sample(levels, {}), (Row{80, 80, 80}));
  EXPECT_EQ(sample(levels, {.magnify = true, .minify = true, .levels = true, .anisotropy = 16}), (Row{80, 80, 80}));
}

TEST_F(GpuTest, PixelsWorkAndTimeAreCounted) {
  const std::shared_ptr<Samples> counted = device->samples(), other = device->samples();
  const bool counts = device->startWork();
  const uint32_t start = device->mark();
  const auto paint = [&](float right, Samples& samples) {
    Draw draw = shape(rectangle(-1, -1, right, 1, red));
    draw.samples = &samples;
    EXPECT_TRUE(device->draw(draw));
  };
  paint(0, *counted);
  paint(1, *counted);
  // Splits the counted draws, so that the count has to be summed over both parts.
  device->flush();
  paint(0, *counted);
  paint(1, *other);
  device->endWork();
  EXPECT_TRUE(device->draw(shape(rectangle(-1, -1, 1, 1, red))));
  const uint32_t end = device->mark();
  // No partial sum is given while some of the draws still wait.
  EXPECT_EQ(device->count(*counted), std::nullopt);  // not handed over
  EXPECT_TRUE(device->finish());
  // Half a picture, a whole one and a half again make two.
  EXPECT_EQ(device->count(*counted), 2u * size * size);
  EXPECT_EQ(device->count(*other), uint64_t(size * size));
  EXPECT_EQ(device->count(*device->samples()), 0u);
  EXPECT_GT(device->milliseconds(start, end).value_or(0), 0);
  Device::Told told;
  // The first mark is finished but the second is new, so there is no time yet, and told says which
  // of the two is lacking.
  EXPECT_FALSE(device->milliseconds(end, device->mark(), &told));
  EXPECT_TRUE(told.from && !told.to);
  const std::optional<Work> work = device->work();
  ASSERT_EQ(work.has_value(), counts);
  if (!work) return;
  // Four draws of two triangles lie between startWork() and endWork(): 4 * 6 = 24 corners. The
  // fifth draw comes after and must not count.
  EXPECT_EQ(work->vertices, 24u);
  EXPECT_EQ(work->primitives, 8u);
  EXPECT_EQ(work->rasterOut, 8u);
  // The draws cover 0.5 + 1 + 0.5 + 1 = 3 pictures. A device may run the shader for more pixels
  // than it paints, along edges for example, so this is only a lower bound.
  EXPECT_GE(work->pixelRuns, 3u * size * size);
  EXPECT_EQ(work->geometryRuns + work->hullRuns + work->domainRuns + work->computeRuns, 0u);
}

// What is lent for the frame outlives flushes, all else does not.
TEST_F(GpuTest, LentMemoryEndsWithItsTime) {
  const std::array<Corner, 6> corners = rectangle(-1, -1, 1, 1, green);
  Draw waiting = shape({}), now = shape(corners);
  waiting.vertices = put<Corner>(corners, Until::FrameEnd);
  waiting.count = 6;
  device->flush();
  // The corners that shape() placed were good only until the flush.
  EXPECT_FALSE(device->draw(now));
  // Were the lent corners given up too early, these 21 MB could take their place, and the draw
  // below would show it.
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(device->room(7 << 20).data);  // fills what is there
    device->flush();
  }
  EXPECT_TRUE(device->draw(waiting));
  EXPECT_EQ(pixels(*colour)[0], greenPixel);
  device->endFrame();
  EXPECT_FALSE(device->draw(waiting));
}

}  // namespace
}  // namespace gpu
