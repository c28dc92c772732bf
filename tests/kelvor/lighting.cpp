#include "kelvor/lighting.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "kelvor/raster/selection.h"
#include "resources/light.h"
#include "tests/kelvor/painter.h"

namespace {

using namespace kelvor;

KelvorLighting material(float power = 16) {
  KelvorLighting l;
  l.material.power = power;
  std::fill_n(l.material.diffuse, 4, 1.0f), std::fill_n(l.material.specular, 3, 1.0f);
  l.material.diffuseFactor = l.material.specularFactor = 1;
  return l;
}
LightRecord light(LightKind kind) {
  LightRecord l;
  l.kind = kind;
  l.viewPosition = {0, 0, 10}, l.viewDirection = {0, 0, -1};
  l.colour[0] = 1;
  return l;
}
LitColour lit(const Lighting& lighting, Vec3f at, const Vec3f* colour = nullptr) {
  const Vec3f up{0, 0, 1};
  LitColour lit;
  lighting.light({.positions = &at, .normals = &up, .colours = colour}, 1, &lit);
  return lit;
}
LitColour lit(const LightRecord& l, const KelvorLighting& view, Vec3f at = {}, const KelvorSphere& sphere = {}) {
  Lighting lighting;
  lighting.setList(&l);
  lighting.sortFor({&l}, [&] { return sphere; });
  lighting.setMaterial(view);
  return lit(lighting, at);
}

// The exponent keeps sixteenths for small values, whole steps for large ones, and stays within 1 to 128.
TEST(Lighting, Highlights) {
  const float cosine = 0.97f;
  LightRecord sun = light(LightKind::Directional);
  sun.viewDirection = {std::sqrt(1 - cosine * cosine), 0, -cosine};
  const float cases[][2] = {{0, 1},      {0.7f, 1},  {2.75f, 2.75f}, {1.0625f, 1.0625f}, {5.1f, 5},
                            {17.9f, 17}, {300, 128}, {-5, 1},        {NAN, 1},           {INFINITY, 128}};
  for (const auto& [power, exponent] : cases)
    EXPECT_NEAR(lit(sun, material(power)).specular[0], std::pow(cosine, exponent), 2e-6) << power;
  sun.viewDirection = {std::sqrt(1 - 0.25f), 0, -0.5f};
  EXPECT_EQ(lit(sun, material(16)).specular[0], 0);  // below a thousandth
}

TEST(Lighting, KindsOfLight) {
  EXPECT_FLOAT_EQ(lit(light(LightKind::Directional), material()).diffuse[0], 1);
  LightRecord lamp = light(LightKind::Point);
  EXPECT_FLOAT_EQ(lit(lamp, material()).diffuse[0], 1);
  lamp.isD2Intensity = 1, lamp.d2Factor = 50.5f;
  EXPECT_FLOAT_EQ(lit(lamp, material()).diffuse[0], 0.5f);
  lamp.isAttenuated = 1, lamp.attenuationDistance = 10;
  EXPECT_FLOAT_EQ(lit(lamp, material()).diffuse[0], 0.5f);

  // Without a place it shines from the eye, which in parallel views is infinitely far away.
  LightRecord eye;
  eye.colour[0] = 1;
  for (const float x : {0.0f, 300.0f}) EXPECT_FLOAT_EQ(lit(eye, material(), {x, 0, -10}).diffuse[0], 1);

  // Ten units in front of the spot its full light reaches 45 degrees, its cone 60.
  LightRecord spot = light(LightKind::Spot);
  spot.cosHalfInner = std::sqrt(0.5f), spot.cosHalfOuter = 0.5f;
  const KelvorSphere sphere{{0, 0, 0}, 20};
  EXPECT_NEAR(lit(spot, material(), {9, 0, 0}, sphere).diffuse[0], 10 / std::sqrt(181.0), 1e-5);
  EXPECT_GT(lit(spot, material(), {13, 0, 0}, sphere).diffuse[0], 0.0f);
  EXPECT_EQ(lit(spot, material(), {18, 0, 0}, sphere).diffuse[0], 0.0f);
  // An element wholly beyond the cone gets nothing, one wholly in the full light is lit as by a lamp.
  EXPECT_EQ(lit(spot, material(), {}, {{40, 0, 0}, 1}).diffuse[0], 0.0f);
  EXPECT_FLOAT_EQ(lit(spot, material(), {18, 0, 0}, {{0, 0, 0}, 1}).diffuse[0], 10 / std::sqrt(424.0f));
}

TEST(Lighting, ColoursOfVertices) {
  KelvorLighting view = material();
  view.ambient[0] = 0.5f;
  view.material.ambient[0] = 0.5f, view.material.ambientFactor = 0.4f, view.material.emissive[0] = 0.125f;
  Lighting lighting;
  lighting.setMaterial(view);
  const Vec3f half{0.5f, 0, 0};
  EXPECT_FLOAT_EQ(lit(lighting, {}).diffuse[0], 0.375f);
  EXPECT_FLOAT_EQ(lit(lighting, {}, &half).diffuse[0], 0.225f);
  // In a pass for one light only that light counts.
  const LightRecord sun = light(LightKind::Directional);
  lighting.setOptions(true, &sun);
  lighting.sortFor({}, [] { return KelvorSphere(); });
  lighting.setMaterial(view);
  EXPECT_FLOAT_EQ(lit(lighting, {}).diffuse[0], 1);

  view = material();
  view.clampTones = true;
  const LitColour bright = lit(sun, view);
  EXPECT_FLOAT_EQ(bright.diffuse[0] + bright.specular[0], 1);
}

// Any vertices under any lights, to the last bit, and no colour beyond the last vertex.
TEST(Lighting, SeveralVerticesAreLitAsOne) {
  std::mt19937 random(1);
  const auto number = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
  const auto vector = [&](float size) { return Vec3f{number(-size, size), number(-size, size), number(-size, size)}; };
  const auto one = [&](unsigned n) { return random() % n == 0; };
  for (int round = 0; round < 300; ++round) {
    LightTerms terms;
    for (LightTerms::Lights* lights : {&terms.lights, &terms.otherLights})
      for (auto* kind : {&lights->directional, &lights->point, &lights->spot})
        for (auto i = random() % 3; i > 0; --i) {
          LightRecord& l = kind->emplace_back();
          l.viewPosition = vector(30), l.viewDirection = unit(vector(1));
          for (float& c : l.colour) c = number(0, 2);
          l.kind = one(3) ? LightKind::Eye : LightKind::Point, l.isAttenuated = one(3), l.isD2Intensity = one(2);
          l.attenuationDistance = number(1, 50), l.d2Factor = number(1, 500);
          l.cosHalfOuter = number(-0.2f, 0.7f), l.cosHalfInner = number(0.7f, 0.9f);
        }
    for (LightTerms::Material* m : {&terms.material, &terms.otherMaterial})
      for (int i = 0; i < 3; ++i)
        m->ambient[i] = number(0, 1), m->colourArrayAmbient[i] = m->emission[i] = number(0, 1);
    terms.hasOthers = one(2), terms.exponent = 1 + random() % 128, terms.fraction = random() % 16;
    terms.view = material();
    terms.view.mapTones = one(2), terms.view.clampTones = one(2);
    terms.view.toneScale = number(0, 2), terms.view.whiteTerm = number(0, 2);

    constexpr size_t most = 40;
    Vec3f positions[most], normals[most], colours[most];
    for (size_t i = 0; i < most; ++i)
      positions[i] = one(9) ? Vec3f{} : vector(20), normals[i] = unit(vector(1)), colours[i] = vector(1);
    const UnlitVertices v{positions, one(4) ? nullptr : normals, one(2) ? nullptr : colours, {0, 0, 1}, one(2), one(2)};
    const size_t count = 1 + random() % most;
    LitColour alone[most + 1], together[most + 1];
    std::memset(alone, 1, sizeof alone);
    lane::shine(terms, v, count, alone);
    for (Shine* const several :
         {hasEightLanes() ? lanes::shine : nullptr, hasSixteenLanes() ? lanes16::shine : nullptr}) {
      if (!several) continue;
      std::memset(together, 1, sizeof together);
      several(terms, v, count, together);
      ASSERT_EQ(std::memcmp(together, alone, sizeof alone), 0) << round;
    }
  }
}

TEST(Lighting, SamplesOfTheViewVolume) {
  Painter p;
  p.perspective(1, 1, 1, 10);
  LightRecord lamp = light(LightKind::Point);
  lamp.viewPosition = {0, 0, 0};
  p.context.ambient[0] = 0.5f;
  float first[3 * 400], second[3 * 400];
  for (float* out : {first, second}) {
    p.kelvor->prepareSceneSampling(&p.context);
    p.kelvor->applyLights(&lamp);
    p.kelvor->prepareViewVolumeLighting();
    p.kelvor->sampleLitColours(400, out);
  }
  EXPECT_TRUE(std::equal(first, first + 1200, second));
  // Every face turns to the eye, where the lamp is: diffuse up to 0.6, a highlight up to 0.3, ambient 0.1.
  const auto [least, most] = std::minmax_element(first, first + 1200, [](float a, float b) { return a < b; });
  EXPECT_FLOAT_EQ(*least, 0.04f);  // blue
  EXPECT_GT(*most, 0.9f);
  EXPECT_LE(*most, 1.0001f);
  for (int i = 0; i < 1200; i += 3) EXPECT_GT(first[i], 0.1f);
}

}  // namespace
