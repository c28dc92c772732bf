/*
 * Checks polygon meshes from input to picture: edges and fills, hidden edges, colours, normals
 * under a transform, large meshes and bad input. Each test adds a mesh to an element, paints it
 * through a BoundView and reads single pixels or compares pictures; one also asks
 * rdi_locateSurface for the normal. Without a call to rd_viewSmooth the view is a wireframe, so
 * several tests paint once, switch and paint the same element again.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <vector>

#include "base/vec.h"
#include "tests/geometry/meshes/strip_input.h"
#include "tests/support/bound_view.h"

namespace {

// The colours of symbology as a picture holds them, with red and blue changed over: 0x0000C0
// becomes 0xC00000 and 0xFFC080 becomes 0x80C0FF.
constexpr uint32_t lineSeen = 0xC00000, fillSeen = 0x80C0FF;
const RDMatSymb* symbology() { return rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0); }

// A cube of side 60 whose front face has its corners at 20 and 80.
constexpr double cube[] = {20, 20, 0,   80, 20, 0,   80, 80, 0,   20, 80, 0,
                           20, 20, -60, 80, 20, -60, 80, 80, -60, 20, 80, -60};
constexpr int32_t cubeFaces[] = {1, 2, 3, 4, 8, 7, 6, 5, 1, 5, 6, 2, 2, 6, 7, 3, 3, 7, 8, 4, 4, 8, 5, 1};

TEST(Mesh, ACubeShowsItsEdgesInWireframeAndItsFacesShaded) {
  BoundView view(100, 100);
  view.element(symbology(), [](RDElement* e) {
    rd_addIndexedPolys(e, 4, 24, cubeFaces, nullptr, nullptr, cube, nullptr, nullptr, nullptr, 0);
  });
  const Picture wire = view.paint();
  EXPECT_EQ(wire.at(50, 20), lineSeen);
  EXPECT_EQ(wire.at(20, 50), lineSeen);
  // (50, 50) lies on both diagonals of the front face and (40, 60) on the one from (80, 20) to
  // (20, 80), so a split either way would be noticed.
  EXPECT_EQ(wire.at(50, 50), 0xFFFFFFu) << "a diagonal, or a fill";
  EXPECT_EQ(wire.at(40, 60), 0xFFFFFFu);

  rd_viewSmooth(view.view, 0, 0);
  const Picture smooth = view.paint();
  EXPECT_NE(smooth.at(50, 50), 0xFFFFFFu);
  EXPECT_EQ(smooth.at(50, 50), smooth.at(30, 70)) << "a flat face has one shade";
  EXPECT_EQ(smooth.at(10, 50), 0xFFFFFFu);
}

TEST(Mesh, ANegativeIndexHidesTheEdgeThatStartsThere) {
  const double points[] = {20, 20, 0, 80, 20, 0, 80, 80, 0, 20, 80, 0};
  // With a polygon size of 0, each polygon runs up to a 0, which is part of the count of 5. The -2
  // hides the edge from point 2 to point 3, at x = 80.
  const int32_t indices[] = {1, -2, 3, 4, 0};
  BoundView view(100, 100);
  view.element(symbology(), [&](RDElement* e) {
    rd_addIndexedPolys(e, 0, 5, indices, nullptr, nullptr, points, nullptr, nullptr, nullptr, 0);
  });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(50, 20), lineSeen);
  EXPECT_EQ(picture.at(80, 50), 0xFFFFFFu);
  EXPECT_EQ(picture.at(50, 80), lineSeen);
  EXPECT_EQ(picture.at(20, 50), lineSeen);
}

// However many index lists it was given with.
TEST(Mesh, ItsElementDecidesWhatWireframeShows) {
  const double points[] = {20, 20, 0, 80, 20, 0, 20, 80, 0}, up[] = {0, 0, 1, 0, 0, 1, 0, 0, 1};
  const int32_t each[] = {1, 2, 3}, first[] = {1, 1, 1};
  // Both lists pick the same normal, as all three are equal; only the form of the input differs,
  // and that must not change the picture.
  for (const int32_t* normals : {each, first})
    for (const bool edges : {false, true}) {
      BoundView view(100, 100);
      view.element(symbology(), [&](RDElement* e) {
        rd_addIndexedPolys(e, 3, 3, each, normals, each, points, up, nullptr, nullptr, 1);
        // The two switches are set against each other: either edges without a fill or a fill
        // without edges.
        rd_setElemWireMode(e, edges, !edges);
      });
      const Picture wire = view.paint();
      EXPECT_EQ(wire.at(35, 35), edges ? 0xFFFFFF : fillSeen) << (normals == each);
      EXPECT_EQ(wire.at(50, 20) == lineSeen, edges) << (normals == each);
    }
}

TEST(Mesh, PlainPointsMakeAHexagon) {
  std::vector<double> points;
  for (int i = 0; i < 6; ++i)
    points.insert(points.end(), {50 + 40 * std::cos(i * M_PI / 3), 50 + 40 * std::sin(i * M_PI / 3), 0});
  BoundView view(100, 100);
  view.element(symbology(),
               [&](RDElement* e) { rd_addPolys(e, 6, 0, nullptr, 6, points.data(), nullptr, nullptr, nullptr); });
  const Picture wire = view.paint();
  size_t inside = 0;
  // The hexagon's corners on this row are at x = 10 and 90, outside the range. However it is split
  // into triangles, some diagonal crosses or follows the row between them.
  for (int x = 20; x < 80; ++x) inside += wire.at(x, 50) != 0xFFFFFF;
  EXPECT_EQ(inside, 0u) << "a diagonal";
  // The two level sides, at about 15.4 and 84.6, rounded to rows 15 and 85.
  for (const double y : {50 - 40 * std::sin(M_PI / 3), 50 + 40 * std::sin(M_PI / 3)})
    EXPECT_EQ(wire.at(50, int(std::lround(y))), lineSeen);
  rd_viewSmooth(view.view, 0, 0);
  const Picture smooth = view.paint();
  EXPECT_NE(smooth.at(25, 50), 0xFFFFFFu);
  EXPECT_EQ(smooth.at(15, 20), 0xFFFFFFu);
}

TEST(Mesh, ColoursAndNormalsGoWithTheirVertices) {
  const double points[] = {10, 10, 0, 90, 10, 0, 10, 90, 0}, up[] = {0, 0, 1, 0, 0, 1, 0, 0, 1};
  const float colours[] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  BoundView view(100, 100);
  rd_viewSmooth(view.view, 0, 0);
  view.element(symbology(), [&](RDElement* e) { rd_addPolys(e, 3, 0, nullptr, 3, points, up, nullptr, colours); });
  const Picture picture = view.paint();
  const auto strongest = [&](int x, int y) {
    const uint32_t p = picture.at(x, y), r = p >> 16, g = p >> 8 & 255, b = p & 255;
    return r > g && r > b ? 'r' : g > b ? 'g' : 'b';
  };
  EXPECT_EQ(strongest(14, 14), 'r');
  EXPECT_EQ(strongest(80, 14), 'g');
  EXPECT_EQ(strongest(14, 80), 'b');
}

// A grid of triangles, painted half transparent: a gap between two groups or a pixel painted twice would show.
TEST(Mesh, LargeMeshesHaveNoGapBetweenTheirGroups) {
  constexpr int32_t side = 100;
  std::vector<double> points;
  std::vector<int32_t> indices;
  for (int32_t y = 0; y <= side; ++y)
    for (int32_t x = 0; x <= side; ++x) points.insert(points.end(), {10 + x * 1.8, 10 + y * 1.8, 0});
  for (int32_t y = 0; y < side; ++y)
    for (int32_t x = 0; x < side; ++x) {
      const int32_t a = 1 + y * (side + 1) + x, b = a + side + 1;
      // Two triangles for each of 10,000 squares, with all indices negative so that no edge is
      // drawn over a gap.
      indices.insert(indices.end(), {-a, -(a + 1), -(b + 1), -(b + 1), -b, -a});
    }
  BoundView view(200, 200);
  rd_viewSmooth(view.view, 0, 0);
  view.element(symbology(), [&](RDElement* e) {
    rd_addIndexedPolys(e, 3, int32_t(indices.size()), indices.data(), nullptr, nullptr, points.data(), nullptr, nullptr,
                       nullptr, 0);
  });
  const Picture picture = view.paint();
  size_t others = 0;
  // Stays two pixels inside the grid, which reaches from 10 to 190, so that its border does not
  // count as a difference.
  for (int y = 12; y < 188; ++y)
    for (int x = 12; x < 188; ++x) others += picture.at(x, y) != picture.at(100, 100);
  EXPECT_EQ(others, 0u);
  EXPECT_NE(picture.at(100, 100), 0xFFFFFFu);
}

// A roof under a transform of its own is lit like one under the same transform in the display list.
TEST(Mesh, NormalsStaySquareToTheirFacesUnderATransform) {
  const double roof[] = {20, 20, 0, 80, 20, 0, 50, 50, 20, 20, 80, 0, 80, 80, 0};
  const int32_t faces[] = {1, 2, 3, 2, 5, 3, 5, 4, 3, 4, 1, 3};
  // Rows of four with the shift at the end: the first mirrors x to 100 - x, which also turns the
  // faces round, the second stretches z by 4. The left slope has a normal along (-2/3, 0, 1);
  // stretched, it must be (-8/3, 0, 1), whereas the matrix itself would make it (-2/3, 0, 4).
  const double transforms[][16] = {{-1, 0, 0, 100, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},
                                   {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 4, 0, 0, 0, 0, 1}};
  for (const double* transform : transforms) {
    Picture pictures[2];
    Vec3d hit, normals[2];
    for (const int own : {0, 1}) {
      BoundView view(100, 100);
      rd_viewSmooth(view.view, 0, 0);
      // The same transform is given exactly once, either here for the whole view or below as the
      // placement of the mesh.
      rd_defineTransClip(view.view, 1, 0, own ? nullptr : transform, 0, nullptr);
      rd_pushTransClip(view.view, 1);
      RDElement* const roofed = view.element(symbology(), [&](RDElement* e) {
        rd_setPlacementTransform(e, own ? transform : nullptr);
        rd_addIndexedPolys(e, 3, 12, faces, nullptr, nullptr, roof, nullptr, nullptr, nullptr, 0);
      });
      pictures[own] = view.paint();
      const double point[] = {30.5, 50.5};
      EXPECT_TRUE(rdi_locateSurface(view.view, roofed, point, 0.5, 1, &hit.x, &normals[own].x, nullptr));
    }
    EXPECT_TRUE(samePicture(pictures[1], pictures[0], 2));
    EXPECT_NEAR(length(normals[1] - normals[0]), 0, 1e-3);
    // Two neighbouring slopes must differ in shade, or pictures without any lighting would pass as
    // equal.
    EXPECT_NE(pictures[1].at(30, 50), pictures[1].at(50, 30));
  }
}

// Where a terrain has no height.
TEST(Mesh, APointWithoutAPlaceTakesOnlyItsTrianglesAway) {
  std::vector<double> points, normals;
  std::vector<float> colours;
  std::vector<int32_t> indices;
  std::vector<std::vector<int32_t>> faces;
  for (int i = 0; i < 25; ++i) {
    for (const double x : {10.0 + 20 * (i % 5), 10.0 + 20 * (i / 5), 0.0}) points.push_back(x);
    for (const double x : {0, 0, 1}) normals.push_back(x), colours.push_back(0.5f);
    // The last column and the last row start no square, which leaves 16 squares of two triangles.
    if (i % 5 == 4 || i >= 20) continue;
    for (const int32_t corner : {1, 2, 7, 1, 7, 6}) indices.push_back(i + corner);
    // The same two triangles as above, but counted from 0 and with the diagonal first.
    for (const int32_t corner : {1, 5}) faces.push_back({i, i + 6, i + corner});
  }
  const auto n = int32_t(indices.size());
  // All of these hold references to the arrays, so a height changed in points later reaches the
  // next mesh without building the list again.
  const std::function<void(RDElement*)> ways[] = {
      [&](RDElement* e) {
        rd_addIndexPolys(e, 3, n, indices.data(), nullptr, nullptr, points.data(), nullptr, nullptr, nullptr);
      },
      [&](RDElement* e) {
        rd_addIndexPolys(e, 3, n, indices.data(), indices.data(), nullptr, points.data(), normals.data(), nullptr,
                         nullptr);
      },
      [&](RDElement* e) { rd_addQuadMesh(e, 5, 25, points.data(), nullptr, nullptr); },
      [&](RDElement* e) {
        rd_addColorFillTriMesh(e, n, indices.data(), indices.data(), points.data(), colours.data());
      },
      [&](RDElement* e) { StripInput(points, faces, std::vector<uint32_t>(faces.size(), 1)).add(e); }};
  for (const auto& add : ways) {
    for (const double unknown : {double(NAN), 1e20, 1.70141e38}) {  // as files of heights have it
      // The height of the middle point, at (50, 50). The pixels at x = 45 and 55 lie only on
      // triangles that use it; those near the corners do not.
      points[12 * 3 + 2] = unknown;
      BoundView view(100, 100);
      rd_viewSmooth(view.view, 0, 32);
      view.element(symbology(), add);
      const Picture picture = view.paint();
      for (const int x : {15, 85})
        for (const int y : {15, 85}) EXPECT_NE(picture.at(x, y), 0xFFFFFFu) << x << ", " << y;
      for (const int x : {45, 55}) EXPECT_EQ(picture.at(x, 50), 0xFFFFFFu) << x;
    }
  }
  // Now no point has a height, and all 100 x 100 pixels must stay white, edges included.
  for (size_t i = 2; i < points.size(); i += 3) points[i] = NAN;
  for (const auto& add : ways) {
    BoundView view(100, 100);
    view.element(symbology(), add);
    EXPECT_EQ(view.paint().count(0xFFFFFF), 10000u) << "without any height";
  }
}

TEST(Mesh, BadInputAddsNothingAndTheElementStillCloses) {
  // In far, 1e300 is beyond the range of a float and NAN is no place at all, so only one of its
  // three points can be used.
  const double points[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0}, far[] = {10, 10, 0, 1e300, 10, 0, 90, NAN, 0};
  const int32_t indices[] = {1, 2, 3, 4};
  BoundView view(100, 100);
  RDElement* e = rd_beginElement(view.cache, 1, nullptr);
  // Fewer than three corners make no polygon, and a negative size is not taken as its absolute
  // value.
  for (const int32_t size : {1, 2, -3})
    rd_addIndexPolys(e, size, 4, indices, nullptr, nullptr, points, nullptr, nullptr, nullptr);
  rd_addIndexPolys(e, 4, 0, indices, nullptr, nullptr, points, nullptr, nullptr, nullptr);
  rd_addIndexPolys(e, 4, 4, nullptr, nullptr, nullptr, points, nullptr, nullptr, nullptr);
  rd_addIndexPolys(e, 4, 4, indices, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  rd_addIndexPolys(nullptr, 4, 4, indices, nullptr, nullptr, points, nullptr, nullptr, nullptr);
  rd_addPolys(e, 0, 0, nullptr, 4, points, nullptr, nullptr, nullptr);
  rd_addPolys(e, 4, 0, nullptr, -4, points, nullptr, nullptr, nullptr);
  rd_addPolys(e, 3, 0, nullptr, 3, far, nullptr, nullptr, nullptr);
  // None of the calls above may leave the element in a state that rd_endElement reports as an
  // error.
  EXPECT_EQ(rd_endElement(e), 0);

  // A 0 in a polygon of fixed size is a corner less.
  const int32_t withZero[] = {1, 2, 0, 3};
  view.element(symbology(), [&](RDElement* mesh) {
    rd_addIndexPolys(mesh, 4, 4, withZero, nullptr, nullptr, points, nullptr, nullptr, nullptr);
    // Where the number of points is known, a polygon that names others is left out.
    const int32_t beyond[] = {1, 2, 4, 99999999, 1, 2, 3, -5};
    rd_addPolys(mesh, 4, 8, beyond, 4, points, nullptr, nullptr, nullptr);
  });
  const Picture picture = view.paint();
  EXPECT_EQ(picture.at(50, 10), lineSeen);
  EXPECT_EQ(picture.at(50, 50), lineSeen);
  EXPECT_EQ(picture.at(10, 50), 0xFFFFFFu);
}

}  // namespace
