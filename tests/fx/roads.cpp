// What is drawn does not depend on the road it takes: thinned or whole, transformed here or by the back end.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "display/display_context.h"
#include "draw/rdfx.h"
#include "paint/placement.h"
#include "tests/display/definition.h"
#include "tests/support/bound_view.h"
#include "tests/support/solids.h"
#include "view/view.h"

namespace {

// The picture of what is drawn through the effects object of an open frame.
Picture drawn(const std::function<void(RDFX&)>& draw, bool perspective = false) {
  BoundView window(160, 120);
  const double eye[] = {80, 60, 500}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
  rd_defineCamera(window.view, eye, ahead, up, -80, 80, -60, 60, 100, 1000, 500, perspective);
  rdi_beginPaint(window.view, 9, nullptr, nullptr, 1);
  RDDrawContext& context = window.view->drawContext;
  context.symbology = rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0);
  context.setDrawSymbology();
  setIdentityPlacement(context);
  context.fx->setTransformPoints(true);
  draw(*context.fx);
  rdi_endPaint(window.view);
  return window.picture();
}

// A zigzag whose last point is repeated until it has n.
std::vector<Vec3f> strip(size_t n) {
  std::vector<Vec3f> points;
  for (size_t i = 0; i < n; ++i)
    points.push_back({10 + 140.0f * std::min(i, size_t(29)) / 29, i % 2 || i > 29 ? 20.0f : 100.0f, 0});
  return points;
}

}  // namespace

TEST(Roads, StripsOf31And32PointsLookTheSame) {
  for (const bool perspective : {false, true})
    for (const bool coloured : {false, true}) {
      const auto picture = [&](size_t n, auto convert) {
        const std::vector<Vec3f> points = strip(n);
        std::vector<std::decay_t<decltype(convert(points[0]))>> own;
        std::vector<Vec3f> colours;
        for (const Vec3f& p : points) {
          own.push_back(convert(p));
          colours.push_back({p.x / 160, 0, 1 - p.x / 160});
        }
        return drawn(
            [&](RDFX& fx) {
              fx.lines({0, {n, own.data()}, coloured ? colours.data() : nullptr});
            },
            perspective);
      };
      const auto asFloat3 = [](const Vec3f& p) { return p; };
      const auto asDouble3 = [](const Vec3f& p) { return to<double>(p); };
      const auto asDouble2 = [](const Vec3f& p) { return Vec2d{p.x, p.y}; };
      const auto asFloat2 = [](const Vec3f& p) { return Vec2f{p.x, p.y}; };
      const Picture expected = picture(31, asFloat3);
      EXPECT_GT(expected.pixels.size() - expected.count(0xFFFFFF), 1000u);
      for (const size_t n : {31, 32}) {
        EXPECT_TRUE(samePicture(picture(n, asFloat3), expected)) << n << coloured;
        EXPECT_TRUE(samePicture(picture(n, asDouble3), expected)) << n << coloured;
        EXPECT_TRUE(samePicture(picture(n, asDouble2), expected)) << n << coloured;
        EXPECT_TRUE(samePicture(picture(n, asFloat2), expected)) << n << coloured;
      }
    }
}

