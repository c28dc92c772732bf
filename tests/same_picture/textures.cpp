// Textures of each kind, and pictures that lie on pixels.
#include <cstdint>

#include "tests/same_picture/scene.h"

namespace {

enum : uint32_t { Checks = 1, Hatch, Leaf, Cross, Drawing };

// Colours that change from texel to texel, so that mirrored or shifted ones show.
std::vector<uint8_t> checks(int side) {
  std::vector<uint8_t> rgba;
  for (int i = 0; i < side * side; ++i) {
    const int x = i % side, y = i / side, light = (x / (side / 8) + y / (side / 8)) % 2 ? 255 : 90;
    rgba.insert(rgba.end(), {uint8_t(light), uint8_t(x * 255 / side), uint8_t(y * 255 / side), 255});
  }
  return rgba;
}
std::vector<uint8_t> leaf(int side) {
  std::vector<uint8_t> rgba;
  for (int i = 0; i < side * side; ++i) {
    const double x = 2.0 * (i % side) / side - 1, y = 2.0 * (i / side) / side - 1, r = x * x + 2 * y * y;
    rgba.insert(rgba.end(), {40, uint8_t(120 + 100 * (r < 0.3)), 60, uint8_t(r < 0.8 ? 255 : r < 1 ? 128 : 0)});
  }
  return rgba;
}
uint32_t material(uint32_t id, uint32_t texture, double repeat, uint32_t mode) {
  const float white[] = {1, 1, 1};
  const double uv[] = {repeat, 0, 0, 0, repeat, 0};
  rd_defineFullRenderMaterial(id, white, white, nullptr, 0.8, 0.3, 20, 0, 0, 0, 0, "", 0);
  rd_setRenderTexture(id, texture, 0, uv, mode, 0);
  return id;
}

}  // namespace

// Near and far, on faces of every direction. With a sun, tones are mapped: by the light, whatever the texels.
static const Scene mapped{
    "mapped materials", {.levels = 4, .others = 1e-3}, [](Stage& s) {
      const std::vector<uint8_t> texels = checks(64);
      rd_defineTexture(Checks, "checks", 64, 64, 0, 0, texels.data());
      RDView* const v = s.solid(true, 12);
      const float sun[] = {0.9f, 0.9f, 0.85f, 1};
      const double falls[] = {0.5, 0.7, -0.7};
      rd_addSolarLight(v, sun, falls);
      s.floor(v, rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(1, Checks, 0.05, 2)), 0, 20);
      s.box(v, rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(2, Checks, 0.1, 4)), {15, 5, 0}, 14, 30);
      s.show(v);
    }};

// No light shines on pictures, but they lie in its shadows; on what is seen through them it does.
static void paintPictureInShadows(Stage& s, bool mayShowThrough) {
  std::vector<uint8_t> texels = checks(64);
  for (size_t i = 3; mayShowThrough && i < texels.size(); i += 4) texels[i] = 0x80;
  rd_defineTexture(Checks, "checks", 64, 64, mayShowThrough, 0, texels.data());
  const uint32_t texture = Checks;
  const double corners[] = {-55, -55, 0.3, 55, -55, 0.3, -55, 55, 0.3, 55, 55, 0.3};
  RDView* const v = s.shadowed(2);
  s.floor(v, s.grey, 0);
  RDElement* const e = s.begin(rd_defineMatSymb(0, 0xFFFFFF, 1, 0));
  rd_addMosaic(e, 1, 1, &texture, corners);
  s.end(v, e);
  s.box(v, s.red, {15, 5, 0}, 14, 30);
  s.show(v);
}
static const Scene mosaic{
    "picture in shadows", {.levels = 4, .others = 1e-3}, [](Stage& s) { paintPictureInShadows(s, false); }};
static const Scene mosaicWithAlpha{
    "picture with alpha in shadows", {.levels = 4, .others = 1e-3}, [](Stage& s) { paintPictureInShadows(s, true); }};
// All that is there, as after a look from elsewhere.
static const Scene photoAlone{"picture with clear parts alone in the sun", {.levels = 4, .others = 2e-3}, [](Stage& s) {
                                const std::vector<uint8_t> texels = leaf(64);
                                rd_defineTexture(Leaf, "leaf", 64, 64, 1, 6, texels.data());
                                RDView* const v = s.shadowed(1);
                                RDElement* const photo = s.begin(rd_defineMatSymb(0, 0xFFFFFF, 1, 0));
                                const uint32_t cell = Leaf;
                                const double corners[] = {-50, 50, 0, 50, 50, 0, -50, -50, 0, 50, -50, 0};
                                rd_addMosaic(photo, 1, 1, &cell, corners);
                                s.end(v, photo);
                                rd_paintFrame(v, 9, nullptr, nullptr);
                                const double eye[] = {0, -100, 160}, ahead[] = {0, 100, -160}, up[] = {0, 0, 1};
                                rd_defineCamera(v, eye, ahead, up, -60, 60, -45, 45, 60, 400, 189, 0);
                                s.show(v);
                              }};

