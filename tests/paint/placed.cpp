// Elements look the same wherever the transform stands that puts them into their place, and whatever a section takes
// away beside them.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <vector>

#include "draw/paint_mode.h"
#include "tests/display/definition.h"
#include "tests/view/scene.h"

namespace {

using Add = std::function<void(RDElement*)>;
const double up[] = {0, 0, 1}, right[] = {1, 0, 0}, back[] = {0, 1, 0}, middle[] = {50, 50, 2};

const RDMatSymb* textured(uint32_t mapping) {
  std::vector<uint8_t> texels;
  for (int i = 0; i < 32 * 32; ++i) texels.insert(texels.end(), {uint8_t(i % 32 * 8), uint8_t(i / 32 * 8), 0});
  rd_defineTexture(1, nullptr, 32, 32, 0, 2, texels.data());
  const float full[] = {1, 1, 1};
  const double size[] = {60, 60, 60};
  const uint32_t material = mapping + 1;
  rd_defineFullRenderMaterial(material, full, nullptr, nullptr, 0.7, 0.3, 30, 0, 0, 0, 0, nullptr, 0);
  rd_defineTextureMapping(material, 1, 0, nullptr, mapping, 0, nullptr, nullptr, nullptr, nullptr, size);
  return rd_defineFullMatSymb(0, 0xFFFFFF, 1, 0, 0, 0, 0, nullptr, 0, material);
}
const RDMatSymb* dashed(bool inWorld) {
  const float lengths[] = {12, 8};
  rd_defineLineDashLengths(7, 1, lengths);
  return rd_defineFullMatSymb(red, red, inWorld ? 0 : 4, 0, inWorld ? 4 : 0, inWorld ? 4 : 0, inWorld, nullptr, 7, 0);
}
const RDMatSymb* graded() {
  const uint32_t colours[] = {red, blue, green};
  return rd_defineFullMatSymb(0xFF000000, red, 1, 0, 0, 0, 0,
                              rd_defineGradientFill(0.5, 0, 1, 3, colours, nullptr, nullptr, nullptr), 0, 0);
}

void addBox(RDElement* e) {
  double points[24];
  for (int i = 0; i < 8; ++i)
    points[3 * i] = 10 + 80 * (i & 1), points[3 * i + 1] = 10 + 80 * (i >> 1 & 1), points[3 * i + 2] = 1 + 9 * (i >> 2);
  const int32_t faces[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
  rd_addIndexedPolys(e, 4, 24, faces, nullptr, nullptr, points, nullptr, nullptr, nullptr, 0);
}
void addSquare(RDElement* e) {
  const double corners[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0};
  rd_addShape(e, 4, corners, 1);
}
void addTerrain(RDElement* e) {
  std::vector<double> points;
  for (int i = 0; i < 100; ++i)
    points.insert(points.end(), {10 + i % 10 * 9.0, 10 + i / 10 * 9.0, 6 + 5 * std::sin(i % 10) * std::cos(i / 10)});
  rd_addQuadMesh(e, 10, 100, points.data(), nullptr, nullptr);
}

Add roof(double x, double height) {
  return [=](RDElement* e) {
    double points[18];
    for (int i = 0; i < 6; ++i)
      points[3 * i] = std::abs(x - 5 - 45 * (i % 3)), points[3 * i + 1] = 10 + i / 3 * 80,
                 points[3 * i + 2] = i % 3 == 1 ? height : 0;
    rd_addQuadMesh(e, 3, 6, points, nullptr, nullptr);
  };
}

}  // namespace

TEST(Placed, NothingChangesBesideASection) {
  const double start = 2, stretch[] = {1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 3, 0, 0, 0, 0, 1},
               turn[] = {0.8, -0.6, 0, 70, 0.6, 0.8, 0, 5, 0, 0, 1, 0, 0, 0, 0, 1};
  const RDMatSymb* const patterned = rd_defineMatSymb(red, red, 3, 0xFF00FF00);
  const struct {
    const char* name;
    const RDMatSymb* symbology;
    Add add;
    bool edges = false;
  } things[] = {
      {"terrain", rd_defineMatSymb(0x40A0F0, 0x40A0F0, 1, 0), addTerrain},
      {"floor in the lowest plane of the section", rd_defineMatSymb(red, red, 1, 0), addSquare},
      {"texture of each face", textured(4), addBox},
      {"texture in a frame", textured(8), addBox},
      {"texture of a solid", textured(0x10), addBox},
      {"gradient", graded(), addSquare},
      {"spline", dashed(true),
       [](RDElement* e) {
         const double poles[] = {10, 10, 0, 90, 10, 0, 10, 90, 0, 90, 90, 0};
         rd_addBSpline(e, 4, 0, 4, 0, poles, nullptr, 0, nullptr);
       }},
      {"arc", dashed(true), [](RDElement* e) { rd_addArc(e, middle, right, back, 40, 30, 1, 4.5); }},
      {"ellipse", dashed(false),
       [&](RDElement* e) { rd_addArcEllipse(e, middle, nullptr, right, back, 40, 30, &start, nullptr, 0); }},
      {"edges of a terrain", patterned, addTerrain, true},
      {"edge of a sheet", patterned,
       [](RDElement* e) {
         const double points[] = {10, 10, 0, 90, 10, 0, 10, 90, 0, 90, 90, 0};
         rd_addQuadMesh(e, 2, 4, points, nullptr, nullptr);
       },
       true},
      {"rims", patterned,
       [](RDElement* e) {
         const double high[] = {50, 50, 10};
         rd_addCone(e, right, back, middle, high, 40, 25, 1);
       },
       true},
      {"contours", patterned,
       [](RDElement* e) {
         const double ends[] = {20, 5, 0, 75, 85, 0}, across[] = {0.8, -0.55, 0};
         rd_addCone(e, across, up, ends, ends + 3, 15, 20, 1);
       },
       true},
  };
  const Definition whole{{{0, 0, 1, 0}}}, cut{{{0, 0, 1, 0}, {-1, 0, 0, -70}}};
  for (const auto& thing : things) {
    Scene scene(160, 240);
    thing.edges ? rd_viewWireframe(scene.view, 0, 1) : rd_viewSmooth(scene.view, 0, 4 | 8);
    rd_setViewAttributes(scene.view, rd_getViewAttributes(scene.view) | ViewBit::NoCutEdges);
    RDElement* const e = scene.element(thing.symbology, thing.add);
    const auto paint = [&](const Definition& section) {
      rd_resetView(scene.view);
      rd_defineRootTransform(scene.view, stretch);
      rd_defineTransClip(scene.view, 1, 0, turn, 0, section.host());
      rd_pushTransClip(scene.view, 1);
      rd_assignElementToView(scene.view, e, 0);
      scene.paint(), rd_paintLast(scene.view, 9, nullptr, nullptr);
      return scene.picture();
    };
    const Picture before = paint(whole), after = paint(cut);
    size_t left = 0, changed = 0;
    for (size_t i = 0; i < after.pixels.size(); ++i)
      if ((after.pixels[i] & 0xFFFFFF) != seenWhite) ++left, changed += after.differsAt(i, before, 40);
    EXPECT_GT(2 * left, before.pixels.size() - before.count(seenWhite)) << thing.name;
    EXPECT_LT(10 * changed, left) << thing.name;
  }
}

// In wireframe display each joint of its segments would be a darker dot.
TEST(Placed, ASectionLeavesThinRimsSmooth) {
  const Definition section{{{-1, 0, 0, -85}}};
  Picture pictures[2];
  for (const bool cut : {false, true}) {
    Scene scene(100, 100);
    rd_viewWireframe(scene.view, 0, 0);
    rd_defineTransClip(scene.view, 1, 0, nullptr, 0, cut ? section.host() : nullptr);
    rd_pushTransClip(scene.view, 1);
    const auto addTube = [](RDElement* e) {
      const double high[] = {50, 50, 10};
      rd_addCone(e, right, back, middle, high, 40, 25, 0);
    };
    rd_assignElementToView(scene.view, scene.element(rd_defineMatSymb(red, red, 1, 0), addTube), 0);
    pictures[cut] = scene.paint();
  }
  size_t changed = 0;
  for (size_t i = 0; i < 100 * 100; ++i) changed += i % 100 < 80 && pictures[1].differsAt(i, pictures[0], 16);
  EXPECT_LT(changed, 10u);
}

TEST(Placed, WideBordersMeetWhereTheyBeginThoughASectionCutsThem) {
  Picture seen[2];
  for (const bool cut : {false, true}) {
    Scene scene(100, 100);
    rd_viewSmooth(scene.view, 0, 4 | 8 | 1);
    const Definition section{{{-1, 0, 0, cut ? -70.0 : -200.0}}};
    rd_defineTransClip(scene.view, 1, 0, nullptr, 0, section.host()), rd_pushTransClip(scene.view, 1);
    scene.element(rd_defineMatSymb(blue, red, 12, 0), addSquare);
    seen[cut] = scene.paint();
  }
  size_t changed = 0;
  for (size_t i = 0; i < seen[0].pixels.size(); ++i) changed += i % 100 < 60 && seen[0].differsAt(i, seen[1], 3);
  EXPECT_EQ(changed, 0u);
  EXPECT_GT(seen[0].differences(seen[1], 16), 100u);
}

TEST(Placed, ASectionLeavesTheLightOnRoundSolids) {
  const double low[] = {100, 100, -60}, ahead[] = {0.8, 0.3, 0.4}, turn = 2 * M_PI;
  const float bright[] = {1, 1, 1};
  const struct {
    const char* name;
    Add add;
  } things[] = {{"ball", [&](RDElement* e) { rd_addSphere(e, up, right, low, 80, nullptr, nullptr); }},
                {"ring", [&](RDElement* e) {
                   const double profile[] = {155, 100, -60};
                   rd_addTorus(e, right, up, profile, 30, 30, right, back, low, 55, 55, up, turn, 1);
                 }}};
  for (const auto& thing : things) {
    Picture seen[2];
    for (const bool cut : {false, true}) {
      Scene scene(200, 200);
      rd_viewPhong(scene.view, 0, 0x8000000C), rd_addSolarLight(scene.view, bright, ahead);
      const Definition section{{{1, 0, 0, cut ? 25.0 : 0.0}}};
      rd_defineTransClip(scene.view, 1, 0, nullptr, 0, section.host()), rd_pushTransClip(scene.view, 1);
      scene.element(rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0), thing.add);
      seen[cut] = scene.paint();
    }
    size_t changed = 0;
    for (size_t i = 0; i < seen[0].pixels.size(); ++i) changed += i % 200 > 30 && seen[0].differsAt(i, seen[1], 3);
    EXPECT_EQ(changed, 0u) << thing.name;
    EXPECT_GT(seen[0].differences(seen[1], 16), 100u) << thing.name;
  }
}