TEST(Roads, MeshesLookTheSameInCoordinatesOfTheElementAndOfTheView) {
  // A hilly sheet.
  constexpr size_t side = 12;
  std::vector<Vec3f> positions, normals;
  std::vector<uint16_t> quads, pairs;
  for (size_t y = 0; y < side; ++y)
    for (size_t x = 0; x < side; ++x) {
      positions.push_back({10.25f + 12 * float(x), 10.25f + 9 * float(y), 10 * std::sin(float(x + y))});
      normals.push_back(normalized(Vec3f{-10 * std::cos(float(x + y)) / 12, -10 * std::cos(float(x + y)) / 9, 1}));
      const auto i = uint16_t(y * side + x);
      if (x + 1 < side) pairs.insert(pairs.end(), {i, uint16_t(i + 1)});
      if (x + 1 < side && y + 1 < side)
        quads.insert(quads.end(), {i, uint16_t(i + 1), uint16_t(i + 1 + side), uint16_t(i + side)});
    }
  TriFaceGroup groups[2];
  groups[0] = {TriFaceGroup::Quads, uint16_t(quads.size()), quads.data(), 0, side * side - 1};
  groups[1] = {TriFaceGroup::Pairs, uint16_t(pairs.size()), pairs.data(), 0, side * side - 1};
  for (const bool perspective : {false, true}) {
    const auto picture = [&](bool transforms) {
      return drawn(
          [&](RDFX& fx) {
            fx.setTransformPoints(transforms);
            std::vector<Vec3f> points = positions;
            for (Vec3f& p : points) p -= transforms ? Vec3f() : Vec3f{80, 60, 500};
            fx.mesh({true, true, 2, groups, points.data(), normals.data()});
          },
          perspective);
    };
    const Picture expected = picture(true);
    EXPECT_GT(expected.count(0x80C0FF), 5000u);
    EXPECT_GT(expected.pixels.size() - expected.count(0x80C0FF) - expected.count(0xFFFFFF), 300u) << "edges";
    EXPECT_NEAR(picture(false).count(0x80C0FF), expected.count(0x80C0FF), 20) << "but for rounding";
  }
}

// A solid without edges is made by the back end, one with edges here, one under a clip by the display context.
TEST(Roads, SolidsLookTheSameWithEdgesAndUnderAClip) {
  const Definition around{rectangle(-1000, -1000, 1000, 1000)};
  struct {
    TestCone cone{.foot = {50, 30, 10}, .up = {70, 40, -30}, .side = {10, -10, 10}, .segments = {24, 15}};
    bool edges = false;
  } static scene;
  const auto draw = [](RDDrawContext& context) {
    if (!context.passNow(context.pass.fill)) return;
    if (!context.displayContext->clipPathMode()) return scene.cone.draw(context, scene.edges);
    const Ring near = ringInView(context, {{50, 30, 10}, {10, -10, 10}, scene.cone.across(), 24}),
               far = ringInView(context, {{120, 70, -20}, {5, -5, 5}, scene.cone.across() * 0.5f, 15}),
               normals = normalsInView(context, scene.cone.normals());
    DisplayContext& display = *context.displayContext;
    context.fx->setTransformPoints(false);
    display.generateRing(true, near, &normals);
    display.generateMatchedRing(far);
    display.drawRingRows(false, true);
    display.drawDisc(false, true, 0, near.a, near.b);
    display.drawDisc(false, true, 1, far.a, far.b);
  };
  for (const bool perspective : {false, true}) {
    const auto picture = [&](bool edges, bool clipped) {
      scene.edges = edges;
      BoundView window(160, 120);
      const double eye[] = {80, 60, 500}, ahead[] = {0, 0, -1}, up[] = {0, 1, 0};
      rd_defineCamera(window.view, eye, ahead, up, -80, 80, -60, 60, 100, 1000, 500, perspective);
      rd_viewSmooth(window.view, 0, 1);
      rd_setEdgeOverrides(window.view, 0, rd_defineMatSymb(0xFF0000, 0xFF0000, 1, 0), 0x11, nullptr, 0, 0);
      if (clipped) {
        rd_defineTransClip(window.view, 1, 0, nullptr, 0, around.host());
        rd_pushTransClip(window.view, 1);
      }
      window.element(rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0), [&](RDElement* e) { addProbe(e, draw); });
      return window.paint();
    };
    const Picture plain = picture(false, false);
    EXPECT_GT(plain.pixels.size() - plain.count(0xFFFFFF), 2000u);
    EXPECT_LE(picture(false, true).differences(plain, 3), 5u) << perspective;
    Picture edged = picture(true, false);
    size_t edges = 0;
    for (size_t i = 0; i < edged.pixels.size(); ++i)
      if ((edged.pixels[i] & 0xFFFFFF) == 0x0000FF) edged.pixels[i] = plain.pixels[i], ++edges;
    EXPECT_GT(edges, 50u);
    EXPECT_LE(edged.differences(plain, 3), 5u) << perspective;
  }
}