// On which a lamp shines in a cone.
static const Scene lampOnMosaic{"picture under a lamp", {.levels = 24, .others = 1e-3}, [](Stage& s) {
                                  const std::vector<uint8_t> texels = checks(64);
                                  rd_defineTexture(Checks, "checks", 64, 64, 0, 0, texels.data());
                                  const uint32_t texture = Checks;
                                  const double corners[] = {-55, -55, 0, 55, -55, 0, -55, 55, 0, 55, 55, 0};
                                  const float warm[] = {1, 0.9f, 0.7f, 1};
                                  const double lamp[] = {0, 0, 60}, falls[] = {0.1, 0.1, -1};
                                  RDView* const v = s.shadowed(1);
                                  rd_addD2IntensityLight(v, warm, 1, lamp, falls, 1.2, 0.6, 3000);
                                  RDElement* const e = s.begin(rd_defineMatSymb(0, 0xFFFFFF, 1, 0));
                                  rd_addMosaic(e, 1, 1, &texture, corners);
                                  s.end(v, e);
                                  s.box(v, s.red, {15, 5, 0}, 4, 25);
                                  s.show(v);
                                }};

// The material of faces in the light, with what lies behind them.
static const Scene iconMaterial{"clear icons as materials", {.levels = 4, .others = 1e-3}, [](Stage& s) {
                                  const std::vector<uint8_t> texels = leaf(64);
                                  rd_defineIcon(Leaf, "leaf", 64, 64, 1, 0, texels.data());
                                  RDView* const v = s.solid(true, 12);
                                  s.floor(v, s.red, 0);
                                  const RDMatSymb* const look =
                                      rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(1, Leaf, 1, 0));
                                  for (const double x : {-40, 0})
                                    s.shape(v, look, {x, -20, 5, x + 35, -20, 5, x + 35, 20, 5, x, 20, 5});
                                  s.show(v);
                                }};

// Texels darken the colours that meshes have of their own, and those only a little what is seen through them.
static const Scene colouredMeshes{
    "coloured meshes under textures", {.levels = 4, .others = 1e-3}, [](Stage& s) {
      const std::vector<uint8_t> texels = checks(64);
      rd_defineTexture(Checks, "checks", 64, 64, 0, 0, texels.data());
      RDView* const v = s.solid(true, 12);
      s.floor(v, s.grey, 0);
      const float colours[] = {1, 0.2f, 0.1f, 0.3f, 1, 0.2f, 0.1f, 0.4f, 1, 1, 1, 1};
      const double uv[] = {0, 0, 1, 0, 1, 1, 0, 1};
      const int32_t at[] = {1, 2, 3, 1, 3, 4};
      const RDMatSymb* const looks[] = {rd_defineMatSymb(0, 0xFFFFFF, 1, 0), rd_defineMatSymb(0, 0x80FFFFFF, 1, 0),
                                        rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(1, Checks, 1, 0))};
      for (int i = 0; i < 3; ++i) {
        const double x = -48 + 33 * i, corners[] = {x, -30, 5, x + 30, -30, 5, x + 30, 20, 20, x, 20, 20};
        RDElement* const e = s.begin(looks[i]);
        i < 2 ? rd_addIlluminatedTriMesh(e, 6, at, at, at, corners, colours, uv, 1)
              : rd_addIndexedPolys(e, 3, 6, at, nullptr, at, corners, nullptr, nullptr, colours, 0);
        s.end(v, e);
      }
      s.show(v);
    }};

// Seen by somebody who stands on it: near the horizon the texture changes fast, and parts of the face lie behind the
// eye.
static const Scene street{"a paved street", {.levels = 24, .others = 0.02}, [](Stage& s) {
                            const std::vector<uint8_t> texels = checks(64);
                            rd_defineTexture(Checks, "checks", 64, 64, 0, 0, texels.data());
                            RDView* const v = s.solid(true, 12);
                            const double eye[] = {3, -31, 1.7}, ahead[] = {-0.2, 1, -0.1}, up[] = {0, 0, 1};
                            rd_defineCamera(v, eye, ahead, up, -0.7, 0.7, -0.5, 0.5, 0.1, 300, 1, 1);
                            s.shape(v, rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(1, Checks, 0.05, 2)),
                                    {-50, -35, 0, 50, -35, 0, 50, 30, 0, -50, 30, 0});
                            s.show(v);
                          }};

