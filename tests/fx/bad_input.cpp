// Whatever comes in, the effects layer draws what is sound of it, or nothing.
#include <random>

#include "draw/tess_lists.h"
#include "rendara.h"
#include "resources/light.h"
#include "tests/fx/fx_fixture.h"
#include "tests/support/bound_view.h"
#include "tests/support/failing_memory.h"
#include "tests/support/probe.h"
#include "tests/support/seeds.h"

namespace {

struct PlainGlib : RDGlib {
  uint32_t stencilBits = 0;  // in use
  bool colourless = false;

  void setViewport(int, int, int, int) override {}
  void setupStencil(uint32_t bits, int flags) override { flags& Sets ? stencilBits |= bits : stencilBits &= ~bits; }
  void removeStencilBits(uint32_t bits) override { stencilBits &= ~bits; }
  void beginNoColorPass(Colourless) override { colourless = true; }
  void endNoColorPass(Colourless) override { colourless = false; }
};

struct BadInput : FxFixture {
  // A strip and a mesh of 40 points, as all draw operations take them.
  std::vector<Vec3f> points, normals;
  std::vector<uint16_t> quads, pairs;
  PlainGlib plain;

  BadInput() {
    for (int i = 0; i < 40; ++i) points.push_back({10.0f * float(i % 8), 20.0f * float(i / 8), -5 - float(i % 3)});
    normals.assign(points.size(), {0, 0, 1});
    for (uint16_t i = 0; i < 31; ++i) quads.insert(quads.end(), {i, uint16_t(i + 1), uint16_t(i + 9), uint16_t(i + 8)});
    for (uint16_t i = 0; i < 39; ++i) pairs.insert(pairs.end(), {i, uint16_t(i + 1)});
  }
  void drawAll() {
    const Vec2d flat[40] = {};
    fx.setTransformPoints(true);
    fx.setShadingParams(1, 1);
    fx.setDeferPolygons(1);
    fx.lines({0, {points.size(), points.data()}, normals.data()});
    fx.lines({0, {40, flat}});
    fx.setDeferPolygons(0);
    fx.lines({0, {points.size(), points.data()}, nullptr, pairs.size(), pairs.data()});
    fx.faces({FaceKind::Quads, quads.size(), quads.data(), points.size(), points.data(), nullptr, normals.data()});
    fx.ellipse({{points[0], points[1], points[2], 50}, true});
    fx.filledEllipse({{points[0], points[1], points[2], 50}, true, normals.data()});
    fx.points({}, nullptr);
    TriFaceGroup groups[2] = {{TriFaceGroup::Quads, uint16_t(quads.size()), quads.data(), 0, 39},
                              {TriFaceGroup::Pairs, uint16_t(pairs.size()), pairs.data(), 0, 39}};
    fx.mesh({true, true, 2, groups, points.data(), normals.data()});

    const Ring rings[] = {{{50, 50, -50}, {20, 0, 0}, {0, 0, 20}, 9}, {{50, 80, -50}, {9, 0, 0}, {0, 0, 9}, 7}};
    ConeSet cone;
    RingStack stack;
    cone.edges = stack.edges = cone.caps[0] = stack.caps[1] = true;
    std::copy(rings, rings + 2, cone.rings);
    cone.normals = stack.normals = rings;
    stack.rings = rings;
    fx.cone(cone);
    fx.ringStack(stack);
    TessVertex v[3];
    for (size_t i = 0; i < 3; ++i) v[i].position = points[9 * i], v[i].normal = normals[i];
    const TessTriangle triangle{nullptr, {&v[0], &v[1], &v[2]}};
    const TessSegment side{nullptr, {&v[0], &v[1]}};
    fx.surface({.segments = &side, .triangles = &triangle, .segmentCount = 1, .triangleCount = 1});
    const CurveSegment segments[] = {{.steps = 5}, {.firstPoint = 3, .steps = 4, .cubic = true}};
    fx.filledCurves({segments, {points.size(), points.data()}});
    EXPECT_EQ(plain.stencilBits, 0u);
    EXPECT_FALSE(plain.colourless || fx.options.outlineMode);
  }
};

}  // namespace

