// An element painted, located and exported covers the same pixels.
#include <gtest/gtest.h>

#include <cmath>

#include "base/vec.h"
#include "tests/support/bound_view.h"
#include "tests/support/exported_path.h"
#include "tests/support/solids.h"

namespace {

constexpr int W = 160, H = 120;

// Pixels that something covers. A pixel stands for the point of its number, as on the raster.
struct Coverage {
  std::vector<bool> pixels = std::vector<bool>(size_t(W) * H);

  bool at(int x, int y) const { return x >= 0 && y >= 0 && x < W && y < H && pixels[size_t(y) * W + size_t(x)]; }
  void set(int x, int y) {
    if (x >= 0 && y >= 0 && x < W && y < H) pixels[size_t(y) * W + size_t(x)] = true;
  }
  bool near(int x, int y, int distance) const {
    for (int dy = -distance; dy <= distance; ++dy)
      for (int dx = -distance; dx <= distance; ++dx)
        if (at(x + dx, y + dy)) return true;
    return false;
  }
  // How many pixels have no partner nearby in the other.
  int strays(const Coverage& other, int distance = 1) const {
    int n = 0;
    for (int y = 0; y < H; ++y)
      for (int x = 0; x < W; ++x) n += at(x, y) && !other.near(x, y, distance);
    return n;
  }
};

// Paints the exported paths: device coordinates count up from the bottom.
Coverage exported;

void paintCurves(int32_t count, const uint8_t* ops, const float* points, int32_t) {
  for (const std::vector<Vec2f>& line : linesOfPath(count, ops, points))
    for (size_t i = 1; i < line.size(); ++i) {
      const Vec2f from = line[i - 1], along = line[i] - from;
      const int steps = int(std::ceil(2 * length(along))) + 1;
      for (int k = 0; k <= steps; ++k) {
        const Vec2f p = from + along * (float(k) / float(steps));
        exported.set(int(std::lround(p.x)), int(std::lround(H - p.y)));
      }
    }
}

void paintPolygons(int32_t count, const uint8_t* ops, const float* points, int32_t) {
  for (const std::vector<Vec2f>& polygon : linesOfPath(count, ops, points))
    for (int y = 0; y < H; ++y)
      for (int x = 0; x < W; ++x) {
        bool inside = false;
        for (size_t a = 0, b = polygon.size() - 1; a < polygon.size(); b = a++) {
          const Vec2f &u = polygon[a], &v = polygon[b], c = {float(x), float(H - y)};
          if ((u.y > c.y) != (v.y > c.y) && c.x < (v.x - u.x) * (c.y - u.y) / (v.y - u.y) + u.x) inside = !inside;
        }
        if (inside) exported.set(x, y);
      }
}

void lookAt(RDView* view, bool perspective) {
  const double eye[] = {W / 2, H / 2, 500}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(view, eye, ahead, up, -W / 2, W / 2, -H / 2, H / 2, 100, 1000, 500, perspective);
}

struct Kind {
  const char* name;
  void (*add)(RDElement*);
};

void addWave(RDElement* e, int n) {
  std::vector<double> points;
  for (int i = 0; i < n; ++i)
    points.insert(points.end(), {10 + 140.0 * i / (n - 1), 60 + 40 * std::sin(6.0 * i / (n - 1)), 30.0 * i / n});
  rd_addLineStrip(e, n, points.data());
}

// A turned box, 70 units wide; corner 1 is the farthest from the eye.
const double boxCorners[8][3] = {{31.4, 33.7, -24.8}, {89.1, 52.6, -59.5}, {31.4, 95.1, 8.8},  {89.1, 114.0, -25.9},
                                 {70.9, 6.0, 25.9},   {128.6, 24.9, -8.8}, {70.9, 67.4, 59.5}, {128.6, 86.3, 24.8}};

void addBox(RDElement* e) {
  const int32_t quads[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 3, 7, 8, 4, 1, 5, 7, 3, 2, 4, 8, 6};
  rd_addPolys(e, 4, 24, quads, 8, boxCorners[0], nullptr, nullptr, nullptr);
}

// A half circle, a parabola around a further corner, and a cubic.
const Vec3f controls[] = {{},           {40, 60, 0},  {0, 40, 0}, {40, 20, 0}, {60, 70, 9}, {100, 130, 9},
                          {140, 70, 9}, {100, 62, 9}, {},         {80, 10, 0}, {140, 0, 0}, {150, 60, 0},
                          {80, 50, 0}};
const float controlWeights[] = {0, 1, 0.5f, 1};
const CurveSegment segments[] = {{.firstPoint = 1, .firstWeight = 1, .steps = 12},
                                 {.firstPoint = 4, .steps = 9, .apex = true},
                                 {.firstPoint = 9, .steps = 15, .cubic = true},
                                 {.firstPoint = 11, .steps = 3}};  // one control point is missing
const CurveBatch petals{segments, {std::size(controls), controls}, controlWeights};

const Kind kinds[] = {
    {"line", [](RDElement* e) { addWave(e, 2); }},
    {"strip of 31", [](RDElement* e) { addWave(e, 31); }},
    {"strip of 500", [](RDElement* e) { addWave(e, 500); }},
    {"line through the sides",
     [](RDElement* e) {
       const double points[] = {-100, 20, 10, 300, 100, -10, 300, 20, 0, -20, 80, 0};
       rd_addLineStrip(e, 4, points);
     }},
    {"circle",
     [](RDElement* e) {
       const double centre[] = {80, 60, 0}, normal[] = {0.3, 0.2, 0.9};
       rd_addCircle(e, centre, normal, 45, 0);
     }},
    {"disc",
     [](RDElement* e) {
       const double centre[] = {80, 60, 0}, normal[] = {0.3, 0.2, 0.9};
       rd_addCircle(e, centre, normal, 45, 1);
     }},
    {"curve",
     [](RDElement* e) {
       const double poles[] = {10, 10, 0, 40, 180, 20, 120, -60, 0, 150, 110, 10};
       rd_addBezier(e, 4, 4, poles, nullptr, 0);
     }},
    {"mesh", addBox},
    {"cone",
     [](RDElement* e) {
       addProbe(e, [](RDDrawContext& c) { TestCone{{50, 30, 10}, {70, 40, -30}, {10, -10, 10}}.draw(c, false); });
     }},
    {"open cone with edges",
     [](RDElement* e) {
       addProbe(e, [](RDDrawContext& c) {
         TestCone{.foot = {50, 30, 10}, .up = {70, 40, -30}, .side = {-20, 20, -20}, .caps = false}.draw(c, true);
       });
     }},
    {"sphere", [](RDElement* e) { addProbe(e, [](RDDrawContext& c) {
                                    TestSphere{{80, 60, 0}, 45}.draw(c, false);
                                  }); }},
    {"surface",
     [](RDElement* e) { addProbe(e, [](RDDrawContext& c) {
                          TestSurface{{30, 10, 0}, 90, 40}.draw(c, false);
                        }); }},
    {"surface with edges",
     [](RDElement* e) { addProbe(e, [](RDDrawContext& c) {
                          TestSurface{{30, 10, 0}, 90, 40}.draw(c, true);
                        }); }},
    {"filled curve segments",
     [](RDElement* e) {
       addProbe(e, [](RDDrawContext& context) {
         context.fx->setTransformPoints(false);  // it says nothing: the points are those of the element
         context.fx->filledCurves(petals);
       });
     }},
    {"shape",
     [](RDElement* e) {
       const double points[] = {20, 20, 0, 140, 30, 0, 130, 100, 0, 80, 50, 0, 30, 110, 0};
       rd_addShape(e, 5, points, 1);
     }},
    {"outline",
     [](RDElement* e) {
       const double points[] = {20, 20, 0, 140, 30, 0, 130, 100, 0, 80, 50, 0, 30, 110, 0};
       rd_addShape(e, 5, points, 0);
     }},
};

Coverage covered(const Picture& picture, uint32_t paper) {
  Coverage coverage;
  for (int y = 0; y < H; ++y)
    for (int x = 0; x < W; ++x)
      if (picture.at(x, y) != paper) coverage.set(x, y);
  return coverage;
}

struct Modes : testing::TestWithParam<std::tuple<size_t, bool>> {};

}  // namespace

