/*
 * Builds small polygon meshes through the rd_ calls and checks how their edges are sorted and
 * which of them get painted. The first two tests take the TriFace out of the closed element with
 * meshOf, call gatherEdges, and only then read the flags and the edge lists in its adjacency. The
 * other tests judge the result by pictures from a BoundView: known pixels, counts of a colour, or
 * two pictures that should agree. Each case builds its element in a BoundView of its own.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "displaylist/element.h"
#include "draw/tri_face_adjacency.h"
#include "geometry/meshes/tri_face.h"
#include "tests/support/bound_view.h"

namespace {

// Colours go in with red in the lowest byte and are read from a picture with red in the highest,
// so the line colour 0x0000C0 is found again as 0xC00000.
const RDMatSymb* symbology() { return rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0); }

// Looks only at the first geometry of the element and gives null if there is none or it is of
// another type, so callers assert on the result before using it.
TriFace* meshOf(const RDElement* element) {
  GeomByType as;
  return element->geometry && element->geometry->classify(as) == GeomCode::TriFace ? as.triFace : nullptr;
}

// Two triangles that share the edge from (0, 0, 0) to (0, 60, 0), folded there.
TEST(MeshEdges, AreSortedByWhatLiesBesideThem) {
  constexpr uint32_t noHidden = TriFace::NoHiddenEdgePass, flat = TriFace::Flat, notCurved = TriFace::NotCurved;
  // The four outer edges are plain in each row. The shared one joins them at 50 degrees if a face
  // shows it, which makes 5; at 0 or 30 degrees it counts as smooth instead. Hidden by both faces,
  // it is open on a fold and in no list at all when flat.
  const struct {
    double angle;
    int shown;  // faces that show the shared edge
    uint32_t flags;
    size_t plain, smooth, open;
  } cases[] = {
      {0, 0, noHidden | flat | notCurved, 4, 0, 0},
      {0, 2, noHidden | flat | notCurved, 4, 1, 0},
      {30, 2, noHidden, 4, 1, 0},
      {30, 1, noHidden, 4, 1, 0},
      {30, 0, notCurved, 4, 0, 1},
      {50, 2, noHidden | notCurved, 5, 0, 0},
      {50, 1, noHidden | notCurved, 5, 0, 0},
      {50, 0, notCurved, 4, 0, 1},
  };
  for (const auto& c : cases) {
    // Turns the fourth point about the shared edge: 0 degrees gives (50, 30, 0), in one plane with
    // the first triangle, and 50 degrees about (32, 30, 38).
    const double x = 50 * std::cos(c.angle * M_PI / 180), z = 50 * std::sin(c.angle * M_PI / 180);
    const double points[] = {0, 0, 0, 0, 60, 0, -50, 30, 0, x, 30, z};
    // A negative index hides the edge that starts there. The faces run along the shared edge in
    // opposite directions, 1 to 2 and 2 to 1, so each carries a sign of its own for it: with shown
    // = 1 only the second face hides it.
    const int32_t indices[] = {c.shown > 0 ? 1 : -1, 2, 3, c.shown > 1 ? 2 : -2, 1, 4};
    BoundView view(100, 100);
    const RDElement* e = view.element(symbology(), [&](RDElement* open) {
      rd_addIndexPolys(open, 3, 6, indices, nullptr, nullptr, points, nullptr, nullptr, nullptr);
    });
    TriFace* const mesh = meshOf(e);
    ASSERT_TRUE(mesh);
    mesh->gatherEdges();
    ASSERT_TRUE(mesh->adjacency);
    SCOPED_TRACE(testing::Message() << c.angle << " degrees, shown by " << c.shown);
    EXPECT_EQ(mesh->flags, c.flags);
    EXPECT_EQ(mesh->adjacency->plainEdges.size(), c.plain);
    EXPECT_EQ(mesh->adjacency->silhouetteEdges.size(), c.smooth);
    EXPECT_EQ(mesh->adjacency->openEdges.size(), c.open);
  }
}

TEST(MeshEdges, TellWhetherAMeshIsClosed) {
  constexpr double cube[] = {0, 0, 0, 9, 0, 0, 9, 9, 0, 0, 9, 0, 0, 0, -9, 9, 0, -9, 9, 9, -9, 0, 9, -9};
  constexpr int32_t outward[] = {1, 2, 3, 4, 8, 7, 6, 5, 1, 5, 6, 2, 2, 6, 7, 3, 3, 7, 8, 4, 4, 8, 5, 1};
  int32_t inward[24];
  // Turns each quad round within its own four indices and keeps the order of the quads: 1, 2, 3, 4
  // becomes 4, 3, 2, 1.
  for (size_t i = 0; i < 24; ++i) inward[i] = outward[i / 4 * 4 + 3 - i % 4];
  const struct {
    const int32_t* faces;
    int32_t count;
    // A count of 20 drops the last quad, the side at x = 0. Its four edges also belong to
    // neighbours, so 12 edges are expected of the open box too.
    bool closed;
  } cases[] = {{outward, 24, true}, {inward, 24, true}, {outward, 20, false}};
  for (const auto& c : cases) {
    BoundView view(100, 100);
    TriFace* const mesh = meshOf(view.element(symbology(), [&](RDElement* open) {
      rd_addIndexPolys(open, 4, c.count, c.faces, nullptr, nullptr, cube, nullptr, nullptr, nullptr);
    }));
    ASSERT_TRUE(mesh);
    mesh->gatherEdges();
    ASSERT_TRUE(mesh->adjacency);
    EXPECT_EQ(mesh->adjacency->closed, c.closed);
    EXPECT_EQ(mesh->adjacency->plainEdges.size(), 12u) << "each edge is listed once";
    EXPECT_EQ(mesh->vertexCount, c.count) << "corners are sharp at 90 degrees";
    for (const MeshEdge& edge : mesh->adjacency->plainEdges) EXPECT_NE(edge.firstFace, MeshEdge::None);
  }
}

// A polygon that repeats its second point, under the same index or another one, still has all its edges.
TEST(MeshEdges, OutliveTrianglesWithoutArea) {
  // The second and third points share one place, so the triangle between them has no area whether
  // the index or only the position is repeated.
  const double points[] = {20, 20, 0, 80, 20, 0, 80, 20, 0, 80, 80, 0, 20, 80, 0};
  for (const int32_t second : {2, 3}) {
    const int32_t indices[] = {1, 2, second, 4, 5};
    BoundView view(100, 100);
    view.element(symbology(),
                 [&](RDElement* e) { rd_addPolys(e, 5, 5, indices, 5, points, nullptr, nullptr, nullptr); });
    const Picture picture = view.paint();
    // The middles of the four sides of the square.
    for (const auto& [x, y] : {std::pair(50, 20), {80, 50}, {50, 80}, {20, 50}})
      EXPECT_EQ(picture.at(x, y), 0xC00000u) << second << ": " << x << ' ' << y;
    EXPECT_EQ(picture.at(50, 50), 0xFFFFFFu);
  }
}

// Only the near side of a closed mesh is painted, whichever way its faces run; but all of it where one can look in.
TEST(MeshEdges, SolidsLookTheSameWithoutTheirFarSide) {
  constexpr double cube[] = {0, 0, 0, 9, 0, 0, 9, 9, 0, 0, 9, 0, 0, 0, -9, 9, 0, -9, 9, 9, -9, 0, 9, -9};
  constexpr int32_t faces[] = {1, 2, 3, 4, 1, 5, 6, 2, 2, 6, 7, 3, 3, 7, 8, 4, 4, 8, 5, 1, 8, 7, 6, 5};  // last: behind
  constexpr double ahead[] = {-0.3, -0.4, -1}, up[] = {0, 1, 0};
  const struct {
    const char* name;
    double distance, nearDistance;
    bool perspective, open;
  } views[] = {{"outside", 20, 1, false, false},
               {"outside in perspective", 20, 1, true, false},
               {"cut open", 20, 20, false, true},
               {"inside", 1, 0.1, true, true}};
  for (const auto& from : views) {
    // The eye sits k times (0.3, 0.4, 1) away from the cube's centre (4.5, 4.5, -4.5) and looks
    // back at it. With k = 1 that is (4.8, 4.9, -3.5), inside the cube. In the cut view the near
    // distance equals k, so the front half is cut away.
    const double k = from.distance, eye[] = {4.5 + 0.3 * k, 4.5 + 0.4 * k, -4.5 + k};
    Picture pictures[4];
    for (const bool inward : {false, true})
      for (const bool closed : {false, true}) {
        BoundView view(100, 100);
        // Half the width of the window: 8 leaves room around the cube, while 3.5 and 1.5 let the
        // cube fill it.
        const double w = from.perspective && from.open ? 1.5 : from.open ? 3.5 : 8;
        rd_defineCamera(view.view, eye, ahead, up, -w, w, -w, w, from.nearDistance, 100, from.perspective ? k : 20,
                        from.perspective);
        rd_viewSmooth(view.view, 0, 1 + 8 + 32);
        std::vector<int32_t> indices(faces, faces + (closed ? 24 : 20));
        // Reversing the whole list turns each face round and also puts the faces in the opposite
        // order.
        if (inward) std::reverse(indices.begin(), indices.end());
        view.element(symbology(), [&](RDElement* e) {
          rd_addIndexPolys(e, 4, int32_t(indices.size()), indices.data(), nullptr, nullptr, cube, nullptr, nullptr,
                           nullptr);
        });
        // Slots 1 and 3 hold the closed cube with its faces running either way, slot 0 the outward
        // one without its back.
        pictures[2 * inward + closed] = view.paint();
      }
    if (const char* folder = std::getenv("PICTURES"))
      pictures[1].writePng(std::string(folder) + "/" + from.name + ".png");
    EXPECT_TRUE(samePicture(pictures[1], pictures[3])) << from.name;
    if (from.open) {
      // Whoever looks into the cube must see its far sides: if they were left out as facing away,
      // background would show through.
      EXPECT_EQ(pictures[1].count(0xFFFFFF), 0u) << from.name;
      EXPECT_GT(pictures[1].count(0xC00000), 50u) << from.name << ": the edges inside";
    } else {
      EXPECT_NE(pictures[1].at(50, 50), 0xFFFFFFu) << from.name;
      EXPECT_LE(pictures[1].differences(pictures[0]), 8u) << from.name;  // ends of edges that should be hidden
    }
  }
}

// A pyramid without its tip, which lies behind.
TEST(MeshEdges, StayBehindInWireframeWhereAnotherOneIsHidden) {
  const double points[] = {20, 20, 0,   80, 20, 0,   80, 80, 0,   20, 80, 0,
                           40, 40, -60, 60, 40, -60, 60, 60, -60, 40, 60, -60};
  // -1 hides the front edge from 1 to 2 in the first face, and -2 hides it from 2 back to 1 in the
  // third. The pixel checked below lies on the smaller edge from 5 to 6, at y = 40.
  const int32_t faces[] = {-1, 2, 3, 4, 8, 7, 6, 5, 1, 5, 6, -2, 2, 6, 7, 3, 3, 7, 8, 4, 4, 8, 5, 1};
  BoundView view(100, 100);
  view.element(symbology(), [&](RDElement* e) {
    rd_addIndexedPolys(e, 4, 24, faces, nullptr, nullptr, points, nullptr, nullptr, nullptr, 0);
  });
  EXPECT_EQ(view.paint().at(50, 40), 0xC00000u);
}

// The faces around a corner may share their normal there, which looks away from the eye where some are seen.
TEST(MeshEdges, StayHiddenAtSmoothCorners) {
  // The quad left out is the side at negative x; the eyes all have positive x, so the opening
  // faces away from them.
  constexpr int32_t faces[] = {1, 3, 4, 2, 5, 6, 8, 7, 1, 2, 6, 5, 2, 4, 8, 6, 4, 3, 7, 8};  // open behind
  constexpr double up[] = {0, 0, 1}, eyes[][3] = {{10, -13, 1}, {3, -10, 1}, {10, -10, 10}, {10, -13, 9}};
  for (const double size : {5.0, 5e7})
    for (const auto& eye : eyes) {
      std::vector<double> cube, normals;
      // Bits 1, 2 and 4 of i choose the sign of x, y and z. The normals point along the diagonals:
      // seen from the first eye, in units of size, the one at (-1, -1, 1) has a product of about
      // -1.67 with the way to the eye, though the side at negative y is in view there.
      for (int i = 0; i < 8; ++i)
        for (const int bit : {1, 2, 4}) cube.push_back(i & bit ? size : -size), normals.push_back(i & bit ? 1 : -1);
      const double ahead[] = {-eye[0], -eye[1], -eye[2]}, w = 2 * size;
      // Eye, window and depth range all grow with size, so both sizes should give the same view
      // and any fixed tolerance would show at 5e7.
      const double from[] = {eye[0] * size / 3, eye[1] * size / 3, eye[2] * size / 3};
      Picture pictures[2];
      for (const bool smooth : {false, true}) {
        BoundView view(200, 200);
        rd_defineCamera(view.view, from, ahead, up, -w, w, -w, w, size, 16 * size, 5 * size, 1);
        rd_viewRasterHLine(view.view, 0, 0);
        view.element(symbology(), [&](RDElement* e) {
          rd_addPolys(e, 4, 20, faces, 8, cube.data(), smooth ? normals.data() : nullptr, nullptr, nullptr);
        });
        pictures[smooth] = view.paint();
      }
      // Two pictures without any edges would agree as well.
      EXPECT_NE(pictures[0].count(0xC00000), 0u);
      EXPECT_LE(pictures[0].differences(pictures[1]), 4u) << size << ": " << eye[0] << ' ' << eye[1] << ' ' << eye[2];
    }
}

}  // namespace
