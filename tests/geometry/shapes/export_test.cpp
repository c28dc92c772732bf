// Curves and areas as an export delivers them.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "tests/display/definition.h"
#include "tests/geometry/shapes/drawn_pieces.h"
#include "tests/support/bound_view.h"
#include "tests/support/exported_path.h"

namespace {

struct Path {
  bool filled;
  std::string ops;
  std::vector<std::vector<Vec2f>> loops;
  uint32_t colour;
};
std::vector<Path>* received;
uint32_t lineColour;

template <bool filled>
void receive(int32_t count, const uint8_t* ops, const float* p, int32_t) {
  received->push_back(
      {filled, {reinterpret_cast<const char*>(ops), size_t(count)}, linesOfPath(count, ops, p), lineColour});
}

std::vector<Path> exported(BoundView& view) {
  std::vector<Path> paths;
  received = &paths;
  EXPECT_EQ(rd_assignPlot(view.view, 100, 100, 0, 0, 0, 0, 0, 0, 1, 100, 100, nullptr), 0);
  EXPECT_EQ(rd_paintExportPlot2(
                view.view, 0, nullptr, nullptr,
                [](uint32_t line, uint32_t, int32_t, uint32_t, int32_t, int32_t) { lineColour = line; }, receive<false>,
                receive<true>, receive<false>, receive<true>, nullptr, nullptr, nullptr),
            0);
  return paths;
}

// How often the loops run around a point: hosts fill what is not 0.
int winding(const std::vector<std::vector<Vec2f>>& loops, Vec2f p) {
  int turns = 0;
  for (const std::vector<Vec2f>& loop : loops)
    for (size_t i = 0, j = loop.size() - 1; i < loop.size(); j = i++) {
      const Vec2f a = loop[j], b = loop[i];
      if ((a.y > p.y) == (b.y > p.y)) continue;
      if (p.x < (b.x - a.x) * (p.y - a.y) / (b.y - a.y) + a.x) turns += b.y > a.y ? 1 : -1;
    }
  return turns;
}

const RDMatSymb* symbology(int32_t width = 1) { return rd_defineMatSymb(0x0000C0, 0xFFC080, width, 0); }

TEST(Export, CurvesStayCurves) {
  size_t pieces[2];
  for (const bool coarse : {false, true}) {
    BoundView view(100, 100);
    rd_setExportPlotCurveTol(view.view, coarse ? 20 : 1);
    const double cubic[] = {10, 10, 0, 30, 80, 0, 60, -20, 0, 90, 50, 0};
    view.element(symbology(), [&](RDElement* e) { rd_addBezier(e, 4, 4, cubic, nullptr, 0); });
    const std::vector<Path> paths = exported(view);
    ASSERT_EQ(paths.size(), 1u);
    EXPECT_EQ(paths[0].ops, "mc");
    EXPECT_FALSE(paths[0].filled);
    EXPECT_NEAR(paths[0].loops[0].back().x, 90, 0.01);
    EXPECT_NEAR(paths[0].loops[0].back().y, 50, 0.01);  // y up, as the page counts

    BoundView wavy(100, 100);
    rd_setExportPlotCurveTol(wavy.view, coarse ? 20 : 1);
    std::vector<double> poles;
    for (int i = 0; i < 8; ++i) poles.insert(poles.end(), {5.0 + 12 * i, i % 2 ? 95.0 : 5.0, 0});
    wavy.element(symbology(), [&](RDElement* e) { rd_addBezier(e, 8, 8, poles.data(), nullptr, 0); });
    pieces[coarse] = exported(wavy)[0].ops.size();
  }
  EXPECT_LT(pieces[1], pieces[0]);
}

TEST(Export, HolesStayOpenWhicheverWayTheyRun) {
  for (const bool backwards : {false, true})
    for (const bool cut : {false, true}) {
      BoundView view(100, 100);
      const double x0 = cut ? -30 : 10;
      view.element(symbology(), [&](RDElement* e) {
        rd_beginComplexShape(e, 1);
        DrawnPiece{{{x0, 10}, {90, 10}, {90, 90}, {x0, 90}, {x0, 10}}}.addTo(e, false);
        DrawnPiece::circle({50, 50}, 20, backwards).addTo(e, false);
        rd_endComplex(e);
      });
      const std::vector<Path> paths = exported(view);
      ASSERT_EQ(paths.size(), 1u);
      EXPECT_TRUE(paths[0].filled);
      EXPECT_EQ(paths[0].ops.back(), 'h');
      EXPECT_EQ(winding(paths[0].loops, {50, 50}), 0) << paths[0].ops;
      EXPECT_NE(winding(paths[0].loops, {15, 50}), 0) << paths[0].ops;
      for (const std::vector<Vec2f>& loop : paths[0].loops)
        for (const Vec2f p : loop) EXPECT_GE(p.x, cut ? -0.01 : 9.9);
    }
}

// It strays from the plane of the whole about as far as the window fills it.
TEST(Export, AreasWithAHoleInAnotherPlaneAreFilled) {
  BoundView view(100, 100);
  view.element(symbology(), [&](RDElement* e) {
    const double sides[] = {15, 10, 0, 85, 10, 0, 85, 65, 0}, middle[] = {50, 37, 7.5}, x[] = {1, 0, 0},
                 y[] = {0, 1, 0};
    const double curve[] = {85, 65, 0, 60, 75, 0, 40, 45, 0, 30, 75, 0, 20, 50, 0, 15, 10, 0};
    rd_beginComplexShape(e, 1);
    rd_addLineStrip(e, 3, sides), rd_addBezier(e, 6, 6, curve, nullptr, 0), rd_addDisconnect(e);
    rd_addArc(e, middle, x, y, 12, 9, 0, 6.2831853);
    rd_endComplex(e);
  });
  ASSERT_EQ(view.paint().at(25, 25), 0x80C0FFu);
  const std::vector<Path> paths = exported(view);
  ASSERT_EQ(paths.size(), 1u);
  EXPECT_TRUE(paths[0].filled);
  EXPECT_EQ(paths[0].loops.size(), 2u);
}

TEST(Export, ShapesAreClosedWithoutALineBack) {
  BoundView view(100, 100);
  const double square[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0};
  view.element(symbology(), [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
  const std::vector<Path> paths = exported(view);
  ASSERT_EQ(paths.size(), 1u);
  EXPECT_EQ(paths[0].ops, "mlllh");
}

TEST(Export, ShapesHaveTheOutlinesAndFillsThatTheWindowShows) {
  const uint8_t hatch[] = {255, 0, 0, 0};
  rd_defineTexture(7, nullptr, 2, 2, 1, 5, hatch);
  rd_setFillTexture(7, 7, nullptr);
  const RDMatSymb* const plain = symbology();
  const RDMatSymb* const hatched = rd_defineMatSymbExt(0x0000C0, 0xFFC080, 1, 0, 0, 0, 0, 7, 0);
  constexpr uint32_t line = 0x0000C0, fill = 0xFFC080, black = 0, monochrome = 0xC2EBFF;
  const struct {
    void (*display)(RDView*, int32_t, uint32_t);
    uint32_t flags;
    const RDMatSymb* symbology;
    std::vector<uint32_t> colours;
  } cases[] = {
      {rd_viewWireframe, 0, plain, {fill}},          {rd_viewWireframe, 0, hatched, {fill, line}},
      {rd_viewWireframe, 1, plain, {fill, line}},    {rd_viewSmooth, 0, plain, {fill}},
      {rd_viewSmooth, 1, plain, {fill, line}},       {rd_viewPhong, 0x80000001, plain, {fill, line}},
      {rd_viewRasterHLine, 1, plain, {fill, black}}, {rd_viewRasterHLine, 0, plain, {line}},
      {rd_viewWireframe, 2, plain, {monochrome}},
  };
  for (const auto& c : cases) {
    BoundView view(100, 100);
    const double square[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0};
    view.element(c.symbology, [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
    c.display(view.view, 0, c.flags);
    std::vector<uint32_t> colours;
    for (const Path& path : exported(view)) colours.push_back(path.colour);
    EXPECT_EQ(colours, c.colours) << &c - cases;
  }
}

// Also where the window paints the fill later than its outline.
TEST(Export, OutlinesOfFillsAreClosedAlongClipsAsInTheWindow) {
  const Definition half{{{0, 1, 0, 50}}};
  for (const bool glass : {false, true}) {
    BoundView view(100, 100);
    rd_viewWireframe(view.view, 0, 1);
    rd_defineTransClip(view.view, 1, 0, nullptr, 0, half.host()), rd_pushTransClip(view.view, 1);
    const double square[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0};
    view.element(rd_defineMatSymb(0x0000FF, glass ? 0x80FF0000 : 0xFF0000, 1, 0),
                 [&](RDElement* e) { rd_addShape(e, 4, square, 1); });
    const Picture seen = view.paint();
    EXPECT_TRUE(seen.at(30, 50) == 0xFF0000 || seen.at(30, 49) == 0xFF0000) << glass;
    ptrdiff_t lines = 0;
    for (const Path& path : exported(view)) lines += path.filled ? 0 : std::ranges::count(path.ops, 'l');
    EXPECT_EQ(lines, 5) << "the cut comes in two parts";
  }
}

// Like a roof: no area in one plane.
TEST(Export, BentStripsAreFilled) {
  BoundView view(100, 100);
  const double roof[] = {10, 10, 0, 10, 90, 0, 50, 10, 30, 50, 90, 30, 90, 10, 0, 90, 90, 0};
  view.element(symbology(), [&](RDElement* e) { rd_addTriStrip(e, 6, roof); });
  for (const auto display : {rd_viewSmooth, rd_viewWireframe}) {
    display(view.view, 0, 0);
    const std::vector<Path> paths = exported(view);
    for (const Vec2f p : {Vec2f{20, 30}, {40, 80}, {60, 30}, {80, 80}})
      EXPECT_EQ(std::ranges::count_if(paths, [&](const Path& path) { return path.filled && winding(path.loops, p); }),
                1);
  }
}

TEST(Export, PointsAreDiscsInTheirColours) {
  BoundView view(100, 100);
  const double points[] = {20, 20, 0, 70, 60, 0};
  const uint8_t colours[] = {255, 0, 0, 0, 255, 0};
  view.element(symbology(9), [&](RDElement* e) { rd_addPoints(e, 2, points, colours); });
  const std::vector<Path> paths = exported(view);
  ASSERT_EQ(paths.size(), 2u);
  EXPECT_EQ(paths[0].colour, 0x0000FFu);
  EXPECT_EQ(paths[1].colour, 0x00FF00u);
  EXPECT_TRUE(paths[1].filled);
  EXPECT_NE(winding(paths[1].loops, {70, 40}), 0);
  EXPECT_EQ(winding(paths[1].loops, {76, 40}), 0);
}

}  // namespace
