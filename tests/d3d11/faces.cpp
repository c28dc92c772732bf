#include <random>

#include "tests/d3d11/both.h"

namespace {

constexpr uint16_t quad[] = {0, 1, 2, 3};

// Their sides run between pixels: both back ends have the same ones.
TEST_F(Both, FillTheSamePixels) {
  std::minstd_rand random(3);
  std::uniform_real_distribution<float> x(-10, 138), y(-10, 106), colour(0, 1);
  for (int i = 0; i < 200; ++i) {
    const float rgba[] = {colour(random), colour(random), colour(random), 1};
    Look look;
    std::copy_n(rgba, 4, look.colour);
    set([&](RDGlib& g) { g.setLook(look); });
    Vec3f p[4];
    for (Vec3f& c : p) c = {x(random), y(random), -0.5f - 0.002f * float(i % 7)};
    if (i & 1) p[1].y = p[0].y, p[3].x = p[0].x, p[2] = {p[1].x, p[3].y, p[0].z};
    faces({.kind = i & 1 ? FaceKind::Quads : FaceKind::Triangles,
           .indexCount = size_t(i & 1 ? 4 : 3),
           .indices = quad,
           .vertexCount = 4,
           .positions = p});
  }
  EXPECT_LE(kelvor.picture().differences(devicePicture()), 8u);
}

// Boxes for occlusion queries: what lies behind does not count, and nothing is painted.
TEST_F(Both, CountsWhatWouldBeSeen) {
  const Vec3f before[] = {{10, 10, -0.5f}, {40, 10, -0.5f}, {40, 40, -0.5f}, {10, 40, -0.5f}};
  faces({.kind = FaceKind::Quads, .indexCount = 4, .indices = quad, .vertexCount = 4, .positions = before});
  const auto seen = [&](std::initializer_list<Vec3f> triangles, std::initializer_list<Vec3f> edges) {
    const auto samples = device_->countSeen({triangles.begin(), triangles.size()}, {edges.begin(), edges.size()});
    device->finish();
    return device->count(*samples).value_or(~0ull);
  };
  EXPECT_EQ(seen({{12, 12, -0.6f}, {12, 32, -0.6f}, {32, 12, -0.6f}}, {}), 0u);
  EXPECT_EQ(
      seen({{10, 60, -0.6f}, {20, 60, -0.6f}, {10, 70, -0.6f}, {20, 60, -0.6f}, {20, 70, -0.6f}, {10, 70, -0.6f}}, {}),
      100u);
  EXPECT_NEAR(double(seen({}, {{20.5f, 30.5f, -0.6f}, {60.5f, 30.5f, -0.6f}})), 21, 1);  // behind the face for a half
  EXPECT_TRUE(samePicture(kelvor.picture(), devicePicture()));
}

// One face a pixel: the software back end lights corners, which then are the pixels.
TEST_F(Both, LightAlike) {
  kelvor.element.rangeMin = {-1e3f, -1e3f, -1e3f}, kelvor.element.rangeMax = {1e3f, 1e3f, 1e3f};  // cones may reach it
  std::minstd_rand random(5);
  const auto number = [&](float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); };
  const auto direction = [&] { return normalized(Vec3f{number(-1, 1), number(-1, 1), number(-1, 1)}); };
  for (int round = 0; round < 40; ++round) {
    const bool perspective = round & 1;
    perspective ? kelvor.perspective(1, 0.75f, 1, 100) : kelvor.parallel(0, 96, 128, 0, 0, 1);
    LightRecord lights[4];
    for (size_t i = 0; i < 4; ++i) {
      LightRecord& l = lights[i];
      if (i < 3) l.next = &lights[i + 1];
      l.kind = i ? LightKind(random() % 4) : LightKind::Eye;
      l.viewPosition = perspective ? Vec3f{number(-5, 5), number(-5, 5), number(-1, 3)}
                                   : Vec3f{number(0, 128), number(0, 96), number(0, 40)};
      if (!i) l.viewPosition = {};
      l.viewDirection = direction();
      l.cosHalfInner = number(0.6f, 0.95f), l.cosHalfOuter = number(-0.9f, 0.55f);
      l.isAttenuated = random() & 1, l.attenuationDistance = number(2, 60);
      l.isD2Intensity = !l.isAttenuated && random() & 1, l.d2Factor = number(1, 400);
      for (int k = 0; k < 3; ++k) l.colour[k] = number(0, 0.6f);
    }
    RenderMaterial material;
    for (int k = 0; k < 3; ++k) {
      material.color[k] = number(0, 1), material.specular[k] = number(0, 0.5f), material.emissive[k] = number(0, 0.1f);
      material.diffuse[k] = material.color[k] * material.diffuseCoef,
      material.ambient[k] = material.color[k] * material.ambientCoef;
    }
    material.power = number(1, 100);
    kelvor.state.tone.apply = round & 2, kelvor.state.tone.scale = number(0.5f, 2),
    kelvor.state.tone.whiteTerm = number(0, 0.5f);
    begin();
    Look look;
    look.light = Look::Light::Full, look.material = material;
    set([&](RDGlib& g) { g.applyLights(lights), g.setLook(look); });
    for (int y = 0; y < 96; y += 2)
      for (int x = 0; x < 128; x += 2) {
        const float depth = perspective ? number(2, 9) : 0.5f;
        const auto place = [&](float dx, float dy) {
          const float px = float(x) + dx, py = float(y) + dy;
          return perspective ? Vec3f{(px / 64 - 1) * depth, -(py / 48 - 1) * 0.75f * depth, -depth}
                             : Vec3f{px, py, -depth};
        };
        const Vec3f p[] = {place(-0.01f, -0.01f), place(0.01f, -0.01f), place(0.01f, 0.01f), place(-0.01f, 0.01f)},
                    n = direction(), normals[] = {n, n, n, n};
        faces({.kind = FaceKind::Quads,
               .indexCount = 4,
               .indices = quad,
               .vertexCount = 4,
               .positions = p,
               .normals = normals});
      }
    const Picture expected = kelvor.picture(), painted = devicePicture();
    EXPECT_TRUE(samePicture(expected, painted, 2)) << round;
    if (HasFailure()) return void((expected.writePng("light_kelvor.png"), painted.writePng("light_device.png")));
  }
}

}  // namespace
