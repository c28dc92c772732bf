// What a host may tell of a surface, in any order, and what becomes of it.
#include <gtest/gtest.h>
#include <malloc.h>

#include <climits>
#include <cmath>

#include "displaylist/cache.h"
#include "displaylist/element.h"
#include "geometry/surfaces/spline_surf.h"
#include "tests/geometry/any_input.h"
#include "tests/geometry/surfaces/host_surface.h"

namespace {

const SplineSurf* surfaceOf(RDElement* e) {
  GeomByType found;
  if (e->geometry) e->geometry->classify(found);
  return found.splineSurf;
}

TEST(SurfaceElement, KeepsBezierPatches) {
  const auto flat = [](double, double) { return 0.0; };
  struct Case {
    const char* what;
    HostSurface surface;
    std::array<size_t, 2> count;
    bool closed, facets;
  };
  HostSurface tube = sheet(3, 5, flat), repeating = tube, lifted = sheet(2, 2, flat);
  tube.closed = repeating.closed = {1, 0}, tube.knots[0].clear(), repeating.knots[0].clear();
  for (int j = 0; j < 5; ++j) repeating.poles[size_t(5 * j + 4)] = repeating.poles[size_t(5 * j)];
  lifted.poles[3].z = 0.001;
  const Case cases[] = {{"one patch", sheet(4, 4, flat), {4, 4}, false, false},
                        {"25 patches", sheet(3, 7, flat), {11, 11}, false, false},
                        {"a tube", tube, {11, 7}, true, false},
                        {"a tube whose last poles repeat the first", repeating, {9, 7}, true, false},
                        {"a flat quad", sheet(2, 2, flat), {2, 2}, false, true},
                        {"a saddle", lifted, {2, 2}, false, false}};
  for (const Case& c : cases) {
    BoundView view;
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    c.surface.add(e);
    const SplineSurf* const s = surfaceOf(e);
    ASSERT_TRUE(s) << c.what;
    EXPECT_EQ(s->net.count, c.count) << c.what;
    EXPECT_EQ(s->net.closed[0], c.closed) << c.what;
    EXPECT_EQ(s->net.facets, c.facets) << c.what;
    EXPECT_TRUE(rd_endElement(e)) << c.what;
  }
}

// Rows of these heights, from one end of x to the other.
HostSurface strip(int order, std::vector<double> x, std::vector<double> knots) {
  HostSurface s{{order, 2}, {int(x.size()), 2}, {}, {}, {}, {std::move(knots), evenKnots(2, 2)}};
  for (const double y : {10.0, 40.0})
    for (const double at : x) s.poles.push_back({at, y, 0});
  return s;
}

TEST(SurfaceElement, HasCreasesAtRepeatedKnotsAlone) {
  const auto creases = [](int poles, int repeated) {
    std::vector<double> x, knots = evenKnots(4, poles);
    for (int i = 0; i < poles; ++i) x.push_back(i * 0.01);
    knots[size_t(repeated)] = knots[size_t(repeated) + 1];
    BoundView view;
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    strip(4, x, knots).add(e);
    const SurfaceNet& net = surfaceOf(e)->net;
    return std::count_if(net.borders[0] + 1, net.borders[0] + net.patches(0), [](uint8_t b) { return b; });
  };
  for (const int poles : {20, 12000}) EXPECT_EQ(creases(poles, 10), 1) << poles;
}

TEST(SurfaceElement, IsInPartsWhereAKnotIsRepeatedAsOftenAsTheOrder) {
  const HostSurface parts = strip(3, {4, 12, 20, 44, 52, 60}, {0, 0, 1, 1, 1, 2, 2});
  const double around[] = {0.01, 0.01, 0.99, 0.01, 0.99, 0.99, 0.01, 0.99};
  for (const bool trimmed : {false, true}) {
    BoundView view;
    rd_viewSmooth(view.view, 0, 32);
    view.element(rd_defineMatSymb(0, 0, 1, 0), [&](RDElement* e) {
      parts.add(e, [&] {
        if (trimmed) rd_addBSplineTrim(e, 4, around);
      });
    });
    const Picture picture = view.paint();
    for (const auto& [x, filled] : {std::pair(8, true), {18, true}, {24, false}, {40, false}, {46, true}, {56, true}})
      EXPECT_EQ(picture.at(x, 25) != 0xFFFFFF, filled) << x << " trimmed " << trimmed;
  }
}

// Each leaves nothing behind, and the element takes other geometry again.
TEST(SurfaceElement, LeavesOutWhatIsNone) {
  const HostSurface good = sheet(3, 4, [](double x, double y) { return x * y; });
  using Change = void (*)(HostSurface&);
  const std::pair<const char*, Change> cases[] = {
      {"an order of 1", [](HostSurface& s) { s.order[0] = 1; }},
      {"an order of 21", [](HostSurface& s) { s.order[1] = 21; }},
      {"the largest order", [](HostSurface& s) { s.order[1] = INT_MAX; }},
      {"the smallest order", [](HostSurface& s) { s.order[1] = INT_MIN; }},
      {"fewer poles than the order", [](HostSurface& s) { s.count[0] = 2; }},
      {"no poles",
       [](HostSurface& s) {
         s.count = {0, -1};
       }},
      {"a missing row", [](HostSurface& s) { s.poles.resize(12), s.count[1] = 3, s.order[1] = 4; }},
      {"a coordinate that is none", [](HostSurface& s) { s.poles[7].y = NAN; }},
      {"a coordinate beyond all floats", [](HostSurface& s) { s.poles[0].x = 1e300; }},
      {"a weight that is none", [](HostSurface& s) { s.weights.assign(16, 1.0), s.weights[9] = INFINITY; }}};
  for (const auto& [what, change] : cases) {
    HostSurface bad = good;
    change(bad);
    BoundView view;
    RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
    bad.add(e);
    EXPECT_FALSE(surfaceOf(e)) << what;
    good.mapped([](Vec3d p) { return p + Vec3d{1e6, 0, 0}; }).add(e);
    ASSERT_TRUE(surfaceOf(e)) << what;
    EXPECT_LT(length(surfaceOf(e)->net.points[0]), 2) << what << " must not become the origin";
    EXPECT_TRUE(rd_endElement(e)) << what;
  }
  BoundView view;
  RDElement* const e = rd_beginElement(view.cache, 1, nullptr);
  rd_beginBSplineSurface(e);
  const double line[] = {0, 0, 0, 9, 9, 0};
  rd_addLineStrip(e, 2, line);
  EXPECT_FALSE(e->geometry) << "while a surface is built the element takes nothing else";
  EXPECT_FALSE(rd_endElement(e));
  rd_endBSplineSurface(e);
  rd_addLineStrip(e, 2, line);
  EXPECT_TRUE(rd_endElement(e));
  rd_beginBSplineSurface(nullptr), rd_endBSplineSurface(nullptr), rd_addBSplineRow(nullptr, line, nullptr, 0);
}

// The pool gives up a chunk when all in it was given back.
TEST(SurfaceElement, GivesAllMemoryBack) {
  BoundView view;
  rd_viewSmooth(view.view, 0, 0);
  HostSurface holed = sheet(3, 4, [](double x, double y) { return x * y; }).mapped([](Vec3d p) { return p * 40.0; });
  holed.holes = true, holed.weights.assign(16, 2.0);
  const double hole[] = {0.2, 0.2, 0.8, 0.2, 0.5, 0.7};
  size_t before = 0;
  for (int round = 0; round < 200; ++round) {
    if (round == 20) before = mallinfo2().uordblks;
    RDElement* const e = view.element(rd_defineMatSymb(0, 0xFFC080, 1, 0), [&](RDElement* open) {
      holed.add(open, [&] { rd_addBSplineTrim(open, 3, hole); });
    });
    view.paint();
    ASSERT_FALSE(surfaceOf(e)->net.trims.empty());
    rd_deleteElement(e);
  }
  EXPECT_LT(mallinfo2().uordblks, before + 40000);
}

TEST(SurfaceElement, TakesAnyInput) {
  expectAnyInputIsHarmless([](AnyInput& in, RDElement* e) {
    int columns = 1, rows = 1;
    const auto knots = [&](int n) {
      std::vector<double> all = in.numbers(n);
      if (in.below(2)) std::ranges::sort(all);
      return all;
    };
    const auto smallNumber = [&] { return in.below(12) ? in.below(7) : in.below(50) - 10; };
    for (int calls = in.below(20); calls > 0; --calls) switch (in.below(8)) {
        case 0:
          rd_beginBSplineSurface(e);
          break;
        case 1: {
          columns = smallNumber(), rows = smallNumber();
          const int nu = smallNumber(), nv = smallNumber();
          rd_addBSplineSurface(e, smallNumber(), smallNumber(), in.below(3), in.below(3), columns, rows, nu, nv,
                               knots(nu).data(), knots(nv).data(), in.below(2));
          break;
        }
        case 2:
        case 3:
          for (int j = in.below(rows > 0 ? rows + 2 : 2); j >= 0; --j)
            rd_addBSplineRow(e, in.numbers(3 * std::max(columns, 50)).data(),
                             in.below(2) ? in.numbers(std::max(columns, 50)).data() : nullptr, in.below(2));
          break;
        case 4: {
          const int u = smallNumber(), v = smallNumber(), nu = smallNumber(), nv = smallNumber();
          const std::vector<int32_t> times = {1, 2, 3, -1, INT_MAX, 1, 1, 2, 9};
          rd_addBSplineMesh(e, smallNumber(), smallNumber(), u, v, in.below(2), in.numbers(4 * 50 * 50).data(),
                            std::min(nu, 9), std::min(nv, 9), in.below(2) ? times.data() : nullptr, nullptr,
                            knots(9).data(), knots(9).data(), 0, 0, in.below(2), in.below(2));
          break;
        }
        case 5: {
          std::vector<double> uv = in.numbers(2 * 50);
          for (double& x : uv) x = x * 0.01 + 0.2;
          rd_addBSplineTrim(e, smallNumber(), uv.data());
          break;
        }
        case 6: {
          const std::vector<double> range = in.numbers(2);
          rd_addBSplineTrimCurve(e, 0, in.below(3), 0, smallNumber(), smallNumber(), in.below(2),
                                 in.numbers(3 * 50).data(), in.below(9), nullptr, knots(9).data(),
                                 in.below(2) ? range.data() : nullptr);
          break;
        }
        default:
          rd_endBSplineSurface(e);
      }
    rd_endBSplineSurface(e);
  });
}

}  // namespace