TEST_P(Modes, CoverTheSamePixels) {
  const auto [kind, perspective] = GetParam();
  BoundView window(W, H);
  lookAt(window.view, perspective);
  RDElement* element = window.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), kinds[kind].add);
  const Picture picture = window.paint();
  if (const char* folder = std::getenv("PICTURES"))
    picture.writePng(std::string(folder) + "/" + kinds[kind].name + (perspective ? " p" : "") + ".png");
  const Coverage painted = covered(picture, 0xFFFFFF);
  EXPECT_GT(std::count(painted.pixels.begin(), painted.pixels.end(), true), 50);

  Coverage located;
  for (int y = 0; y < H; ++y)
    for (int x = 0; x < W; ++x) {
      const double point[] = {double(x), double(y)};
      rd_bookmark(window.view, 0, 0);
      if (rd_locate(window.view, point, 0, 0, nullptr, nullptr) == element) located.set(x, y);
    }
  EXPECT_EQ(painted.strays(located), 0);
  EXPECT_EQ(located.strays(painted, 2), 0) << "the aperture reaches one pixel to each side";

  RDView* plot = rd_createView();
  ASSERT_EQ(rd_assignPlot(plot, W, H, 0, 0, 0, 0, 1, 0, 1, W, H, nullptr), 0);
  rd_viewWireframe(plot, 0, 0);
  lookAt(plot, perspective);
  rd_assignElementToView(plot, element, 0);
  exported = {};
  EXPECT_EQ(rd_paintExportPlot2(plot, 0, nullptr, nullptr, nullptr, paintCurves, paintPolygons, nullptr, nullptr,
                                nullptr, nullptr, nullptr),
            0);
  EXPECT_EQ(painted.strays(exported), 0);
  EXPECT_EQ(exported.strays(painted), 0);
  rd_deleteView(plot);
}

