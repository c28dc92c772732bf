// What textures do to the looks of an element, in pictures.
#include <gtest/gtest.h>

#include "tests/fx/texcoords/mapped_scene.h"

namespace {

constexpr double plane[] = {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0};
constexpr int32_t corners[] = {1, 2, 3, 4};
constexpr double up[] = {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1};

struct Materials : MappedScene, testing::Test {
  Materials() : MappedScene(40, 40) { look({0, 0, 0}, {0.01, 0, 1}, 2); }
  // A square that fills the picture.
  RDElement* cover(const RDMatSymb* symb) {
    return element(symb, [](RDElement* e) { rd_addPolys(e, 4, 4, corners, 4, plane, up, nullptr, nullptr); });
  }
  void define(uint32_t texture, int32_t texels, uint32_t colour, bool alpha = false) {
    const std::vector<uint32_t> all(size_t(texels * texels), colour);
    rd_defineTexture(texture, nullptr, texels, texels, alpha, 1, all.data());
  }
  uint32_t middle() { return paint().at(20, 20); }
};

TEST_F(Materials, showTheirTextureAsItIsDefinedNow) {
  define(5, 8, 0xFF00C000);
  cover(symbology(material({MappingKind::Planar}, 5)));
  EXPECT_EQ(middle(), 0x00C000u);
  define(5, 256, 0xFF0000C0);
  EXPECT_EQ(middle(), 0x0000C0u);
  rd_deleteTexture(5);
  EXPECT_EQ(middle(), 0xFFFFFFu);  // the material's own colour
  define(5, 16, 0xFFC00000);
  EXPECT_EQ(middle(), 0xC00000u);
}

TEST_F(Materials, displaysShowOrHideTextures) {
  define(5, 8, 0xFF00C000);
  cover(symbology(material({MappingKind::Planar}, 5), 0x0000FF));
  const struct {
    const char* what;
    void (*set)(RDView*, int32_t, uint32_t);
    uint32_t flags, colour;
  } cases[] = {
      {"smooth", rd_viewSmooth, 4 | 8 | 32, 0x00C000},
      {"without textures", rd_viewSmooth, 8 | 32, 0xFFFFFF},
      {"without materials", rd_viewSmooth, 4 | 32, 0xFF0000},
      {"monochrome", rd_viewSmooth, 2 | 4 | 8 | 32, 0xFFEBC2},
      {"hidden lines with fills", rd_viewRasterHLine, 1 | 4 | 8, 0x00C000},
      {"hidden lines", rd_viewRasterHLine, 4 | 8, 0xFFFFFF},
  };
  for (const auto& c : cases) {
    c.set(view, 0, c.flags);
    EXPECT_EQ(middle(), c.colour) << c.what;
  }
}

TEST_F(Materials, transparentTexturesLetThroughWhatLiesBehind) {
  define(5, 8, 0xFF00C000);
  const uint32_t id = material({MappingKind::Planar}, 5);
  const float white[] = {1, 1, 1};
  rd_defineFullRenderMaterial(id, white, nullptr, nullptr, 0.7, 0.3, 16, 0, 0.5, 0, 0, nullptr, 0);
  cover(symbology(id));
  rd_paintFrame(view, 9, nullptr, nullptr);
  const uint32_t half = picture().at(20, 20);
  EXPECT_NEAR(int(half >> 16), 128, 15);  // what lies behind is darkened a little
  EXPECT_NEAR(int(half >> 8 & 255), 224, 15);
  // Texels with alpha do the same one by one.
  define(5, 8, 0x80000000, true);
  rd_defineFullRenderMaterial(id, white, nullptr, nullptr, 0.7, 0.3, 16, 0, 0, 0, 0, nullptr, 0);
  rd_paintFrame(view, 9, nullptr, nullptr);
  EXPECT_NEAR(int(picture().at(20, 20) & 255), 127, 15);
}

const ClipDefinitionPiece* rightHalf() {
  alignas(8) static std::byte memory[sizeof(ClipDefinitionPiece) + sizeof(ClipDefinitionPlane)] = {};
  auto* const right = reinterpret_cast<ClipDefinitionPiece*>(memory);
  right->count = 1;
  right->planes[0] = {{1, 0, 0}, 0, 0};
  return right;
}

// A clip takes the left half away; the rest keeps its texture, at the element's scale too.
TEST(ClippedTextures, StayInTheirPlaces) {
  const struct {
    const char* what;
    Mapping mapping;
    void (*add)(RDElement*);
  } cases[] = {{"caps in a box",
                {MappingKind::Box, false, {0.1, 0.2, 0}, {3, 3, 3}},
                [](RDElement* e) {
                  const double a[] = {1, 0, 0}, b[] = {0, 1, 0}, from[] = {0, 0, -1}, to[] = {0, 0, 1};
                  rd_addCone(e, a, b, from, to, 1, 1, 1);
                }},
               {"a sweep in units of the world", {MappingKind::Parametric, true}, [](RDElement* e) {
                  const double along[] = {0, 0, 1};
                  rd_beginSweepExtrude(e, along, nullptr, 1, 1);
                  rd_addShape(e, 4, plane, 1);
                  rd_endSweep(e);
                }}};
  const double scaled[] = {0.7, 0, 0, 0, 0, 0.7, 0, 0, 0, 0, 0.7, 0, 0, 0, 0, 1};
  for (const auto& c : cases) {
    MappedScene scene(80, 80);
    scene.look({0, 0, 0}, {0, -2, 1.5}, 3);
    rd_defineTransClip(scene.view, 1, 0, scaled, 0, nullptr);
    rd_pushTransClip(scene.view, 1);
    scene.element(scene.symbology(scene.material(c.mapping)), c.add);
    const Picture whole = scene.paint();
    rd_defineClip(scene.view, 1, rightHalf());
    const Picture cut = scene.paint();
    EXPECT_EQ(cut.at(36, 40), 0xFFFFFFu);
    for (int y = 20; y < 60; y += 4) {
      const uint32_t a = whole.at(48, y), b = cut.at(48, y);
      for (int shift = 0; shift < 24; shift += 8)
        EXPECT_NEAR(int(a >> shift & 255), int(b >> shift & 255), 4) << c.what << " in row " << y;
    }
  }
}

// In units of the world each element has lengths of its own.
TEST(TextureLengths, StayWithTheirElement) {
  static constexpr double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1}, place[] = {3, 0, 0}, above[] = {3, 0, 1};
  const struct {
    const char* what;
    void (*add)(RDElement*);
  } cases[] = {{"nothing", [](RDElement*) {}},
               {"an ellipse", [](RDElement* e) { rd_addArcEllipse(e, place, nullptr, x, y, 0.9, 0.4, 0, 0, 1); }},
               {"a cone", [](RDElement* e) { rd_addCone(e, x, y, place, above, 0.9, 0.4, 0); }},
               {"a sphere", [](RDElement* e) { rd_addSphere(e, z, x, place, 0.9, nullptr, nullptr); }}};
  Picture alone;
  for (const auto& c : cases) {
    MappedScene scene(80, 40);
    scene.look({1.5, 0, 0}, {0, -0.01, 1}, 3);
    const double repeated[] = {0.2, 0, 0, 0, 0.2, 0};
    const RDMatSymb* const symbology =
        scene.symbology(scene.material({MappingKind::Parametric, true, {}, {}, repeated}));
    scene.element(symbology, c.add);
    rd_defineTransClip(scene.view, 1, 0, nullptr, 0, rightHalf());
    rd_pushTransClip(scene.view, 1);
    scene.element(symbology, [](RDElement* e) {
      const double net[] = {-1, -1, 0, 1, -1, 0, -1, 1, 0, 1, 1, 0};
      rd_addQuadMesh(e, 2, 4, net, nullptr, nullptr);
    });
    Picture seen = scene.paint();
    if (alone.pixels.empty()) alone = seen;
    for (int px = 0; px < 40; ++px) EXPECT_EQ(seen.at(px, 20), alone.at(px, 20)) << "after " << c.what << " at " << px;
  }
  EXPECT_NE(alone.at(22, 20), alone.at(30, 20));
}