TEST_F(BadInput, WithoutMemoryNothingIsDrawnAndTheNextDrawIsRight) {
  static std::string sent;
  view.exports.curves.function =
      view.exports.polygons.function = [](int32_t n, const uint8_t* ops, const float*, int32_t) {
        sent.append(reinterpret_cast<const char*>(ops), size_t(n));
      };
  context.glib = &plain;
  constexpr int32_t shadows = 0;
  LightRecord light;
  light.kind = LightKind::Directional, light.viewDirection = {0, 0.6f, 0.8f};
  for (const int32_t mode : {int32_t(FxMode::Paint), int32_t(FxMode::Vectors), int32_t(FxMode::Locate), shadows})
    for (const bool silhouettes : {false, true}) {
      view.edge.silhouettes = silhouettes;
      context.edge.hiddenWidth = 1;
      const auto run = [&] {
        sent.clear();
        fx.attach(&context, mode == shadows ? int32_t(FxMode::Paint) : mode);
        if (mode == shadows) fx.shadowVolumePass(&light);
        drawAll();
        if (mode == shadows) fx.endShadows();
        EXPECT_TRUE(fx.options.transformPoints);
        fx.detach();
      };
      const auto renew = [this] { std::destroy_at(&fx), std::construct_at(&fx); };  // without the memory it has taken
      renew();
      run();
      const std::string expected = sent;
      sent.reserve(1 << 20);
      for (long allowed = 0; allowed < 60; ++allowed) {
        renew();
        testing::internal::CaptureStderr();
        allocationsLeft = allowed;
        run();
        allocationsLeft = INT_MAX;
        testing::internal::GetCapturedStderr();
      }
      run();
      EXPECT_EQ(sent, expected);
    }
}

// Its planes and textures may be gone by then.
TEST(LackOfMemory, LeavesNoLinesToTheNextPicture) {
  static uint32_t colour = 0;  // a gradient needs memory when it is new
  const auto inked = [](bool both, int allowed) {
    BoundView bound;
    const double line[] = {4, 40, 0, 60, 40, 0}, area[] = {4, 4, 0, 60, 4, 0, 30, 20, 0};
    if (both) {
      bound.element(rd_defineMatSymb(0, 0, 3, 0), [&](RDElement* e) { rd_addLineStrip(e, 2, line); });
      RDGradientFill* const fill = rd_defineGradientFill(0, 0, 1, 1, &++colour, nullptr, nullptr, nullptr);
      bound.element(rd_defineFullMatSymb(0, 0, 1, 0, 0, 0, 0, fill, 0, 0),
                    [&](RDElement* e) { rd_addShape(e, 3, area, 1); });
    }
    allocationsLeft = allowed;
    try {
      rd_paintFrame(bound.view, 9, nullptr, nullptr);
    } catch (const std::bad_alloc&) {}  // which the library's interface keeps from hosts
    allocationsLeft = INT_MAX;
    return bound.picture().at(30, 40) != 0xFFFFFF;
  };
  EXPECT_TRUE(inked(true, INT_MAX));
  testing::internal::CaptureStderr();
  for (int allowed = 0; allowed < 60; ++allowed) {
    inked(true, allowed);
    EXPECT_FALSE(inked(false, INT_MAX)) << allowed;
  }
  testing::internal::GetCapturedStderr();
}

TEST_F(BadInput, WithoutABackEndNothingIsDrawn) {
  drawAll();  // never attached
  context.glib = nullptr;
  fx.attach(&context, FxMode::Paint);
  drawAll();
  fx.detach();
  fx.attach(nullptr, FxMode::Paint);
  drawAll();
  fx.detach();
}

namespace {

// Solids and surfaces of any numbers.
std::mt19937 solidRandom;
void drawAnySolid(RDDrawContext& context) {
  std::mt19937 random = solidRandom;  // the same in every mode
  const auto below = [&](uint32_t n) { return random() % n; };
  const auto vector = [&] {
    const float odd[] = {NAN, INFINITY, 1e30f, 0};
    Vec3f v;
    for (size_t i = 0; i < 3; ++i) v[i] = below(30) ? float(below(800)) / 10 - 30 : odd[below(4)];
    return v;
  };
  std::vector<Ring> rings(2 + below(4)), normals(rings.size());
  for (std::vector<Ring>* list : {&rings, &normals})
    for (Ring& ring : *list) ring = {vector(), vector(), vector(), below(4) ? below(30) : below(3)};
  context.fx->setShadingParams(below(2), below(3) > 0);
  if (below(2)) {
    ConeSet set;
    set.edges = below(2), set.caps[0] = below(2), set.caps[1] = below(2), set.texCoords = below(2);
    set.rings[0] = rings[0], set.rings[1] = rings[1], set.normals = below(2) ? normals.data() : nullptr;
    context.fx->cone(set);
  } else if (below(2)) {
    RingStack stack;
    stack.edges = below(2), stack.caps[0] = below(2), stack.caps[1] = below(2), stack.closed = below(2);
    stack.rings = rings, stack.normals = below(2) ? normals.data() : nullptr;
    context.fx->ringStack(stack);
  } else {
    TessVertex v[9];
    for (TessVertex& vertex : v) vertex.position = vector(), vertex.normal = vector();
    std::vector<TessQuad> quads(below(9));
    std::vector<TessSegment> segments(below(9));
    for (TessQuad& quad : quads)
      for (TessVertex*& corner : quad.vertex) corner = &v[below(9)];
    for (TessSegment& segment : segments)
      for (TessVertex*& end : segment.vertex) end = &v[below(9)];
    for (size_t i = 1; i < quads.size(); ++i) quads[i - 1].next = &quads[i];
    for (size_t i = 1; i < segments.size(); ++i) segments[i - 1].next = &segments[i];
    TessLists lists;
    lists.quads = quads.empty() ? nullptr : quads.data(), lists.quadCount = 5;
    lists.segments = segments.empty() ? nullptr : segments.data(), lists.segmentCount = 50;
    context.fx->surface(lists);
  }
  context.fx->setShadingParams(false, true);
}

}  // namespace