INSTANTIATE_TEST_SUITE_P(Kinds, Modes, testing::Combine(testing::Range(size_t(0), std::size(kinds)), testing::Bool()),
                         [](const auto& param) {
                           std::string name = kinds[std::get<0>(param.param)].name;
                           std::replace(name.begin(), name.end(), ' ', '_');
                           return name + (std::get<1>(param.param) ? "_in_perspective" : "");
                         });

// Edges lie at the depth of their faces, which must not hide them.
TEST(ShownEdges, AreWholeWhereTheirFacesAreSeen) {
  const struct {
    bool perspective;
    uint32_t fill;
    uint16_t flags;  // 0x400: as silhouettes
  } cases[] = {{false, 0xC0C0C0, 0},     {true, 0xC0C0C0, 0},     {false, 0x80C0C0C0, 0},
               {false, 0xC0C0C0, 0x400}, {true, 0xC0C0C0, 0x400}, {false, 0x80C0C0C0, 0x400}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.perspective << ' ' << c.fill << ' ' << c.flags);
    BoundView solid(W, H), lines(W, H);
    const RDMatSymb *black = rd_defineMatSymb(0, c.fill, 1, 0), *blue = rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0);
    for (RDView* view : {solid.view, lines.view}) lookAt(view, c.perspective);
    rd_viewSmooth(solid.view, 0, 1);
    rd_setEdgeOverrides(solid.view, 0, blue, 0x11, nullptr, 0, c.flags);
    solid.element(black, addBox);
    // The corner farthest from the eye is hidden, with its three edges.
    lines.element(black, [](RDElement* e) {
      for (const auto& [a, b] : {std::pair{0, 2}, {0, 4}, {4, 6}, {6, 2}, {4, 5}, {5, 7}, {7, 6}, {7, 3}, {3, 2}}) {
        double ends[6];
        std::copy_n(boxCorners[a], 3, ends);
        std::copy_n(boxCorners[b], 3, ends + 3);
        rd_addLineStrip(e, 2, ends);
      }
    });
    const Picture picture = solid.paint();
    Coverage edges;
    for (int y = 0; y < H; ++y)
      for (int x = 0; x < W; ++x)
        if (picture.at(x, y) == 0x0000FF) edges.set(x, y);
    const Coverage expected = covered(lines.paint(), 0xFFFFFF);
    EXPECT_EQ(expected.strays(edges), 0);
    if (c.fill < 0x1000000) { EXPECT_LE(edges.strays(expected), 1) << "hidden edges"; }
    if (const char* folder = std::getenv("PICTURES"))
      picture.writePng(std::string(folder) + "/edges" + std::to_string(&c - cases) + ".png");
  }
}