// A transform does what a host does that moves the points, wherever it stands.
TEST(Placed, ElementsLookAsTheyDoWithPointsOfTheirOwn) {
  const double steep[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 8, 0, 0, 0, 0, 1},
               mirror[] = {-1, 0, 0, 100, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  const auto ball = [](double x) {
    return [=](RDElement* e) {
      const double centre[] = {x, 50, 0};
      rd_addSphere(e, up, right, centre, 40, nullptr, nullptr);
    };
  };
  const auto poster = [](double x, double width) {
    return [=](RDElement* e) {
      const double corners[] = {x, 10, 0, x + width, 10, 0, x + width, 90, 0, x, 90, 0};
      rd_addPolys(e, 4, 0, nullptr, 4, corners, nullptr, nullptr, nullptr);
    };
  };
  const RDMatSymb* const plain = rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0);
  const struct {
    const char* name;
    const RDMatSymb* symbology;
    const double* transform;
    Add own, given;
  } things[] = {{"steep roof", plain, steep, roof(0, 80), roof(0, 10)},
                {"mirrored roof", plain, mirror, roof(100, 80), roof(0, 80)},
                {"mirrored poster", textured(0), mirror, poster(90, -70), poster(10, 70)},
                {"mirrored ball", textured(0x10), mirror, ball(45), ball(55)}};
  for (const auto& thing : things) {
    Picture own;
    for (const char* const where : {"points", "element", "clip", "root"}) {
      if (*where == 'c' && thing.symbology != plain) break;  // textures have their place before the clips
      const auto transformAt = [&](const char* place) { return place == where ? thing.transform : nullptr; };
      Scene scene(100, 100);
      const float bright[] = {1, 1, 1};
      const double ahead[] = {1, 0, 1};
      rd_viewSmooth(scene.view, 0, 4 | 8), rd_addSolarLight(scene.view, bright, ahead);
      rd_defineRootTransform(scene.view, transformAt("root"));
      rd_defineTransClip(scene.view, 1, 0, transformAt("clip"), 0, nullptr), rd_pushTransClip(scene.view, 1);
      RDElement* const e = rd_beginElement(scene.cache, 1, transformAt("element"));
      const bool moved = transformAt("points");
      rd_setElemMatSymb(e, thing.symbology), (moved ? thing.own : thing.given)(e), rd_endElement(e);
      rd_assignElementToView(scene.view, e, 0);
      const Picture seen = scene.paint();
      if (moved) own = seen;
      EXPECT_GT(seen.pixels.size() - seen.count(seenWhite), 3000u) << thing.name;
      EXPECT_LT(seen.differences(own, 8), 50u) << thing.name << ", placed by the " << where;
    }
  }
}

