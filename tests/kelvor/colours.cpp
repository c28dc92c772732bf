// What a pixel becomes, in every kind of draw, colour source and pass.
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "kelvor/raster/convert.h"
#include "tests/kelvor/painter.h"

namespace {

// One texel, and a view of one colour.
struct Scene : Painter {
  TextureRecord texture;
  uint8_t texel[4] = {255, 255, 255, 255};
  RenderMaterial material;
  LightRecord light;

  explicit Scene(uint32_t before) : Painter(8, 8, before) {
    texture.width = texture.height = texture.storageWidth = texture.storageHeight = 1;
    texture.bytesPerTexel = 4, texture.levelCount = 1, texture.alphaMode = 1;
    texture.levels[0] = texel;
    light.kind = LightKind::Directional, light.viewDirection = {0, 0, -1};
    std::fill_n(light.colour, 3, 1.0f);
    for (float* c : {material.diffuse, material.specular, material.ambient}) std::fill_n(c, 3, 0.0f);
  }
  void useTexel(uint8_t grey, uint8_t opacity) {
    std::fill_n(texel, 3, grey), texel[3] = opacity;
    useTexture(*kelvor, &texture, 1, {.alphaThreshold = 0});
  }
  // The light falls straight on the face, so the lit colour is that of the material.
  void useLight(float r, float g, float b, float specular = 0) {
    material.diffuse[0] = r, material.diffuse[1] = g, material.diffuse[2] = b;
    std::fill_n(material.specular, 3, specular);
    lightUp(*kelvor, &material, &light);
  }
  void face(const Vec3f* colours = nullptr) {
    const Vec3f corners[] = {{1, 1, 0}, {7, 1, 0}, {7, 7, 0}, {1, 7, 0}}, up{0, 0, 1};
    const Vec2f uv[4];
    const uint16_t indices[] = {0, 1, 2, 3};
    kelvor->setConstantNormal(&up);
    kelvor->setVertexArrays(4, corners, nullptr, colours, uv);
    kelvor->drawIndexed(4, 4, indices);
  }
  // What this draws is added.
  void inOneLight(const std::function<void()>& draw) {
    kelvor->shadowFinalPass(&light);
    draw();
    std::fill(stencil.begin(), stencil.end(), uint8_t(StencilBit::Lit));
    kelvor->endShadowFinalPass();
  }
  void face(const Vec3f& c) {
    const Vec3f colours[] = {c, c, c, c};
    face(colours);
  }
  // Through the middle of the pixel, or as far above it as its weight asks. As part of a string it is soft.
  void line(const Vec3f* own = nullptr, float above = 0) {
    const Vec3f ends[] = {{1, 4.01f - above, 0}, {7, 4.01f - above, 0}};
    const Vec3f colours[] = {own ? *own : Vec3f{}, own ? *own : Vec3f{}};
    kelvor->setVertexArrays(2, ends, nullptr, own ? colours : nullptr);
    kelvor->drawLineStrings(LineFlag::LoneSegment);
  }
  // Four pixels wide; smoothed, it covers half of the pixel.
  void wideLine(bool smoothed, const Vec3f* own = nullptr) {
    const float y = smoothed ? 6.248f : 5.748f;
    const Vec3f ends[] = {{1, y, 0}, {7, y, 0}};
    const Vec3f colours[] = {own ? *own : Vec3f{}, own ? *own : Vec3f{}};
    kelvor->look().smoothing = Look::Smoothing(smoothed), kelvor->look().width = 4;
    kelvor->setVertexArrays(2, ends, nullptr, own ? colours : nullptr);
    kelvor->drawLineStrings(LineFlag::LoneSegment);
  }
};

uint32_t pixel(uint32_t a, uint32_t r, uint32_t g, uint32_t b) { return a << 24 | r << 16 | g << 8 | b; }

TEST(Colours, EveryKindOfPixel) {
  const Vec3f white{1, 1, 1}, orange{1, 0.5f, 0.25f};
  struct Case {
    const char* name;
    uint32_t before, after;
    std::function<void(Scene&)> draw;
    int covered = -1;  // the alpha plane, where it knows more than the word
  };
  const Case cases[] = {
      {"opaque, coloured corners keep their hue", pixel(9, 9, 9, 9), pixel(128, 255, 127, 64),
       [](Scene& s) {
         s.setColor(0, 0, 0, 0.5f), s.face({2, 1, 0.5f});
       }},
      {"opaque, texel, lit with a highlight", pixel(9, 9, 9, 9), pixel(255, 192, 128, 64),
       [](Scene& s) {
         s.useTexel(128, 128), s.kelvor->look().blends = false;
         s.useLight(1, 0.5f, 0, 0.25f), s.face();
       }},
      {"half transparent texel", pixel(255, 100, 100, 100), pixel(255, 178, 178, 178),
       [](Scene& s) { s.useTexel(255, 128), s.face(); }},
      {"half transparent texel, lit: cut out", pixel(255, 100, 100, 100), pixel(255, 255, 255, 255),
       [](Scene& s) { s.useTexel(255, 128), s.useLight(1, 1, 1), s.face(); }},
      {"half transparent texel, lit, in the order of a list", pixel(255, 100, 100, 100), pixel(255, 178, 178, 178),
       [](Scene& s) {
         s.context.passKind = PassKind::AtOnce;
         s.useTexel(255, 128), s.useLight(1, 1, 1), s.face();
       }},
      {"added texel", pixel(128, 200, 100, 50), pixel(128, 255, 198, 170),
       [&](Scene& s) { s.useTexel(255, 255), s.inOneLight([&] { s.face(); }); }},
      {"added texel, coloured corners", pixel(128, 200, 100, 50), pixel(128, 255, 198, 170),
       [&](Scene& s) { s.useTexel(255, 255), s.inOneLight([&] { s.face(white); }); }},
      {"added line", pixel(128, 200, 100, 50), pixel(128, 255, 198, 170),
       [&](Scene& s) { s.inOneLight([&] { s.line(&white); }); }},
      {"multiply pass, lit", pixel(77, 200, 100, 50), pixel(77, 100, 50, 25),
       [](Scene& s) {
         s.kelvor->beginMultiplyPass(), s.kelvor->look().blends = true;
         s.useLight(0.5f, 0.5f, 0.5f), s.face();
       },
       166},
      {"multiply pass, texel", pixel(77, 200, 100, 50), pixel(77, 190, 95, 48),
       [](Scene& s) {
         s.kelvor->beginMultiplyPass(), s.useTexel(128, 255);
         s.setColor(0.1f, 0.1f, 0.1f, 0.1f), s.face();
       },
       86},
      {"multiply pass, texel, coloured corners", pixel(77, 200, 100, 50), pixel(77, 190, 95, 48),
       [&](Scene& s) {
         s.kelvor->beginMultiplyPass(), s.useTexel(128, 255);
         s.setColor(0.1f, 0.1f, 0.1f, 0.1f), s.face(white);
       },
       86},
      {"transparent colour", pixel(128, 0, 0, 255), pixel(160, 64, 0, 191),
       [](Scene& s) { s.kelvor->look().blends = true, s.setColor(1, 0, 0, 0.25f), s.face(); }},
      {"transparent line of half weight", pixel(0, 255, 0, 0), pixel(64, 255, 64, 64),
       [](Scene& s) {
         s.kelvor->look().blends = true, s.setColor(1, 1, 1, 0.5f);
         s.kelvor->look().smoothing = Look::Smoothing(1), s.line(nullptr, 0.757f);
       }},
      {"opaque line, own colours", pixel(9, 9, 9, 9), pixel(255, 255, 127, 64),
       [](Scene& s) {
         const Vec3f bright{2, 1, 0.5f};
         s.line(&bright);
       }},
      {"opaque smoothed line, own colours", pixel(128, 255, 255, 255), pixel(191, 255, 192, 128),
       [](Scene& s) {
         const Vec3f own{1, 0.5f, 0};
         s.kelvor->look().smoothing = Look::Smoothing(1), s.line(&own, 0.76f);
       }},
      {"multiply pass, own colours of a line", pixel(77, 200, 100, 50), pixel(77, 191, 100, 47),
       [](Scene& s) {
         const Vec3f strong{0.5f, 1, 0.25f};
         s.kelvor->beginMultiplyPass(), s.kelvor->look().blends = true, s.line(&strong);
       },
       83},
      {"multiply pass, one colour", pixel(255, 200, 100, 50), pixel(255, 100, 50, 25),
       [](Scene& s) {
         s.kelvor->beginMultiplyPass(), s.kelvor->look().blends = true;
         s.setColor(0.5f, 0.5f, 0.5f, 0.5f), s.face();
       }},
      {"half covered by a wide line, own colours", pixel(0, 0, 0, 0), pixel(128, 128, 64, 32),
       [&](Scene& s) { s.wideLine(true, &orange); }},
      {"half covered by a wide line", pixel(255, 0, 0, 255), pixel(255, 128, 128, 255),
       [](Scene& s) { s.kelvor->look().blends = true, s.setColor(1, 1, 1), s.wideLine(true); }},
      {"half covered after shadows", pixel(255, 0, 0, 255), pixel(255, 128, 128, 255),
       [](Scene& s) {
         s.inOneLight([] {}), s.kelvor->endShadows();
         s.setColor(1, 1, 1), s.wideLine(true);
       }},
      {"multiply pass, half covered", pixel(200, 128, 64, 32), pixel(200, 64, 32, 16),
       [](Scene& s) {
         s.kelvor->beginMultiplyPass(), s.kelvor->look().blends = true;
         s.setColor(0.5f, 0.5f, 0.5f), s.wideLine(true);
       },
       228},
      {"added wide line, own colours", pixel(128, 200, 100, 50), pixel(128, 255, 127, 63),
       [&](Scene& s) { s.inOneLight([&] { s.wideLine(false, &orange); }); }},
      {"vertex colours switched off", pixel(0, 0, 0, 0), pixel(255, 0, 255, 0),
       [&](Scene& s) { s.setColor(0, 1, 0), s.kelvor->look().ownColours = false, s.face(white); }},
  };
  for (const Case& c : cases) {
    Scene scene(c.before);
    c.draw(scene);
    EXPECT_EQ(scene.at(4, 4), c.after) << c.name << std::hex << ": " << scene.at(4, 4) << " for " << c.after;

    // The float planes keep what lies beyond 1; limited like a word they show the same, but for the last bit.
    Scene floats(c.before);
    floats.useFloats();
    float* rgb = &floats.colour[size_t(3) * (4 * 8 + 4)];
    float& opacity = floats.alpha[4 * 8 + 4];
    for (int i = 0; i < 3; ++i) rgb[i] = float(c.before >> (16 - 8 * i) & 255) / 255;
    opacity = float(c.before >> 24) / 255;
    c.draw(floats);
    const uint32_t shown = kelvor::pack(kelvor::Channels{rgb[0] * 255, rgb[1] * 255, rgb[2] * 255, opacity * 255});
    for (int shift = 0; shift < 24; shift += 8)
      EXPECT_NEAR(int(shown >> shift & 255), int(c.after >> shift & 255), 1) << c.name << " on floats";
    EXPECT_NEAR(int(shown >> 24), c.covered < 0 ? int(c.after >> 24) : c.covered, 1) << c.name << " on floats";
  }
}

TEST(Colours, WhatLiesBeforeTheViewHasNoAlpha) {
  const Vec3f slope[] = {{0, 0, -0.5f}, {8, 0, 0.5f}, {8, 8, 0.5f}, {0, 8, -0.5f}};
  const uint16_t face[] = {0, 1, 2, 3};
  for (const bool isLine : {false, true}) {
    Scene s(0);
    s.useFloats();
    s.setColor(1, 1, 1);
    if (isLine) {
      const Vec3f ends[] = {{0, 4, -0.5f}, {8, 4, 0.5f}};
      s.kelvor->look().width = 4, s.kelvor->setVertexArrays(2, ends), s.kelvor->drawLineStrings(0);
    } else {
      s.kelvor->setVertexArrays(4, slope), s.kelvor->drawIndexed(4, 4, face);
    }
    EXPECT_EQ(s.alpha[4 * 8 + 1], 1) << isLine;
    EXPECT_EQ(s.alpha[4 * 8 + 6], 0) << isLine;
  }
}

}  // namespace