static const Scene leaves{"cut out leaves", {.levels = 4, .others = 2e-3}, [](Stage& s) {
                            const std::vector<uint8_t> texels = leaf(64);
                            rd_defineTexture(Leaf, "leaf", 64, 64, 1, 0, texels.data());
                            RDView* const v = s.solid(true, 12);
                            const double corners[] = {-45, -40, 5, -15, -40, 5, -15, -20, 20, -45, -20, 20};
                            const double uv[] = {0, 0, 1, 0, 1, 1, 0, 1};
                            const int32_t at[] = {1, 2, 3, 1, 3, 4};
                            const float colours[12] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
                            RDElement* const early = s.begin(rd_defineMatSymb(0, 0xFFFFFF, 1, 0));
                            rd_addIlluminatedTriMesh(early, 6, at, at, at, corners, colours, uv, Leaf);
                            s.end(v, early);
                            s.floor(v, s.grey, 0);
                            const RDMatSymb* const look =
                                rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(1, Leaf, 1, 0));
                            for (int i = 0; i < 4; ++i) {
                              const double x = -40 + 22 * i, y = -20 + 14 * i;
                              s.shape(v, look, {x, y, 0, x + 24, y, 0, x + 24, y, 24, x, y, 24});
                            }
                            s.show(v);
                          }};

// A road on an aerial photo with clear parts, in its plane.
static const Scene onPhoto{"an area on a picture with clear parts", {.levels = 4}, [](Stage& s) {
                             const std::vector<uint8_t> texels = leaf(64);
                             rd_defineTexture(Leaf, "leaf", 64, 64, 1, 6, texels.data());
                             RDView* const v = s.flat(true);
                             rd_viewSmooth(v, 0, 12);
                             s.shape(v, s.grey, {40, 40, 0, 600, 40, 0, 600, 440, 0, 40, 440, 0});
                             RDElement* const photo = s.begin(rd_defineMatSymb(0, 0xFFFFFF, 1, 0));
                             const uint32_t cell = Leaf;
                             const double corners[] = {100, 60, 2, 500, 60, 2, 100, 420, 2, 500, 420, 2};
                             rd_addMosaic(photo, 1, 1, &cell, corners);
                             s.end(v, photo);
                             s.shape(v, s.blue, {60, 200, 2, 560, 200, 2, 560, 260, 2, 60, 260, 2});
                             s.show(v);
                           }};

// Without tones: what texels darken may be brighter than the screen before. What is cut out has sharp edges.
static const Scene bright{
    "cut out leaves in bright light", {.levels = 4, .others = 1e-3}, [](Stage& s) {
      const std::vector<uint8_t> texels = leaf(64), ground = checks(64);
      rd_defineTexture(Leaf, "leaf", 64, 64, 1, 6, texels.data());
      rd_defineTexture(Checks, "checks", 64, 64, 0, 0, ground.data());
      RDView* const v = s.solid(true, 12);
      const float soft[] = {0.4f, 0.4f, 0.4f}, sun[] = {0.8f, 0.8f, 0.7f};
      const double one[] = {0.5, 0.4, -1}, other[] = {-0.3, 0.5, -1};
      rd_addAmbientLight(v, soft);
      rd_addLight(v, sun, 0, nullptr, one, 0, 0), rd_addLight(v, sun, 0, nullptr, other, 0, 0);
      s.floor(v, rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(1, Checks, 0.05, 2)), 0, 20);
      const RDMatSymb* const look = rd_defineMatSymbExt(0, 0xFFFFFF, 1, 0, 0, 0, 0, 0, material(2, Leaf, 1, 0));
      for (int i = 0; i < 4; ++i) {
        const double x = -40 + 22 * i, y = -20 + 14 * i;
        s.shape(v, look, {x, y, 0, x + 24, y, 0, x + 24, y, 24, x, y, 24});
      }
      s.show(v);
    }};