TEST(Placed, ViewsShareARoofThatEachRaisesAsItLikes) {
  const RDMatSymb* const plain = rd_defineMatSymb(0xC0C0C0, 0xC0C0C0, 1, 0);
  const auto paint = [&](Scene& scene, RDElement* e, double height) {
    const double raise[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, height, 0, 0, 0, 0, 1};
    const float bright[] = {1, 1, 1};
    const double ahead[] = {1, 0, 1};
    rd_resetView(scene.view), rd_viewSmooth(scene.view, 0, 4 | 8), rd_addSolarLight(scene.view, bright, ahead);
    rd_defineRootTransform(scene.view, raise), rd_assignElementToView(scene.view, e, 0);
    return scene.paint();
  };
  Scene scene(100, 100);
  RDElement* const shared = scene.element(plain, roof(0, 10));
  for (const double height : {1, 2, 4, 6, 8, 10, 1, 8}) {
    Scene other(100, 100);
    const Picture own = paint(other, other.element(plain, roof(0, 10 * height)), 1);
    EXPECT_LT(paint(scene, shared, height).differences(own, 4), 50u) << height;
  }
}

TEST(Placed, DashesRoundABallStayWhereverItTurns) {
  const double angle = 0.4, c = std::cos(angle), d = std::sin(angle);
  const double turn[] = {c, -d, 0, 0, d, c, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},
               mirror[] = {-1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
  Picture first;
  for (const double* transform : {static_cast<const double*>(nullptr), turn, mirror}) {
    Scene scene(100, 100);
    rd_viewWireframe(scene.view, 0, 0);
    double place[16] = {1, 0, 0, 50, 0, 1, 0, 50, 0, 0, 1, 0, 0, 0, 0, 1};
    if (transform) std::copy_n(transform, 16, place), place[3] = place[7] = 50;
    rd_defineRootTransform(scene.view, place);
    RDElement* const e = rd_beginElement(scene.cache, 1, nullptr);
    const double centre[] = {0, 0, 0};
    rd_setElemMatSymb(e, rd_defineMatSymb(red, red, 3, 0xFFFF0000)),
        rd_addSphere(e, up, right, centre, 40, nullptr, nullptr);
    rd_endElement(e), rd_assignElementToView(scene.view, e, 0);
    const Picture seen = scene.paint();
    if (!transform) first = seen;
    size_t moved = 0;  // of the border; the lines across the ball turn with it
    for (int i = 0; i < 100 * 100; ++i)
      if (std::hypot(i % 100 - 49.5, i / 100 - 49.5) > 39) moved += seen.differsAt(size_t(i), first, 80);
    EXPECT_LT(moved, 40u) << (transform == mirror);
  }
}

TEST(Placed, DashesFaceTheEyeWhereTheyAreFound) {
  const double mirror[] = {-1, 0, 0, 100, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, at[] = {50, 50};
  for (const double* transform : {static_cast<const double*>(nullptr), mirror}) {
    Scene scene(100, 100);
    rd_viewWireframe(scene.view, 0, 0), rd_defineRootTransform(scene.view, transform);
    RDElement* const e = scene.element(dashed(true), [](RDElement* line) {
      const double ends[] = {10, 50, 0, 90, 50, 0};
      rd_addLineStrip(line, 2, ends);
    });
    rd_assignElementToView(scene.view, e, 0), scene.paint();
    double hit[3], normal[3] = {};
    EXPECT_EQ(rdi_locateSurface(scene.view, e, at, 20, 1, hit, normal, nullptr), 1);
    EXPECT_LT(normal[2], -0.9) << (transform == mirror);  // y goes down, z away from the eye
  }
}
