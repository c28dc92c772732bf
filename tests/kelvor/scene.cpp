// A small scene of all kinds of primitives, beside a stored picture. When it differs, the new one lies in /tmp.
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include "draw/tess_lists.h"
#include "kelvor/raster/convert.h"
#include "tests/kelvor/painter.h"

namespace {

struct Scene : Painter {
  static constexpr int side = 160;
  std::vector<uint8_t> texels[3];
  TextureRecord checks;
  RenderMaterial material;
  LightRecord sun, sky;

  Scene() : Painter(2 * side, side) {
    // Checks of two colours; the smaller levels are their mean.
    checks.storageWidth = checks.storageHeight = checks.width = checks.height = 4;
    checks.bytesPerTexel = 4, checks.levelCount = 3;
    for (int level = 0; level < 3; ++level) {
      for (int i = 0; i < 16 >> 2 * level; ++i)
        for (const int c : {60, 120, 220, 255})
          texels[level].push_back(uint8_t(level ? (c + 255) / 2 : (i + i / 4) % 2 ? 255 : c));
      checks.levels[level] = texels[level].data();
    }
    sun.kind = LightKind::Directional, sun.viewDirection = {0.5f, -0.4f, -0.77f}, std::fill_n(sun.colour, 3, 1.0f);
    sky.next = &sun, std::fill_n(sky.colour, 3, 0.2f);
    material.diffuse[0] = 0.9f, material.diffuse[1] = 0.6f, material.diffuse[2] = 0.3f;
  }

  // A cone with its cap, standing on the point.
  void cone(const Vec3f& foot, float radius, float tall, float up) {
    constexpr size_t n = 24;
    const Vec3f a{radius, 0, 0}, b{0, 0, radius};
    const Ring normals{{0, radius / tall * up, 0}, {1, 0, 0}, {0, 0, 1}, n};
    ConeSet set;
    set.rings[0] = {foot, a, b, n}, set.rings[1].centre = foot + Vec3f{0, tall * up, 0};
    set.normals = &normals, set.caps[0] = true;
    kelvor->drawSolid(set);
  }
  // A textured square of two triangles with its edges.
  void sheet(const Vec3f& corner, const Vec3f& a, const Vec3f& b) {
    TessVertex v[4];
    const Vec3f n = normalized(cross(a, b));
    for (int i = 0; i < 4; ++i) {
      const float along = i == 1 || i == 2, across = i > 1;
      v[i].position = corner + a * along + b * across, v[i].normal = n;
      v[i].u = 2 * along, v[i].v = 2 * across;
    }
    TessTriangle second{nullptr, {&v[2], &v[3], &v[0]}}, first{&second, {&v[0], &v[1], &v[2]}};
    TessSegment edges[4];
    for (int i = 0; i < 4; ++i) edges[i] = {i < 3 ? &edges[i + 1] : nullptr, {&v[i], &v[(i + 1) % 4]}};
    TessLists lists{edges, &first, nullptr, 4, 2, 0};
    numberVertices(lists);
    kelvor->drawMesh(0, lists);
  }
  void strip(std::vector<Vec3f> points) {
    kelvor->setVertexArrays(points.size(), points.data());
    kelvor->drawLineStrings(0);
  }

  void paint() {
    // Left: parallel.
    parallel(0, 0, side, side, 0, 100);
    kelvor->setViewport(0, 0, side, side);
    lightUp(*kelvor, &material, &sky);
    cone({45, 90, -50}, 30, 50, 1);
    useTexture(*kelvor, &checks, 0);
    sheet({85, 80, -60}, {60, -10, 0}, {5, 60, 0});
    useTexture(*kelvor, nullptr, 0), kelvor->look().light = Look::Light::None;
    setColor(0, 0, 0.7f);
    kelvor->look().style = 0xF888F888;
    strip({{10, 60, 0}, {60, 30, 0}, {110, 60, 0}, {150, 20, 0}});
    kelvor->look().style = 0;
    kelvor->look().smoothing = Look::Smoothing(1), kelvor->look().blends = true;
    strip({{10, 50, 0}, {60, 20, 0}, {110, 50, 0}, {150, 10, 0}});
    const Vec3f points[] = {{20, 15, 0}, {40, 15, 0}, {100, 15, 0}};
    const uint8_t rgb[] = {255, 0, 0, 0, 160, 0, 255, 128, 0};
    kelvor->look().width = 13;
    kelvor->setVerticesByteColours(3, points, rgb);
    kelvor->drawPoints();
    kelvor->look().smoothing = Look::Smoothing(0), kelvor->look().width = 1, kelvor->look().blends = false;

    // Right: in perspective, a floor from behind the eye to the distance.
    perspective(1, 1, 0.1f, 200);
    kelvor->setViewport(side, 0, side, side);
    lightUp(*kelvor, &material, &sky);
    cone({-1, -1, -4}, 0.8f, 1.8f, 1);
    useTexture(*kelvor, &checks, 0);
    sheet({-20, -1, 2}, {40, 0, 0}, {0, 0, -60});
    sheet({0.4f, -1, -3}, {2, 0, -2}, {0, 2, 0});
    useTexture(*kelvor, nullptr, 0), kelvor->look().light = Look::Light::None;
    setColor(0.7f, 0, 0);
    strip({{-3, 1, -3}, {0, 0.5f, -2}, {3, 1, -3}, {0.5f, 0.2f, 1}});
  }
};

Picture stored(const std::string& path) {
  Picture picture;
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_file(&image, path.c_str())) return picture;
  image.format = PNG_FORMAT_BGRA;
  picture.width = int(image.width), picture.height = int(image.height);
  picture.pixels.resize(size_t(image.width) * image.height);
  png_image_finish_read(&image, nullptr, picture.pixels.data(), 0, nullptr);
  return picture;
}

TEST(Scene, LooksAsStored) {
  Scene scene;
  scene.paint();
  const Picture picture = scene.picture();
  const auto file = std::filesystem::path(__FILE__).parent_path() / "scene.png";
  // The cosines of another machine may move a pixel.
  const size_t different = picture.differences(stored(file.string()), 2);
  EXPECT_LE(different, 20u);
  if (different > 20) picture.writePng("/tmp/kelvor_scene.png");
}

TEST(Scene, FloatsShowTheSame) {
  Scene words, floats;
  floats.useFloats(false);
  std::fill(floats.colour.begin(), floats.colour.end(), 1.0f);
  words.paint(), floats.paint();
  Picture shown = words.picture();
  for (size_t i = 0; i < shown.pixels.size(); ++i) {
    const float* c = &floats.colour[3 * i];
    shown.pixels[i] = kelvor::pack(kelvor::Channels{c[0] * 255, c[1] * 255, c[2] * 255, 255});
  }
  EXPECT_TRUE(samePicture(shown, words.picture(), 2));
  EXPECT_EQ(words.depth, floats.depth);
}

}  // namespace
