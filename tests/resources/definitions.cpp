// Materials, extended symbologies, palettes and gradients.
#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <limits>

#include "platform/os.h"
#include "rendara/resources.h"
#include "resources/color_table.h"
#include "resources/gradient.h"
#include "resources/material.h"

namespace {

TEST(Definitions, FinishesAndDashes) {
  rd_defineLineFinishes(1, 4, 2, 1.0);
  const ExtSymbology& extended = *referToExtSymbology(1);
  EXPECT_EQ(extended.finishes, uint32_t(finish::RoundCap | finish::MitreJoin));
  EXPECT_NEAR(extended.miterLimitCos, 0.5403, 1e-4);
  rd_defineLineFinishes(1, 0, 2, 2.5);
  EXPECT_EQ(extended.miterLimitCos, -0.5f);
  const float pairs[] = {1, 2, 3, 4};
  rd_defineLineDashLengths(1, 2, pairs);
  ASSERT_EQ(extended.dashes.size(), 2u);
  EXPECT_EQ(extended.dashes[1].gap, 4);
  const double transform[] = {2, 0, 0, 0, 2, 0};
  rd_setFillTexture(1, 9, transform);
  EXPECT_EQ(extended.fillTexture, findTexture(9));
  EXPECT_EQ(extended.fillMapping.kind, 3u);
  EXPECT_EQ(extended.fillMapping.uvTransform[4], 2);
  rd_deleteExtendedSymbology(1);
  EXPECT_FALSE(rd_haveExtendedSymbology(1));
  EXPECT_TRUE(extended.dashes.empty() && !extended.fillTexture) << "the record stays for its users";
}

TEST(Definitions, MaterialCoefficientsAreBalanced) {
  const float red[] = {1, 0, 0}, blue[] = {0, 0, 1};
  const struct {
    double diffuse, ambient, specular, coefficient4;
    float d, a, s;
  } cases[] = {
      {0.1, 0.0, 0.1, 0, 0.35f, 0, 0.35f},  // too dark
      {0.9, 0.6, 0.0, 0, 0.6f, 0.4f, 0},    // diffuse and ambient share the light
      {0.5, 0.5, 1.0, 0, 0.375f, 0.375f, 0.75f},
      {0.4, 0.1, 0.0, 0.8, 0.8f, 0.2f, 0},  // raised to the fourth coefficient
      {0, 0, 0, 0, 0.7f, 0, 0},
  };
  for (const auto& c : cases) {
    rd_defineFullRenderMaterial(5, red, blue, nullptr, c.diffuse, c.ambient, 500, c.coefficient4, 0, c.specular, 0,
                                "a name that is longer than thirty characters", 0);
    const RenderMaterial& m = *findRenderMaterial(5);
    EXPECT_FLOAT_EQ(m.diffuseCoef, c.d);
    EXPECT_FLOAT_EQ(m.ambientCoef, c.a);
    EXPECT_FLOAT_EQ(m.specularCoef, c.s);
    EXPECT_FLOAT_EQ(m.diffuse[0], c.d);
    EXPECT_FLOAT_EQ(m.specular[2], c.s);
    EXPECT_EQ(m.power, 127);
    EXPECT_STREQ(m.name.data(), "a name that is longer than th");
  }
  const RenderMaterial* const used = referToRenderMaterial(5);
  rd_deleteRenderMaterial(5);
  EXPECT_EQ(findRenderMaterial(5), used);
  EXPECT_FALSE(rd_haveRenderMaterial(5));
  EXPECT_EQ(findRenderMaterial(5)->power, 16);
  EXPECT_EQ(findRenderMaterial(5)->id, 5u);

  rd_defineRenderDefaults(red, nullptr, 0.1, 0, 0, 0, 0.25, 0.1, 0);
  EXPECT_FLOAT_EQ(defaultRenderMaterial.diffuse[0], 0.1f) << "may be dark";
  EXPECT_FLOAT_EQ(defaultRenderMaterial.diffuse[3], 0.75f);
  EXPECT_FLOAT_EQ(plainRenderMaterial.diffuse[0], 0.8f);
}

TEST(Definitions, MappingsKnowASimpleTransform) {
  const double mirrored[] = {-1, 0, 0, 0, 1, 0}, scaled[] = {2, 0, 0, 0, 1, 0}, axis[] = {0, 0, 5};
  rd_setRenderTexture(1, 3, 0.5, mirrored, 8, 0);  // only bits 2 and 4 of the mode count
  const RenderMaterial& m = *findRenderMaterial(1);
  EXPECT_TRUE(m.texture == findTexture(3) && m.mapping.simpleUv && m.mapping.kind == 0);
  const double upright[] = {1, 0, 0, 0, -1, 1}, moved[] = {1, 0, 0.5, 0, 1, 0};
  rd_setRenderTexture(1, 3, 0, upright, 0, 0);
  EXPECT_TRUE(m.mapping.simpleUv) << "whole repeats more";
  for (const double* uv : {scaled, moved}) {
    rd_setRenderTexture(1, 3, 0, uv, 0, 0);
    EXPECT_FALSE(m.mapping.simpleUv);
  }
  rd_defineGeometryMapping(1, 4, nullptr, 8, 1, axis, nullptr, nullptr, axis, nullptr);
  EXPECT_EQ(m.geometryMapping.kind, 9u);
  EXPECT_EQ(m.geometryMapping.frameAxes[0].z, 5);
  EXPECT_EQ(m.geometryMapping.size.x, 1);
  rd_setRenderTexture(1, 0, 1, scaled, 4, 1);
  EXPECT_TRUE(!m.texture && m.mapping.kind == 0 && m.mapping.uvTransform[0] == 1);
}

TEST(Definitions, PalettesOfImages) {
  deleteCIFormats();
  uint32_t colors[257] = {0x80102030, 0xFF000000, 0};
  EXPECT_EQ(rd_defineCIFormat(2, 3, colors) | rd_defineCIFormat(1, 257, colors) | rd_defineCIFormat(1, 1, colors) |
                rd_defineCIFormat(3, 2, colors),
            0);
  EXPECT_EQ(rd_defineCIFormat(1, 2, colors), -1);
  EXPECT_EQ(rd_defineCIFormat(1, 3, colors), -2);
  EXPECT_EQ(rd_defineCIFormat(1, 2, colors), -1);
  const CIFormat& format = *findCIFormat(-2);
  EXPECT_EQ(format.colors[0], 0x7F302010u);
  EXPECT_TRUE(!format.binaryOpacity && format.minOpacity == 0 && format.maxOpacity == 255);
  for (const int32_t index : {0, 1, -3, std::numeric_limits<int32_t>::min()}) EXPECT_EQ(findCIFormat(index), nullptr);
}

uint32_t texel(GradientFill* gradient, int x, int y) {
  const uint8_t* t = gradient->drawn()->levels[0] + 4 * (256 * y + x);
  return uint32_t(t[3]) << 24 | uint32_t(t[2]) << 16 | uint32_t(t[1]) << 8 | t[0];
}

TEST(Definitions, AreGivenBackUnlessSomethingRefersToThem) {
  constexpr uint32_t texel = 0xFF0000FF, id = 7100;
  const auto define = [&](uint32_t texture, uint32_t material) {
    rd_defineTexture(texture, "t", 1, 1, 0, 0, &texel);
    rd_defineFullRenderMaterial(material, nullptr, nullptr, nullptr, 1, 1, 0, 0, 0, 0, 0, "m", 0);
    rd_defineLineFinishes(material, 1, 1, 1);
  };
  for (const bool used : {false, true}) {
    define(id + used, id + used);
    TextureRecord* const texture = findTexture(id + used);
    if (used) {
      EXPECT_EQ(referToTexture(id + used), texture);
      referToRenderMaterial(id + used), referToExtSymbology(id + used);
    }
    rd_deleteTexture(id + used), rd_deleteRenderMaterial(id + used), rd_deleteExtendedSymbology(id + used);
    EXPECT_EQ(findTexture(id + used) != nullptr, used);
    EXPECT_EQ(findRenderMaterial(id + used) != nullptr, used);
    EXPECT_EQ(findExtSymbology(id + used) != nullptr, used);
    EXPECT_FALSE(rd_haveTexture(id + used) || rd_haveRenderMaterial(id + used));
  }
}

TEST(Gradients, RunFromStopToStop) {
  const uint32_t stops[] = {0x0000FF, 0x00FF00, 0xFF0000};  // red, green, blue
  const auto define = [&](double angle, int mode, int count, const double* positions = nullptr) {
    return rd_defineGradientFill(angle, 0, mode, count, stops, positions, nullptr, nullptr);
  };
  GradientFill* const linear = define(0, 1, 3);
  EXPECT_EQ(texel(linear, 0, 9), 0xFFFF0000u);
  EXPECT_EQ(texel(linear, 255, 200), 0xFF0000FFu);
  EXPECT_EQ(texel(linear, 64, 0), texel(linear, 64, 255));
  EXPECT_GT(texel(linear, 127, 0) >> 8 & 255, 250u);
  EXPECT_EQ(linear->texture->alphaMode, 0);
  EXPECT_EQ(linear->texture->levelCount, 9);

  const double early[] = {0, 0.25, 1};
  EXPECT_GT(texel(define(0, 1, 3, early), 64, 0) >> 8 & 255, 250u);
  EXPECT_EQ(texel(define(0, -1, 3), 0, 0), 0xFF0000FFu) << "reversed";
  EXPECT_EQ(texel(define(0, 5, 2), 30, 40), texel(define(0, 0, 2), 30, 40)) << "radial";
  EXPECT_EQ(texel(define(0, 1, 1), 200, 0), 0xFFFF0000u) << "a single stop is its colour";
  EXPECT_EQ(define(0, 1, 0), nullptr);

  const uint32_t band[] = {0x808080, 0xC0C0C0, 0x808080};
  const double within[] = {0.4, 0.5, 0.6}, half[] = {0, 0.5, 0.5};
  GradientFill* const pipe = rd_defineGradientFill(0, 0, 1, 3, band, within, nullptr, nullptr);
  EXPECT_TRUE(texel(pipe, 0, 0) == texel(pipe, 102, 0) && texel(pipe, 255, 0) == texel(pipe, 0, 0)) << "colours go on";
  EXPECT_GT(texel(pipe, 127, 0), texel(pipe, 0, 0));
  EXPECT_EQ(texel(define(0, 1, 3, half), 200, 0), 0xFF0000FFu) << "from a hard step on";

  const uint32_t clear[] = {0, 0xFF000000};
  GradientFill* const fading = rd_defineGradientFill(0, 0, 1, 2, clear, nullptr, nullptr, nullptr);
  EXPECT_EQ(texel(fading, 255, 0), 0u);
  EXPECT_EQ(fading->texture->alphaMode, 2);
}

TEST(Gradients, NearlyEqualOnesAreShared) {
  std::vector<uint32_t> stops(80, 0x112233);
  const auto define = [&](double x, double y, int count) {
    const double vector[] = {x, y, 0};
    return rd_defineGradientFill(1, 0.5, 2, count, stops.data(), nullptr, vector, nullptr);
  };
  const GradientFill* first = define(1, 0, 80);
  EXPECT_EQ(first->colors.size(), 64u);
  EXPECT_EQ(define(3, 0.01, 64), first);
  EXPECT_NE(define(0, 1, 64), first);
  EXPECT_NE(define(1, 0, 63), first);
}

TEST(Gradients, HaveTexelsWhileTheyAreDrawn) {
  const auto define = [](uint32_t colour) {
    return rd_defineGradientFill(0.1, 0, 1, 1, &colour, nullptr, nullptr, nullptr);
  };
  GradientFill *const first = define(1), *const second = define(2), *const third = define(3);
  EXPECT_FALSE(first->texture->hasSize());
  EXPECT_TRUE(first->drawn()->hasSize());
  advanceClock(61'000);
  second->drawn();
  EXPECT_FALSE(first->texture->hasSize());
  third->drawn();
  EXPECT_TRUE(second->texture->hasSize());
}

size_t memoryInUse() {
  const struct mallinfo2 now = mallinfo2();
  return now.uordblks + now.hblkhd;
}

TEST(Gradients, TakeBoundedMemory) {
  const size_t before = memoryInUse();
  const auto draw = [](double angle, int apart) {
    for (uint32_t colour = 0; colour < 1000; ++colour, advanceClock(apart))
      rd_defineGradientFill(angle, 0, 1, 1, &colour, nullptr, nullptr, nullptr)->drawn();
  };
  draw(0.2, 20);
  EXPECT_LT(memoryInUse(), before + 100'000'000) << "as a server leaves them behind that shows thousands of drawings";
  draw(0.3, 0);
  EXPECT_LT(memoryInUse(), before + 300'000'000) << "in one drawing";
}

TEST(Textures, GiveTheirMemoryBackAlsoWhereALineStillNamesThem) {
  const size_t before = memoryInUse();
  rd_defineTexture(700, nullptr, 1024, 1024, 0, 1, std::vector<uint32_t>(1 << 20).data());
  rd_setLineTexture(700, 700);
  rd_deleteTexture(700);
  EXPECT_LT(memoryInUse(), before + 100'000);
}

// Whatever the numbers, there is a texture, and one only.
TEST(Gradients, SurviveAnyNumbers) {
  const double odd[] = {0, -1, 1e300, std::nan(""), INFINITY, 0.5};
  const uint32_t stops[] = {1, 0x80FFFFFF, 3};
  for (const double a : odd)
    for (const double b : odd)
      for (const int mode : {1, 2, 3, 4, 0, std::numeric_limits<int>::min()}) {
        const double positions[] = {a, b, 0.3}, vector[] = {b, a, 0};
        const auto define = [&] { return rd_defineGradientFill(a, b, mode, 3, stops, positions, vector, nullptr); };
        const GradientFill* gradient = define();
        ASSERT_TRUE(gradient && gradient->texture);
        ASSERT_EQ(define(), gradient);
      }
}

}  // namespace
