// Lists of lights and what the host's calls make of them.
#include "resources/light.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "tests/support/failing_memory.h"

namespace {

constexpr float white[] = {1, 1, 1}, red[] = {1, 0, 0};
constexpr double up[] = {0, 0, 2}, zero[] = {0, 0, 0}, place[] = {1, 2, 3};

// A letter for each light, from the head.
std::string kinds(const LightList& lights) {
  std::string all;
  for (const LightRecord* l = lights.head(); l; l = l->next)
    all += l->isFlash ? 'f' : l->isViewFixed ? 'v' : "apds"[int(l->kind)];
  return all;
}

TEST(Lights, KeepTheirOrder) {
  LightList lights;
  EXPECT_TRUE(lights.empty());
  EXPECT_FALSE(addLight(lights, nullptr, {.colour = white, .direction = zero}));
  EXPECT_EQ(kinds(lights), "a");
  EXPECT_TRUE(addLight(lights, nullptr, {.colour = white, .position = place, .direction = zero}));
  EXPECT_TRUE(addLight(lights, nullptr, {.colour = white, .position = place, .direction = up}));
  setPortraitLights(lights, white, red, false);
  setFlashLight(lights, nullptr, white);
  setFlashLight(lights, nullptr, red);
  setPortraitLights(lights, red, white, false);
  EXPECT_TRUE(addLight(lights, nullptr, {.colour = white, .direction = up}));
  EXPECT_EQ(kinds(lights), "afvvpsd");
  EXPECT_EQ(lights.head()->next->colour[1], 0) << "the second flash light replaced the first";
  EXPECT_EQ(lights.head()->next->next->colour[1], 0);
  EXPECT_EQ(lights.tail()->direction.z, 1);
  const LightRecord* head = lights.head();
  lights.clear();
  EXPECT_TRUE(lights.empty() && !lights.tail());

  setPortraitLights(lights, white, white, false);
  EXPECT_EQ(lights.head(), head) << "an open frame may still have it";
  EXPECT_EQ(lights.tail(), lights.head()->next->next);
}

TEST(Lights, ConesAndFalloff) {
  LightList lights;
  const auto add = [&](LightArgs args) {
    args.colour = white;
    addLight(lights, nullptr, args);
    return *lights.tail();
  };
  EXPECT_EQ(add({.position = place, .direction = up, .outerAngle = 0.001, .innerAngle = 0.001}).cosHalfOuter, 0);
  const LightRecord cone = add({.position = place, .direction = up, .outerAngle = 1, .innerAngle = 0});
  EXPECT_FLOAT_EQ(cone.cosHalfOuter, 0.87758256f);
  EXPECT_EQ(cone.cosHalfInner, 1);
  EXPECT_EQ(add({.position = place, .direction = up, .outerAngle = 1, .innerAngle = 2}).cosHalfInner,
            cone.cosHalfOuter);
  EXPECT_TRUE(add({.position = place, .attenuationDistance = 0.001}).isAttenuated);
  EXPECT_FALSE(add({.position = place, .attenuationDistance = 0.0009}).isAttenuated);
  EXPECT_FALSE(add({.direction = up, .d2Factor = 5}).isD2Intensity) << "without a position";
  const double none[] = {NAN, 0, 0};
  EXPECT_EQ(add({.position = place, .direction = none}).kind, LightKind::Point);
  EXPECT_FALSE(add({.position = place, .d2Factor = INFINITY}).isD2Intensity);
  const float odd[] = {NAN, 0.5f, INFINITY};
  setAmbientLight(lights, odd);
  EXPECT_EQ(std::vector<float>(lights.head()->colour, lights.head()->colour + 4), (std::vector<float>{0, 0.5f, 0, 1}));
}

TEST(Lights, DefaultSet) {
  for (int most = 0; most < 5; ++most) {  // it is whole once there is memory for it
    allocationsLeft = most;
    try {
      defaultLights();
    } catch (const std::bad_alloc&) {}
    allocationsLeft = INT_MAX;
  }
  const LightRecord* light = defaultLights().head();
  EXPECT_EQ(defaultLights().head(), light);
  EXPECT_FLOAT_EQ(light->colour[0], 0.2f);
  EXPECT_NEAR(light->next->viewDirection.z, -0.816497, 1e-6);
  EXPECT_NEAR(light->next->next->viewDirection.x, -0.393919, 1e-6);
  EXPECT_EQ(light->next->next->next, nullptr);
}

}  // namespace