// A texture in world size is measured where it is seen: a transform that stretches heights leaves it as large as what
// the host has made that high.
TEST(TextureLengths, AreThoseOfTheView) {
  static constexpr double x[] = {1, 0, 0}, y[] = {0, 1, 0}, z[] = {0, 0, 1};
  static constexpr double uv[] = {0, 0, 1, 0, 1, 1, 0, 1};
  const struct {
    const char* what;
    void (*add)(RDElement*, double high);
  } cases[] = {{"a shape",
                [](RDElement* e, double high) {
                  const double p[] = {-1, -1, 0, 1, -1, 0, 1, 1, 0.5 * high, -1, 1, 0.5 * high};
                  rd_addShape(e, 4, p, 1);
                }},
               {"a mesh with coordinates",
                [](RDElement* e, double high) {
                  const double p[] = {-1, -1, 0, 1, -1, 0, 1, 1, 0.5 * high, -1, 1, 0.5 * high};
                  rd_addPolys(e, 4, 0, nullptr, 4, p, nullptr, uv, nullptr);
                }},
               {"a mesh without",
                [](RDElement* e, double high) {
                  const double p[] = {-1, -1, 0, 1, -1, 0, 1, 1, 0.5 * high, -1, 1, 0.5 * high};
                  rd_addPolys(e, 4, 0, nullptr, 4, p, nullptr, nullptr, nullptr);
                }},
               {"a surface",
                [](RDElement* e, double high) {
                  const double far = 0.5 * high,
                               rows[][9] = {{-1, -1, 0, 0, -1, 0, 1, -1, 0}, {-1, 1, far, 0, 1, far, 1, 1, far}},
                               knots[] = {0, 0, 1, 1, 0, 1};
                  rd_beginBSplineSurface(e);
                  rd_addBSplineSurface(e, 3, 2, 0, 0, 3, 2, 4, 2, knots, knots + 4, 0);
                  for (const auto& row : rows) rd_addBSplineRow(e, row, nullptr, 0);
                  rd_endBSplineSurface(e);
                }},
               {"a pipe",
                [](RDElement* e, double high) {
                  const double across[] = {0, 0, high}, from[] = {-1, 0, 0}, to[] = {1, 0, 0};
                  rd_addCone(e, across, y, from, to, 0.5, 0.5, 0);
                }},
               {"a torus", [](RDElement* e, double high) {
                  const double at[] = {0.8, 0, 0}, centre[] = {0, 0, 0};
                  rd_addTorus(e, x, z, at, 0.3, 0.3 * high, x, y, centre, 0.8, 0.8, z, 2 * std::numbers::pi, 0);
                }}};
  const double high = 4, stretch[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, high, 0, 0, 0, 0, 1}, often[] = {2, 0, 0, 0, 2, 0};
  for (const auto& c : cases) {
    Picture pictures[2];
    for (const bool stretched : {false, true}) {
      MappedScene scene(100, 100);
      scene.look({0, 0, 0}, {0.2, -0.8, 1}, 4);
      rd_defineTransClip(scene.view, 1, 0, stretched ? stretch : nullptr, 0, nullptr);
      rd_pushTransClip(scene.view, 1);
      scene.element(scene.symbology(scene.material({.worldSize = true, .uv = often})),
                    [&](RDElement* e) { c.add(e, stretched ? 1 : high); });
      pictures[stretched] = scene.paint();
    }
    EXPECT_LT(pictures[0].count(0xFFFFFF), 9000u) << c.what;
    EXPECT_LT(pictures[0].differences(pictures[1], 40), 100u) << c.what;
  }
}

// The mapping belongs to the paint: neither the last one nor another view leaves anything behind.
TEST_F(Materials, paintsAndViewsDoNotDisturbEachOther) {
  const Solid solid = sphere({0, 0, 0}, 0.9, 16);
  const uint32_t id = material({MappingKind::Spherical});
  element(symbology(id), [&](RDElement* e) { solid.add(e); });
  const Picture first = paint();
  EXPECT_TRUE(samePicture(paint(), first));
  rd_defineTextureMapping(id, 1, 0, nullptr, MappingKind::Box, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_GT(paint().differences(first), 100u);
  rd_defineTextureMapping(id, 1, 0, nullptr, MappingKind::Spherical, 0, nullptr, nullptr, nullptr, nullptr, nullptr);
  EXPECT_TRUE(samePicture(paint(), first));
}

}  // namespace
