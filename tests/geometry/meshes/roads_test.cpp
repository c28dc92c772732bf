// The same surface through each function that can take it.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/support/bound_view.h"

namespace {

const RDMatSymb* symbology() { return rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0); }

// A wavy sheet of n x n squares with its exact normals.
struct Sheet {
  int32_t side;
  std::vector<double> points, normals;
  std::vector<int32_t> triangles, quads;

  explicit Sheet(int32_t n) : side(n) {
    const double step = 160.0 / n, k = 0.05;
    for (int32_t y = 0; y <= n; ++y)
      for (int32_t x = 0; x <= n; ++x) {
        const double px = 20 + x * step, py = 20 + y * step;
        const double dx = 10 * k * std::cos(px * k) * std::sin(py * k),
                     dy = 10 * k * std::sin(px * k) * std::cos(py * k);
        const double size = std::sqrt(dx * dx + dy * dy + 1);
        points.insert(points.end(), {px, py, 10 * std::sin(px * k) * std::sin(py * k)});
        normals.insert(normals.end(), {-dx / size, -dy / size, 1 / size});
      }
    for (int32_t y = 0; y < n; ++y)
      for (int32_t x = 0; x < n; ++x) {
        const int32_t a = 1 + y * (n + 1) + x, b = a + n + 1;
        triangles.insert(triangles.end(), {a, a + 1, b + 1, b + 1, b, a});
        quads.insert(quads.end(), {a, a + 1, b + 1, b});
      }
  }
  int32_t pointCount() const { return (side + 1) * (side + 1); }
};

enum Road { Fast, General, Quads, Grid, Polys, roads };

void add(RDElement* e, const Sheet& s, Road road, bool withNormals) {
  const double* normals = withNormals ? s.normals.data() : nullptr;
  const int32_t *t = s.triangles.data(), *q = s.quads.data();
  const auto tn = int32_t(s.triangles.size()), qn = int32_t(s.quads.size());
  switch (road) {
    case Fast:
      return rd_addIndexPolys(e, 3, tn, t, t, nullptr, s.points.data(), normals, nullptr, nullptr);
    case General:
      return rd_addIndexPolys(e, 3, tn, t, nullptr, nullptr, s.points.data(), normals, nullptr, nullptr);
    case Quads:
      return rd_addIndexPolys(e, 4, qn, q, nullptr, nullptr, s.points.data(), normals, nullptr, nullptr);
    case Grid:
      return rd_addQuadMesh(e, s.side + 1, s.pointCount(), s.points.data(), normals, nullptr);
    default:
      return rd_addPolys(e, 4, qn, q, s.pointCount(), s.points.data(), normals, nullptr, nullptr);
  }
}

// 30 squares a side fit one batch, 150 do not.
TEST(MeshRoads, LeadToTheSamePicture) {
  for (const int32_t side : {30, 150}) {
    const Sheet sheet(side);
    Picture expected;
    for (const bool withNormals : {true, false})
      for (const Road road : {Fast, General, Quads, Grid, Polys}) {
        BoundView view(200, 200);
        rd_viewSmooth(view.view, 0, 0);
        view.element(symbology(), [&](RDElement* e) { add(e, sheet, road, withNormals); });
        const Picture picture = view.paint();
        if (expected.pixels.empty()) expected = picture;
        // Without normals those of the facets are averaged, at the rim from one side only.
        size_t others = 0;
        for (int y = 30; y < 170; ++y)
          for (int x = 30; x < 170; ++x)
            for (int shift = 0; shift < 24; shift += 8)
              others += std::abs(int(picture.at(x, y) >> shift & 255) - int(expected.at(x, y) >> shift & 255)) > 3;
        EXPECT_EQ(others, 0u) << side << " squares, road " << road << (withNormals ? "" : ", without normals");
        EXPECT_NE(picture.at(60, 60), picture.at(120, 60)) << "the sheet has shades";
        if (others) picture.writePng("/tmp/mesh_road.png"), expected.writePng("/tmp/mesh_expected.png");
      }
  }
}

// Large meshes are parted between their faces: one that was cut had a corner of its own, and shone there.
TEST(MeshRoads, LeadToTheSameShine) {
  Sheet sheet(41);  // the view shows its middle
  for (size_t i = 0; i < sheet.points.size(); ++i)
    if (i % 3 < 2) sheet.points[i] = 100 + 8 * (sheet.points[i] - 100);
  const float white[] = {1, 1, 1};
  const double ahead[] = {0, 0, -1};
  Picture pictures[2];
  for (const Road road : {Fast, General}) {
    BoundView view(200, 200);
    rd_viewSmooth(view.view, 0, 4 | 8);
    rd_addSolarLight(view.view, white, ahead);
    rd_defineFullRenderMaterial(1, white, white, nullptr, 0.7, 0.3, 100, 0, 0, 0.5, 0, nullptr, 0);
    const RDMatSymb* const shiny = rd_defineMatSymbExt(0x808080, 0x808080, 1, 0, 0, 0, 0, 0, 1);
    view.element(shiny, [&](RDElement* e) { add(e, sheet, road, true); });
    pictures[road] = view.paint();
  }
  EXPECT_TRUE(samePicture(pictures[General], pictures[Fast], 2));
}

TEST(MeshRoads, ShowTheSameEdges) {
  const Sheet sheet(20);
  Picture expected;
  for (const Road road : {Quads, Grid, Polys}) {
    BoundView view(200, 200);
    view.element(symbology(), [&](RDElement* e) { add(e, sheet, road, false); });
    const Picture picture = view.paint();
    if (expected.pixels.empty()) expected = picture;
    EXPECT_TRUE(samePicture(picture, expected)) << road;
    EXPECT_EQ(picture.at(24, 24), 0xFFFFFFu) << "a diagonal";
  }
}

// More triangles than a batch takes, which no plane parts.
TEST(MeshRoads, TakeTheSameTriangleAgainAndAgain) {
  const double points[] = {20, 20, 0, 80, 20, 0, 20, 80, 0}, up[] = {0, 0, 1, 0, 0, 1, 0, 0, 1};
  std::vector<int32_t> indices;
  for (int i = 0; i < 30000; ++i) indices.push_back(1 + i % 3);
  for (const bool fast : {false, true}) {
    BoundView view(100, 100);
    rd_viewSmooth(view.view, 0, 0);
    view.element(symbology(), [&](RDElement* e) {
      rd_addIndexPolys(e, 3, int32_t(indices.size()), indices.data(), fast ? indices.data() : nullptr, nullptr, points,
                       up, nullptr, nullptr);
    });
    const Picture picture = view.paint();
    EXPECT_NE(picture.at(30, 30), 0xFFFFFFu);
    EXPECT_EQ(picture.at(70, 70), 0xFFFFFFu);
  }
}

TEST(MeshRoads, AGridMayEndInTheMiddleOfARow) {
  std::vector<double> points;
  for (int i = 0; i < 11; ++i) points.insert(points.end(), {20.0 + 20 * (i % 4), 20.0 + 20 * (i / 4), 0});
  BoundView view(100, 100);
  rd_viewSmooth(view.view, 0, 0);
  view.element(symbology(), [&](RDElement* e) { rd_addQuadMesh(e, 4, 11, points.data(), nullptr, nullptr); });
  const Picture picture = view.paint();
  for (int y = 0; y < 2; ++y)
    for (int x = 0; x < 3; ++x)
      EXPECT_EQ(picture.at(30 + 20 * x, 30 + 20 * y) == 0xFFFFFF, x == 2 && y == 1) << x << ' ' << y;
}

}  // namespace