// Random elements through the host's functions, painted, located and exported; then a sound one must look as always.
TEST(Fuzz, AnyElementLeavesTheNextOneSound) {
  std::mt19937 random;
  const auto below = [&](uint32_t n) { return random() % n; };
  const auto number = [&]() -> double {
    switch (below(40)) {
      case 0:
        return NAN;
      case 1:
        return INFINITY;
      case 2:
        return -1e300;
      case 3:
        return 1e30;
      case 4:
        return 0;
      default:
        return double(below(2000)) / 10 - 50;
    }
  };
  const auto sound = [](RDElement* e) {
    const double points[] = {10, 10, 0, 50, 12, 0, 30, 40, 0};
    rd_addLineStrip(e, 3, points);
    rd_addShape(e, 3, points, 1);
  };
  const RDMatSymb* red = rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0);
  Picture expected;
  {
    BoundView window;
    window.element(red, sound);
    expected = window.paint();
  }
  forEachSeed(300, [&](uint32_t seed) {
    random.seed(seed);
    BoundView window;
    const RDMatSymb* symbology = rd_defineMatSymb(random(), random(), int32_t(below(12)), 0);
    if (below(2)) rd_viewSmooth(window.view, 0, below(0x10000));
    if (below(4) == 0) rd_viewRasterHLine(window.view, 0, below(0x10000));
    if (below(3) == 0) {
      rd_viewPhong(window.view, 0, 0);
      const float white[] = {1, 1, 1};
      const double place[] = {number(), number(), number()}, direction[] = {number(), number(), number()};
      rd_addLight(window.view, white, 1, below(2) ? place : nullptr, below(2) ? direction : nullptr, number(), 1);
    }
    const uint16_t edgeFlags[] = {0, 0x400, 0x1000};
    if (below(2))
      rd_setEdgeOverrides(window.view, 0, symbology, 0x11, below(2) ? red : nullptr, 0x11, edgeFlags[below(3)]);
    if (below(3) == 0) {
      const double eye[] = {32, 24, 100}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
      rd_defineCamera(window.view, eye, ahead, up, -32, 32, -24, 24, 1, 1000, 100, 1);
    }
    RDElement* element = window.element(symbology, [&](RDElement* e) {
      for (uint32_t k = 1 + below(3); k > 0; --k) {
        const auto count = int32_t(below(below(4) ? 6 : 100));
        std::vector<double> points(3 * size_t(count) + 3);
        for (double& p : points) p = number();
        std::vector<int32_t> indices(4 * size_t(count));
        for (int32_t& i : indices) i = int32_t(below(uint32_t(count))) + 1;
        switch (below(5)) {
          case 4:
            solidRandom.seed(seed);
            addProbe(e, drawAnySolid);
            break;
          case 0:
            rd_addLineStrip(e, count, points.data());
            break;
          case 1:
            rd_addShape(e, count, points.data(), uint16_t(below(2)));
            break;
          case 2:
            rd_addPoints(e, count, points.data(), nullptr);
            break;
          default:
            rd_addPolys(e, 3 + int32_t(below(2)), int32_t(indices.size() / 12 * 12), indices.data(), count,
                        points.data(), nullptr, nullptr, nullptr);
        }
      }
    });
    window.paint();
    const double point[] = {double(below(64)), double(below(48))};
    double hits[30];
    uint32_t ids[10];
    rd_bookmark(window.view, 0, 0);
    rd_locate(window.view, point, 5, 0, nullptr, nullptr);
    rdi_locateElement(window.view, element, point, 5, 10, hits, ids);
    rd_assignPlot(window.view, 64, 48, 0, 0, 0, 0, 1, 0, 1, 64, 48, nullptr);
    const RDExportPath none = nullptr, some = [](int32_t, const uint8_t*, const float*, int32_t) {};
    rd_paintExportPlot2(window.view, 0, none, nullptr, nullptr, below(2) ? some : none, below(2) ? some : none, none,
                        none, nullptr, nullptr, nullptr);
  });
  BoundView window;
  window.element(red, sound);
  EXPECT_TRUE(samePicture(window.paint(), expected));
}