static const Scene fills{
    "fill textures", {.levels = 4}, [](Stage& s) {
      const std::vector<uint8_t> texels = checks(32);
      uint8_t alpha[32 * 32];
      for (int i = 0; i < 32 * 32; ++i) alpha[i] = (i / 32 + i % 32) % 8 < 3 ? 255 : 0;
      rd_defineTexture(Checks, "checks", 32, 32, 0, 0, texels.data());
      rd_defineTexture(Hatch, "hatch", 32, 32, 1, 5, alpha);
      const double transform[] = {1 / 32.0, 0, 0, 0, 1 / 32.0, 0};
      rd_setFillTexture(1, Checks, transform), rd_setFillTexture(2, Hatch, transform);
      RDView* const v = s.flat();
      for (uint32_t i = 0; i < 6; ++i) {
        const double x = 30 + i % 3 * 200, y = 40 + i / 3 * 220;
        s.shape(v, s.blue, {x + 20, y + 30, 0, x + 160, y + 30, 0, x + 160, y + 90, 0, x + 20, y + 90, 0});
        s.shape(v, rd_defineMatSymbExt(0x202020, 0x3060C0, 1, 0, 0, 0, 0, 1 + i % 2, 0),
                {x, y, 0, x + 170, y + 12, 0, x + 150, y + 180, 0, x + 10, y + 150, 0});
      }
      s.show(v);
    }};

// What shows through is painted last, and lies under the soft sides of lines and over the ground, but not over lines.
static void paintHatchedPlan(Stage& s, RDView* v) {
  uint8_t alpha[32 * 32];
  for (int i = 0; i < 32 * 32; ++i) alpha[i] = (i / 32 + i % 32) % 8 < 4 ? 255 : 0;
  rd_defineTexture(Hatch, "hatch", 32, 32, 1, 5, alpha);
  const double transform[] = {1 / 64.0, 0, 0, 0, 1 / 64.0, 0};
  rd_setFillTexture(2, Hatch, transform);
  const RDMatSymb* const hatched = rd_defineMatSymbExt(0x404040, 0x3070A0, 1, 0, 0, 0, 0, 2, 0);
  for (int i = 0; i < 12; ++i) {
    const double x = 20 + i % 4 * 150, y = 20 + i / 4 * 150, width = 0.6 + 0.3 * i;
    const std::vector<double> ring{x, y, 0, x + 130, y + 9, 0, x + 120, y + 120, 0, x, y + 130, 0, x, y, 0};
    s.shape(v, i % 3 ? hatched : s.greenGlass, ring);
    const RDMatSymb* const line = rd_defineMatSymbExt(0x802020, 0, 0, 0, width, width, 0, 0, 0);
    s.line(v, line, {x - 10, y + 40, 0, x + 140, y + 40.4, 0, x + 60, y + 140, 0});
    s.line(v, rd_defineMatSymb(0x2020C0, 0, 1 + i % 3, 0), {x + 30, y - 10, 0, x + 36, y + 140, 0});
    if (i % 2) s.shape(v, s.red, {x + 60, y + 30, 0, x + 90, y + 30, 0, x + 90, y + 55, 0});
  }
  s.show(v);
}
static const Scene hatchedPlan{
    "hatched plan", {.levels = 2, .beside = false, .others = 2e-4}, [](Stage& s) { paintHatchedPlan(s, s.flat()); }};
static const Scene hatchedSheet{"hatched sheet", {.levels = 2, .beside = false, .others = 2e-4}, [](Stage& s) {
                                  RDView* const v = s.flat();
                                  const double p[][3] = {{0, 0, -10}, {640, 0, -10}, {0, 480, -10}, {0, 0, 10}};
                                  rd_defineFrustum(v, p[0], p[1], p[2], p[3], 1);
                                  rd_viewWireframe(v, 0, 0);
                                  paintHatchedPlan(s, v);
                                }};

static const Scene icons{"icons", {.levels = 0, .beside = false}, [](Stage& s) {
                           const std::vector<uint8_t> opaque = checks(24), soft = leaf(20);
                           rd_defineIcon(Checks, "checks", 24, 24, 0, 0, opaque.data());
                           rd_defineIcon(Leaf, "leaf", 20, 20, 1, 0, soft.data());
                           RDView* const v = s.flat();
                           for (int i = 0; i < 40; ++i) {
                             const double at[] = {20.3 + i % 10 * 61.7, 30.6 + i / 10 * 110.2, 0};
                             RDElement* const e = s.begin(s.blue);
                             rd_addIcon(e, i & 1 ? Leaf : Checks, 0, at, nullptr);
                             s.end(v, e);
                           }
                           s.show(v);
                         }};
