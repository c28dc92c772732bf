// Small scenes, each made in two ways that differ in nothing that counts: both look alike.
#include <gtest/gtest.h>

#include <vector>

#include "tests/display/definition.h"
#include "tests/view/scene.h"

namespace {

using Points = std::vector<double>;  // x, y, z each

constexpr uint32_t white = 0xFFFFFF, grey = 0xC0C0C0, clear = 0x80000000;
constexpr int width = 160, height = 120, counting = 120;  // columns: what the ways differ in may stand beside these

// A unit is a pixel, y up.
struct Drawing : Scene {
  Drawing() : Scene(width, height) {
    const double p0[] = {0, 0, -1000}, p1[] = {width, 0, -1000}, p2[] = {0, height, -1000}, p3[] = {0, 0, 1000};
    rd_defineFrustum(view, p0, p1, p2, p3, 1);
  }
  // In perspective, from so high above: there a unit is a pixel at height 0, too.
  void lookFrom(double high, double near) {
    const double eye[] = {width / 2, height / 2, high}, down[] = {0, 0, -1}, up[] = {0, 1, 0};
    rd_defineCamera(view, eye, down, up, -width / 2, width / 2, -height / 2, height / 2, near, 1000, high, 1);
  }
  void sun() {
    const float bright[] = {1, 1, 1};
    const double falls[] = {0.5, 0.3, -0.8};
    rd_viewPhong(view, 0, 0);
    rd_addSolarLight(view, bright, falls);
  }
  void line(uint32_t colour, int32_t wide, const Points& p) {
    element(rd_defineMatSymb(colour, colour, wide, 0),
            [&](RDElement* e) { rd_addLineStrip(e, int(p.size() / 3), p.data()); });
  }
  void area(const RDMatSymb* symbology, double x, double y, double side, double z) {
    element(symbology, [&](RDElement* e) {
      const double corners[] = {x, y, z, x + side, y, z, x + side, y + side, z, x, y + side, z};
      rd_addShape(e, 4, corners, 1);
    });
  }
  void area(uint32_t colour, double x, double y, double side, double z) {
    area(rd_defineMatSymb(colour, colour, 1, 0), x, y, side, z);
  }
  // A picture in the fill colour; with `holes` some of it may be clear, though none is unless `cut`.
  void picture(const RDMatSymb* symbology, bool holes, double x, double y, double side, double z, int cut = 0) {
    std::vector<uint8_t> texels;
    for (int i = 0; i < 32 * 32; ++i) texels.insert(texels.end(), {200, 200, 200, uint8_t(i % 32 < cut ? 0 : 255)});
    const uint32_t texture = 1;
    rd_defineTexture(texture, "picture", 32, 32, holes, 6, texels.data());
    const double corners[] = {x, y, z, x + side, y, z, x, y + side, z, x + side, y + side, z};
    element(symbology, [&](RDElement* e) { rd_addMosaic(e, 1, 1, &texture, corners); });
  }
  // A square with colours at its corners.
  void colouredMesh(const RDMatSymb* symbology, double x, double y, double side, double z, bool lit) {
    const double p[] = {x, y, z, x + side, y, z, x + side, y + side, z, x, y + side, z};
    const float c[] = {1, 0.2f, 0.1f, 1, 0.2f, 0.1f, 1, 0.2f, 0.1f, 1, 0.2f, 0.1f};
    const int32_t at[] = {1, 2, 3, 1, 3, 4};
    element(symbology, [&](RDElement* e) {
      lit ? rd_addIndexedPolys(e, 3, 6, at, nullptr, at, p, nullptr, nullptr, c, 0)
          : rd_addIlluminatedTriMesh(e, 6, at, at, nullptr, p, c, nullptr, 0);
    });
  }
  // Round, without ends: where it is stretched it is made anew, and looks the same.
  static void addPipe(RDElement* e, double x, double y, double tall) {
    constexpr int sides = 8;
    Points p;
    std::vector<int32_t> faces;
    for (int i = 0; i < sides; ++i) {
      const double a = i * 2 * M_PI / sides, u = x + 5 * std::cos(a), v = y + 5 * std::sin(a);
      p.insert(p.end(), {u, v, 0, u, v, tall});
      const int32_t at = 2 * i + 1, next = 2 * ((i + 1) % sides) + 1;
      faces.insert(faces.end(), {at, next, next + 1, at + 1});
    }
    rd_addIndexedPolys(e, 4, 4 * sides, faces.data(), nullptr, nullptr, p.data(), nullptr, nullptr, nullptr, 0);
  }
  // What is drawn from now on shows in this area alone.
  void clipTo(const Points& corners) {
    RDElement* const e = rd_beginElement(cache, nextId++, nullptr);
    rd_addShape(e, int(corners.size() / 3), corners.data(), 1);
    rd_endElement(e);
    rd_defineTransClipFill(view, 1, 0, nullptr, 0, e);
    rd_pushTransClip(view, 1);
  }
  Picture whole() {
    rd_paintFrame(view, 9, nullptr, nullptr);
    return picture();
  }
  using Scene::picture;
};

// In this colour, under an opaque material without one.
const RDMatSymb* underMaterial(uint32_t colour, uint32_t texture = 0) {
  rd_defineFullRenderMaterial(1, nullptr, nullptr, nullptr, 0.7, 0.3, 10, 0, 0, 0, 0, "", 0);
  const double once[] = {0.1, 0, 0, 0, 0.1, 0};
  rd_setRenderTexture(1, texture, 0, once, 2, 1);
  return rd_defineFullMatSymb(0, colour, 1, 0, 0, 0, 0, nullptr, 0, 1);
}

struct Case {
  const char* name;
  void (*draw)(Drawing&, bool other);  // in one way, or in the other
};

const Case cases[] = {
    // Lines beside other things.
    {"lines below a wide one in their plane",
     [](Drawing& d, bool other) {
       d.line(blue, 1, {130, 10, 0, 140, 110, 0});
       for (double y = 40; other && y < 80; y += 10) d.line(blue, 1, {25, y, 10, 95, y + 5, 10});
       d.line(red, 60, {15, 60, 10, 105, 60, 10});
     }},
    {"a tree before one of several lines",
     [](Drawing& d, bool other) {
       rd_viewSmooth(d.view, 0, 0);
       for (double y = 20; y < 100; y += 14) d.line(blue, 1, {5, y, 20, 115, y + 5, 20});
       d.line(blue, 1, {125, 20, 20, 155, 40, 20});
       if (other) d.picture(rd_defineMatSymb(white, white, 1, 0), true, 125, 15, 30, 10, 16);
       d.area(red, 10, 10, 100, 0);
     }},
    {"glass that a clip takes away",
     [](Drawing& d, bool other) {
       const Definition corner{{{-1, -1, 0, -40}}};  // x + y < 40
       rd_viewPhong(d.view, 0, 0);
       rd_defineTransClip(d.view, 1, 0, nullptr, 0, corner.host());
       rd_pushTransClip(d.view, 1);
       const double places[] = {50, 10, 0, 10, 50, 0};
       if (other)
         d.element(rd_defineMatSymb(clear | blue, blue, 3, 0),
                   [&](RDElement* e) { rd_addPoints(e, 2, places, nullptr); });
       rd_popTransClip(d.view);
       d.line(red, 3, {20, 80, 10, 100, 100, 10});
       d.area(underMaterial(white), 125, 20, 30, 0);
     }},
    {"a wide line behind a wall in a clip",
     [](Drawing& d, bool other) {
       rd_viewRasterHLine(d.view, 0, 1);
       d.clipTo({20, 40, 0, 100, 40, 0, 100, 110, 0, 20, 110, 0});
       if (other) d.line(red, 8, {5, 38.5, 5, 115, 38.5, 5});  // its middle beside the clip
       d.area(blue, 5, 5, 110, 50);
     }},
    {"a wide line behind a wall in a slanting clip",
     [](Drawing& d, bool other) {
       rd_viewRasterHLine(d.view, 0, 1);
       d.clipTo({25, 20, 0, 115, 42.5, 0, 100, 105, 0, 10, 82.5, 0});
       if (other) d.line(red, 8, {5, 13.5, 5, 117, 41.5, 5});
       d.area(blue, 2, 2, 115, 50);
     }},
    {"a wide line behind a wall in a clip, in perspective",
     [](Drawing& d, bool other) {
       d.lookFrom(200, 10);
       rd_viewRasterHLine(d.view, 0, 1);
       d.clipTo({25, 20, 0, 115, 42.5, 0, 100, 105, 0, 10, 82.5, 0});
       if (other) d.line(red, 8, {5, 13.5, -1, 117, 41.5, -1});
       d.area(blue, 2, 2, 115, 1);
     }},
    {"a wide half-clear line far away, a little behind a wall",
     [](Drawing& d, bool other) {
       d.lookFrom(200, 0.05);
       d.area(red, 10, 10, 100, 0);
       if (other) d.line(clear | blue, 12, {20, 60, -0.5, 100, 60, -0.5});
     }},
    {"a line before a picture and a mesh that the first paint makes",
     [](Drawing& d, bool) {
       const double higher[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1};
       rd_defineRootTransform(d.view, higher);
       d.line(blue, 1, {5, 20, 10, 95, 55, 10});
       d.picture(rd_defineMatSymb(white, white, 1, 0), false, 50, 10, 50, 10);
       d.element(rd_defineMatSymb(green, green, 1, 0), [](RDElement* e) { Drawing::addPipe(e, 135, 90, 9); });
       d.area(red, 0, 0, 100, -5);
     }},

    // Shadows.
    {"shadows of a mesh in several stretches, beside a picture with holes",
     [](Drawing& d, bool other) {
       d.sun();
       d.area(grey, 0, 0, 160, -10);
       d.picture(rd_defineMatSymb(white, white, 1, 0), other, 125, 90, 20, 10);
       RDElement* const pipe = rd_beginElement(d.cache, d.nextId++, nullptr);
       rd_setElemMatSymb(pipe, rd_defineMatSymb(green, green, 1, 0));
       Drawing::addPipe(pipe, 0, 0, 12);
       rd_endElement(pipe);
       for (uint32_t i = 1; i <= 6; ++i) {
         const double place[] = {1, 0, 0, i * 17.0 - 15, 0, 1, 0, 20, 0, 0, 1 + i * 0.3, 0, 0, 0, 0, 1};
         rd_defineTransClip(d.view, i, 0, place, 0, nullptr), rd_pushTransClip(d.view, i);
         rd_assignElementToView(d.view, pipe, 0), rd_popTransClip(d.view);
       }
     }},
    {"a shadow beside a picture with holes and more gradients than keep their texels",
     [](Drawing& d, bool other) {
       d.sun();
       rd_viewPhong(d.view, 0, 0x8000000C);
       d.area(grey, 0, 0, 160, -10);
       d.picture(rd_defineMatSymb(white, white, 1, 0), other, 125, 90, 20, 10);
       for (uint32_t i = 0; i < 800; ++i) {
         const uint32_t colours[] = {i * 77, blue};
         RDGradientFill* const fill = rd_defineGradientFill(i * 0.01, 0, 1, 2, colours, nullptr, nullptr, nullptr);
         d.area(rd_defineFullMatSymb(0, white, 1, 0, 0, 0, 0, fill, 0, 0), 3 * (i % 35), 50 + i / 35 * 3, 2, 0);
       }
       d.area(green, 40, 10, 30, 10);
     }},
    {"a shadow on a picture with holes behind all else",
     [](Drawing& d, bool other) {
       d.sun();
       rd_projectDepth(d.view, -0.5);
       d.picture(rd_defineMatSymb(white, white, 1, 0), other, 0, 0, 150, 0);
       rd_projectDepth(d.view, 0);
       d.area(green, 40, 40, 30, 15);
     }},
    {"a shadow beside a mesh in a clear fill colour",
     [](Drawing& d, bool other) {
       d.sun();
       d.area(grey, 0, 0, 160, 0);
       d.colouredMesh(underMaterial(other ? clear | white : white), 125, 5, 20, 5, false);
       d.area(green, 40, 40, 30, 15);
     }},
    {"a shadow beside a blank area in a clear colour",
     [](Drawing& d, bool other) {
       d.sun();
       d.area(grey, 0, 0, 160, 0);
       d.area(rd_defineBlankMatSymb(other ? clear | blue : blue), 125, 5, 20, 5);
       d.area(green, 40, 40, 30, 15);
     }},

    // Clear things.
    {"edges beside a picture in a clear fill colour",
     [](Drawing& d, bool other) {
       rd_viewPhong(d.view, 0, 0x8000000D);
       d.area(rd_defineMatSymb(0x0000A0, 0x909090, 5, 0), 20, 20, 80, 0);
       if (other) d.picture(underMaterial(clear | white), true, 125, 20, 25, 5);
     }},
    {"a clear picture that comes before its ground",
     [](Drawing& d, bool other) {
       rd_viewSmooth(d.view, 0, 12);
       if (!other) d.area(red, 0, 0, 110, -5);
       d.picture(underMaterial(clear | white), false, 20, 20, 40, 5);
       if (other) d.area(red, 0, 0, 110, -5);
     }},
    {"a clear picture that comes before its ground in a plan",
     [](Drawing& d, bool other) {
       const double p0[] = {0, 0, -9}, p1[] = {width, 0, -9}, p2[] = {0, height, -9}, p3[] = {0, 0, 9};
       rd_defineFrustum2d(d.view, p0, p1, p2, p3);
       rd_viewSmooth(d.view, 0, 12);
       if (!other) d.area(red, 0, 0, 110, -5);
       d.picture(underMaterial(clear | white), false, 20, 20, 40, 5);
       if (other) d.area(red, 0, 0, 110, -5);
     }},
    {"a clear blank area that comes before its ground",
     [](Drawing& d, bool other) {
       if (!other) d.area(red, 0, 0, 110, -5);
       d.area(rd_defineBlankMatSymb(clear | green), 20, 20, 40, 5);
       if (other) d.area(red, 0, 0, 110, -5);
     }},
    {"a mesh in its own colours, and under a white texture",
     [](Drawing& d, bool other) {
       const std::vector<uint8_t> texels(3 * 64, 255);
       rd_defineTexture(1, "", 8, 8, 0, 2, texels.data());
       rd_viewPhong(d.view, 0, 0x8000000C);
       d.colouredMesh(underMaterial(white, other), 10, 10, 80, 0, true);
     }},
    {"the inside of a ball with holes",
     [](Drawing& d, bool) {
       std::vector<uint8_t> texels;
       for (int i = 0; i < 32 * 32; ++i) texels.push_back(i / 32 % 16 < 6 ? 255 : 0);
       const double size[] = {20, 20, 20}, origin[] = {0, 0, 0};
       rd_defineTexture(1, "", 32, 32, 1, 5, texels.data());
       const RDMatSymb* const holes = underMaterial(0x909090);
       rd_defineTextureMapping(1, 1, 0, nullptr, 0x40, 0, nullptr, nullptr, nullptr, origin, size);
       rd_viewPhong(d.view, 0, 0x8000000C);
       d.element(holes, [](RDElement* e) {
         const double x[] = {1, 0, 0}, tilted[] = {0, 0.6, 0.8}, middle[] = {60, 60, 0};
         rd_addSphere(e, tilted, x, middle, 50, nullptr, nullptr);
       });
       rd_projectDepth(d.view, 0.5);
       d.line(red, 1, {5, 5, 0, 9, 5, 0});
     }},
};

Picture beginning(const Picture& whole) {
  Picture p{counting, height, {}};
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < counting; ++x) p.pixels.push_back(whole.at(x, y));
  return p;
}

TEST(TwoWays, LookAlike) {
  constexpr int tolerance = 2;
  const double corner[] = {30, 0}, size[] = {width - 30, height};
  for (const Case& c : cases) {
    Picture seen[2];
    for (const bool other : {false, true}) {
      Drawing drawing;
      c.draw(drawing, other);
      const Picture whole = drawing.whole();
      rd_paintFrame(drawing.view, 9, corner, size);
      EXPECT_TRUE(samePicture(drawing.picture(), whole, tolerance)) << c.name << ", a part painted anew, " << other;
      seen[other] = beginning(whole);
    }
    EXPECT_TRUE(samePicture(seen[1], seen[0], tolerance)) << c.name;
  }
}

}  // namespace