// Outlines with a width of the drawing itself are triangles in the plane of the fill.
TEST(Outlines, LieOverTheirOwnFill) {
  for (const double tilt : {0.0, 0.02, 0.5}) {
    const auto red = [tilt](int fill, int pixels) {
      BoundView window(W, H);
      const double p0[] = {0, 0, -99}, p1[] = {W, 0, -99}, p2[] = {0, H, tilt * H - 99}, p3[] = {0, 0, 199};
      rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
      rd_viewWireframe(window.view, 0, 1);
      window.element(rd_defineMatSymbExt(0x0000FF, 0xFFC080, pixels, 0, 8, 8, 0, 0, 0), [fill](RDElement* e) {
        const double points[] = {30, 30, 0, 120, 30, 0, 120, 90, 0, 50, 90, 0};
        rd_addShape(e, 4, points, uint16_t(fill));
      });
      return window.paint().count(0xFF0000);
    };
    for (const int pixels : {0, 8}) EXPECT_EQ(red(1, pixels), red(0, pixels)) << tilt;
  }
}

TEST(Outlines, OfSoftLinesShowNoPaperBeforeTheirFill) {
  for (const int width : {1, 3}) {
    BoundView window(W, H);
    rd_viewWireframe(window.view, 0, 1);
    window.element(rd_defineMatSymb(0x0000C0, 0xC08020, width, 0), [](RDElement* e) {
      const double points[] = {20, 20, 0, 120, 32, 0, 108, 90, 0, 30, 80, 0};
      rd_addShape(e, 4, points, 1);
    });
    const Picture picture = window.paint();
    for (int y = 40; y < 75; ++y) {
      int changes = 0;  // from paper to shape and back
      for (int x = 1; x < W; ++x) changes += (picture.at(x - 1, y) == 0xFFFFFF) != (picture.at(x, y) == 0xFFFFFF);
      EXPECT_EQ(changes, 2) << width << ' ' << y;
    }
  }
}

TEST(Outlines, OfGlassLieOverTheirFill) {
  enum Seen { InAPlan, InSpace, OverEverything };
  for (const auto& [seen, tilt] : {std::pair{InAPlan, 0.0}, {InSpace, 0.0}, {InSpace, 0.5}, {OverEverything, 0.5}}) {
    BoundView window(W, H);
    const RDMatSymb* const glass = rd_defineMatSymb(0x800000C0, 0x80C08020, 3, 0);
    const double p0[] = {0, 0, -99}, p1[] = {W, 0, -99}, p2[] = {0, H, tilt * H - 99}, p3[] = {0, 0, 199};
    if (seen == InAPlan)
      rd_defineFrustum2d(window.view, p0, p1, p2, p3);
    else
      rd_defineFrustum(window.view, p0, p1, p2, p3, 1);
    rd_viewWireframe(window.view, 0, 1);
    RDElement* const element = window.element(glass, [](RDElement* e) {
      const double points[] = {20, 20, 0, 120, 32, 0, 108, 90, 0, 30, 80, 0};
      rd_addShape(e, 4, points, 1);
    });
    if (seen == OverEverything) rd_setHighlightOverride(window.view, glass, 0xF, 2), rd_highlightElement(element, 1);
    rd_paintFrame(window.view, 9, nullptr, nullptr);
    const Picture picture = window.picture();
    const auto blue = [&](int x, int y) { return picture.at(x, y) & 0xFF; };
    for (int y = 40; y < 75; ++y) {
      int x = 0;
      while (x < 70 && blue(x, y) >= blue(70, y)) ++x;
      EXPECT_LT(x, 40) << seen << ' ' << tilt << ' ' << y;
      for (; x < 70; ++x) EXPECT_LE(blue(x, y), blue(70, y)) << seen << ' ' << tilt << ' ' << x << ' ' << y;
    }
  }
}

TEST(Silhouettes, OfFlatAreasAreDrawnAsEdgesToo) {
  for (const Kind& kind : kinds) {
    if (kind.name != std::string("disc") && kind.name != std::string("shape")) continue;
    BoundView window(W, H);
    lookAt(window.view, false);
    rd_viewSmooth(window.view, 0, 1);
    rd_setEdgeOverrides(window.view, 0, rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0), 0x11, nullptr, 0, 0x400);
    window.element(rd_defineMatSymb(0x0000FF, 0xFFC080, 1, 0), kind.add);
    const Picture picture = window.paint();
    EXPECT_GT(picture.count(0x0000FF), 200u) << kind.name;
    EXPECT_EQ(picture.count(0xFF0000), 0u) << kind.name;
  }
}
