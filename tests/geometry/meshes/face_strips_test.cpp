/*
 * Checks faces that are added as strips, where each face becomes a mesh of its own and neighbours
 * share their edges. Some tests call shareEdges through meshesOf and count the index pairs in the
 * groups; the others compare pictures with a plain mesh, with single faces or with known pixels.
 * Most input comes from StripInput, which takes points, faces as lists of corners counted from 0,
 * and one number for each face. That number comes back as the symbologyKey of a record and is what
 * sub-element calls use to name the face.
 */
#include <gtest/gtest.h>

#include "displaylist/element.h"
#include "draw/tri_face_adjacency.h"
#include "geometry/meshes/shared_edges.h"
#include "geometry/meshes/tri_face.h"
#include "tests/display/definition.h"
#include "tests/geometry/meshes/strip_input.h"
#include "tests/support/bound_view.h"

namespace {

const RDMatSymb* symbology() { return rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0); }

constexpr uint32_t lineSeen = 0xC00000;

// A cube of side 60, seen askew.
const std::vector<double> cube = {30, 20, 0,   90,  30, 10,  80, 90,  20,  20, 80, 10,
                                  40, 30, -60, 100, 40, -50, 90, 100, -40, 30, 90, -50};
// Each of the 12 edges is run through twice, in opposite directions: 0 to 1 in the first face, 1
// to 0 in the third.
const std::vector<std::vector<int32_t>> faces = {{0, 1, 2, 3}, {7, 6, 5, 4}, {0, 4, 5, 1},
                                                 {1, 5, 6, 2}, {2, 6, 7, 3}, {3, 7, 4, 0}};

// As they are painted.
std::vector<TriFace*> meshesOf(RDElement* e) {
  // Has to come before the groups are read, as it settles which face draws a shared edge. After a
  // change to the element the meshes are collected anew with another call.
  shareEdges(*e);
  std::vector<TriFace*> meshes;
  for (ElementRecord& record : records(e))
    for (RDGeom* g = record.geometry; g; g = g->next)
      if (GeomByType as; g->classify(as) == GeomCode::TriFace) meshes.push_back(as.triFace);
  return meshes;
}

// Pairs that are drawn when the edges stand alone, and when they come with their faces.
std::pair<size_t, size_t> drawnPairs(const std::vector<TriFace*>& meshes) {
  size_t alone = 0, withFaces = 0;
  for (const TriFace* mesh : meshes)
    for (uint32_t i = 0; i < mesh->groupCount; ++i) {
      const TriFaceGroup& group = mesh->groups[i];
      if (!group.isPairs()) continue;
      const bool marked = group.kind & TriFaceGroup::Disabled, marks = mesh->flags & TriFace::SomeDisabled;
      if (!marked) alone += group.count / 2;
      // True for marked groups of a mesh that has marks and for unmarked groups of a mesh that has
      // none.
      if (marked == marks) withFaces += group.count / 2;
    }
  return {alone, withFaces};
}

TEST(FaceStrips, DrawSharedEdgesOnceAndOutlinesWhole) {
  const StripInput strips(cube, faces, {5, 6, 7, 8, 9, 10});
  BoundView view(120, 120);
  RDElement* e = view.element(symbology(), [&](RDElement* open) { strips.add(open); });
  // Round 0 looks at the new element, round 1 at the same one opened and closed without a change,
  // round 2 after face 7 was added again.
  for (int round = 0; round < 3; ++round) {
    const auto meshes = meshesOf(e);
    ASSERT_EQ(meshes.size(), 6u);
    EXPECT_EQ(drawnPairs(meshes), std::pair(size_t(12), size_t(24))) << "round " << round;
    // Seams are summed over all meshes, so 12 means that only one of the two faces beside an edge
    // flags it.
    size_t seams = 0;
    for (const TriFace* mesh : meshes)
      for (const MeshEdge& edge : mesh->adjacency->plainEdges) seams += edge.seam;
    EXPECT_EQ(seams, 12u);
    // Closed again without and with a face that is replaced.
    rd_expandElement(e, nullptr);
    // faces[2] is the one that was added under 7. It must replace the old face and not join it, or
    // the next round would find seven meshes.
    if (round) StripInput(cube, {faces[2]}, {7}).add(e);
    rd_endElement(e);
  }
  const uint32_t seen[] = {5, 6, 7, 8, 9, 10};
  // Also covers the replacement at the end of the last round, which no further round looks at.
  for (const ElementRecord& record : records(e)) EXPECT_EQ(std::count(seen, seen + 6, record.symbologyKey), 1);
}

// Each edge of the face that goes also belongs to a neighbour that stays. If the lost face was the
// one to draw it, the neighbour has to take over, so the other five still draw all 12.
TEST(FaceStrips, KeepTheirEdgesWhenANeighbourIsDeletedOrBecomesBlank) {
  const StripInput strips(cube, faces, {5, 6, 7, 8, 9, 10});
  for (const bool blank : {false, true})
    for (const uintptr_t face : {5, 7, 10}) {
      BoundView view(120, 120);
      RDElement* e = view.element(symbology(), [&](RDElement* open) { strips.add(open); });
      ASSERT_EQ(drawnPairs(meshesOf(e)).first, 12u);
      if (blank) {
        rd_expandElement(e, nullptr);
        rd_setSubElemMatSymb(e, face, rd_defineBlankMatSymb(0));
        rd_endElement(e);
      } else {
        rd_deleteSubElement(e, face);
      }
      auto meshes = meshesOf(e);
      if (blank) {
        // The blank face has moved into the element's own first record, so its mesh is the first
        // in the list and is taken out before the pairs are counted.
        ASSERT_EQ(e->symbologyKey, face);  // painted first
        meshes.erase(meshes.begin());
      }
      EXPECT_EQ(meshes.size(), 5u);
      EXPECT_EQ(drawnPairs(meshes).first, 12u) << face << ' ' << blank;
    }
}

// So a host highlights the face that was picked, also in glass, which waits.
TEST(FaceStrips, HaveAllTheirEdgesWhenTheyAreHighlightedAlone) {
  const StripInput strips(cube, faces, {0, 1, 2, 3, 4, 5});
  // Glass is held back until rd_paintLast, so the picture may be read only after it. Both views go
  // through here to be comparable.
  const auto finished = [](const BoundView& view) {
    rd_paintLast(view.view, 9, nullptr, nullptr);
    return view.picture();
  };
  for (const uint32_t line : {0x0000C0u, 0x800000C0u})
    for (uint32_t face = 0; face <= 5; ++face) {
      const RDMatSymb* const looks = rd_defineMatSymb(line, line, 1, 0);
      BoundView whole(120, 120), part(120, 120);
      RDElement* const e = whole.element(looks, [&](RDElement* open) { strips.add(open); });
      for (uint32_t other = 0; other <= 5; ++other)
        if (other != face) rd_deleteSubElement(e, other);
      whole.paint();
      // Made straight in the cache, since this view is never painted as a whole: the face gets
      // there only through rdi_displaySubElement, between begin and end of the paint.
      RDElement* const solid = rd_beginElement(part.cache, 1, nullptr);
      rd_setElemMatSymb(solid, looks), strips.add(solid), rd_endElement(solid);
      rdi_beginPaint(part.view, 9, nullptr, nullptr, 1);
      rdi_highlight(part.view, 1);
      rdi_displaySubElement(part.view, solid, face);
      rdi_endPaint(part.view);
      EXPECT_EQ(finished(part).differences(finished(whole), 0), 0u) << line << " " << face;
    }
}

// Other hosts draw them all, one by one, also into a capture.
TEST(FaceStrips, ShareTheirEdgesWhenTheyAreDrawnByTurns) {
  const StripInput strips(cube, faces, {0, 1, 2, 3, 4, 5});
  // With glass, an edge drawn by both of its faces would blend twice and stand out from the
  // picture painted in one go.
  const RDMatSymb* const glass = rd_defineMatSymb(0x800000C0, 0x800000C0, 3, 0);
  for (const bool captured : {false, true}) {
    BoundView whole(120, 120), parts(120, 120);
    whole.element(glass, [&](RDElement* open) { strips.add(open); });
    RDElement* const solid = rd_beginElement(parts.cache, 1, nullptr);
    rd_setElemMatSymb(solid, glass), strips.add(solid), rd_endElement(solid);
    // Both ways are closed by the same rdi_endPaint, but what was captured still needs a paint to
    // reach the picture.
    captured ? rdi_beginPaintCapture(parts.view) : rdi_beginPaint(parts.view, 9, nullptr, nullptr, 1);
    for (uint32_t face = 0; face <= 5; ++face) rdi_displaySubElement(parts.view, solid, face);
    rdi_endPaint(parts.view);
    if (captured) parts.paint();
    whole.paint();
    for (const BoundView* view : {&whole, &parts}) rd_paintLast(view->view, 9, nullptr, nullptr);
    EXPECT_EQ(parts.picture().differences(whole.picture(), 20), 0u) << captured;
  }
}

// The picture of the same cube as a plain mesh, in every display and cut by a clip.
TEST(FaceStrips, LookLikeAPlainMesh) {
  const StripInput strips(cube, faces, {5, 6, 7, 8, 9, 10});
  std::vector<int32_t> indices;
  for (const auto& face : faces)
    for (const int32_t i : face) indices.push_back(i + 1);
  const Definition clip{{{-1, 0, 0, -70}}};
  for (const int display : {0, 1, 2})
    for (const bool clipped : {false, true}) {
      Picture pictures[2];
      for (const bool plain : {false, true}) {
        BoundView view(120, 120);
        if (display == 1) rd_viewSmooth(view.view, 0, 1);
        if (display == 2) rd_viewRasterHLine(view.view, 0, 0);
        if (clipped) {
          rd_defineTransClip(view.view, 1, 0, nullptr, 0, clip.host());
          rd_pushTransClip(view.view, 1);
        }
        view.element(symbology(), [&](RDElement* e) {
          if (plain)
            rd_addIndexPolys(e, 4, 24, indices.data(), nullptr, nullptr, cube.data(), nullptr, nullptr, nullptr);
          else
            strips.add(e);
        });
        pictures[plain] = view.paint();
      }
      // The outline of each face is drawn by itself, so that an edge may be a little wider.
      size_t missing = 0, others = 0;
      for (int y = 0; y < 120; ++y)
        for (int x = 0; x < 120; ++x) {
          const uint32_t strip = pictures[0].at(x, y), plain = pictures[1].at(x, y);
          // A pixel where the strips lack a line of the plain mesh is counted here and in others
          // too, so four such pixels use up the limit of 8. A line pixel that only the strips have
          // is not counted at all.
          missing += plain == lineSeen && strip != lineSeen;
          others += plain != strip && strip != lineSeen;
        }
      EXPECT_LE(missing + others, 8u) << "display " << display << (clipped ? ", clipped" : "");
    }
}

TEST(FaceStrips, RunFromBothEndsOfAFaceToItsMiddle) {
  const std::vector<double> points = {0, 0, 0, 9, 0, 0, 12, 5, 0, 5, 9, 0, -3, 5, 0};
  BoundView view;
  RDElement* e = view.element(symbology(), [&](RDElement* open) {
    StripInput(points, {{0, 1, 2, 3, 4}}, {1}).add(open);
  });
  const auto meshes = meshesOf(e);
  ASSERT_EQ(meshes.size(), 1u);
  // Holds the corners relative to the first stored position, as positions need not be stored where
  // the points were given.
  std::vector<Vec3f> corners;
  forEachTriangle(*meshes[0], [&](uint32_t a, uint32_t b, uint32_t c) {
    for (const uint32_t i : {a, b, c}) corners.push_back(meshes[0]->positions[i] - meshes[0]->positions[0]);
  });
  std::vector<Vec3f> expected;
  // The strip takes corners from both ends in turn, 0, 1, 4, 2, 3, which makes the triangles 0 1
  // 4, 1 2 4 and 4 2 3. A fan would start each of them at corner 0.
  for (const int i : {0, 1, 4, 1, 2, 4, 4, 2, 3})
    expected.push_back(to<float>(Vec3d{points[3 * i], points[3 * i + 1], 0}));
  // Moves the first corner onto its expected place, which leaves only differences to compare. The
  // points are small whole numbers, exact in float, so the comparison can be strict.
  const Vec3f shift = expected[0] - corners[0];
  for (Vec3f& corner : corners) corner += shift;
  EXPECT_EQ(corners, expected);
}

TEST(FaceStrips, ReplaceOnlyTheirOwnKind) {
  const double triangle[] = {0, 0, 0, 9, 0, 0, 0, 9, 0};
  BoundView view;
  RDElement* e = view.element(symbology(), [&](RDElement* open) {
    rd_setMatSymbIndex(open, 7);
    rd_addPolys(open, 3, 0, nullptr, 3, triangle, nullptr, nullptr, nullptr);
    // The second pass replaces the strips of the first under 7 and 8, so two remain and not four.
    // The triangle also has index 7 but was added by rd_addPolys and has to survive.
    for (int i = 0; i < 2; ++i) StripInput(cube, {faces[0], faces[1]}, {7, 8}).add(open);
  });
  size_t strips = 0, others = 0;
  for (const TriFace* mesh : meshesOf(e)) ++(mesh->flags & TriFace::FaceStrips ? strips : others);
  EXPECT_EQ(std::pair(strips, others), std::pair(size_t(2), size_t(1)));
}

// At the tip of a cone each face has a normal of its own, along the rim neighbours share theirs.
TEST(FaceStrips, ShadeTheTipOfAConeFromItsRim) {
  constexpr int32_t n = 32;
  std::vector<double> points = {60, 60, 50}, normals;
  std::vector<uint32_t> records;
  std::vector<int32_t> twins, vertices, positions, normalIndices;
  for (int32_t i = 0; i < n; ++i) {
    const double angle = i * 2 * M_PI / n, middle = angle + M_PI / n;
    points.insert(points.end(), {60 + 50 * std::cos(angle), 60 + 50 * std::sin(angle), 0});
    // Two normals for each face: 2 * i at its rim point, shared with the previous face, and 2 * i
    // + 1 halfway along the face, used at the tip.
    for (const double a : {angle, middle}) normals.insert(normals.end(), {std::cos(a), std::sin(a), 1});
    const int32_t next = (i + 1) % n, corner = 3 * i;
    for (int32_t k = 0; k < 3; ++k) records.insert(records.end(), {uint32_t(i), uint32_t(corner + k)});
    // Tip, rim, next on the rim. Behind them: the next face, the previous one, and nothing below.
    twins.insert(twins.end(), {3 * next + 1, 3 * ((i + n - 1) % n), -1});
    positions.insert(positions.end(), {0, 1 + i, 1 + next});
    normalIndices.insert(normalIndices.end(), {2 * i + 1, 2 * i, 2 * next});
    for (int32_t k = 0; k < 3; ++k) vertices.push_back(corner + k);
  }
  const std::vector<uint32_t> ids(n, 1);
  BoundView view(120, 120);
  rd_viewSmooth(view.view, 0, 0);
  RDElement* e = view.element(symbology(), [&](RDElement* open) {
    rd_addFaceTriStrips(open, 0, 0, 3 * n, 3 * n, records.data(), twins.data(), vertices.data(), positions.data(),
                        normalIndices.data(), nullptr, points.data(), normals.data(), nullptr, ids.data(), 0);
  });
  const auto meshes = meshesOf(e);
  ASSERT_EQ(meshes.size(), 1u);
  // 32 vertices on the rim, each shared by two faces, and 32 copies of the tip make 64.
  EXPECT_EQ(meshes[0]->vertexCount, 2 * n) << "the tip once for each normal of the rim";
  const Picture picture = view.paint();
  // All around, colours change by little steps.
  uint32_t last = picture.at(100, 60) & 255;
  // Goes round at radius 40, well inside the rim at 50, one degree at a time and back to the
  // start. Flat faces would jump where two of them meet.
  for (int i = 1; i <= 360; ++i) {
    const double angle = i * M_PI / 180;
    const uint32_t blue = picture.at(int(60 + 40 * std::cos(angle)), int(60 + 40 * std::sin(angle))) & 255;
    EXPECT_NEAR(blue, last, 12) << i;
    last = blue;
  }
}

// Four squares that meet where no height is known.
TEST(FaceStrips, AreDrawnUpToAPointWithoutAPlace) {
  std::vector<double> points;
  // A grid of three by three points from 20 to 100; the middle one, at (60, 60), has no height.
  for (int i = 0; i < 9; ++i) points.insert(points.end(), {20.0 + 40 * (i % 3), 20.0 + 40 * (i / 3), i == 4 ? NAN : 0});
  const StripInput strips(points, {{0, 1, 4, 3}, {1, 2, 5, 4}, {3, 4, 7, 6}, {4, 5, 8, 7}}, {1, 1, 1, 1});
  BoundView view(120, 120);
  view.element(symbology(), [&](RDElement* e) { strips.add(e); });
  const Picture picture = view.paint();
  // Allows for a line one pixel to the left or right.
  const auto hasLine = [&](int x, int y) {
    return picture.at(x - 1, y) == lineSeen || picture.at(x, y) == lineSeen || picture.at(x + 1, y) == lineSeen;
  };
  // Each square keeps only the half away from the middle. The first is cut from (60, 20) to (20,
  // 60), so the hole's border passes through (40, 40).
  for (const int x : {40, 80})
    for (const int y : {40, 80}) EXPECT_TRUE(hasLine(x, y)) << "the hole ends at " << x << ", " << y;
  for (const int y : {20, 100}) EXPECT_TRUE(hasLine(50, y)) << "the outline";
  for (const int y : {30, 60}) EXPECT_FALSE(hasLine(60, y)) << "between the squares";
}

TEST(FaceStrips, TakeFacesOfAnySize) {
  // A fan of 9,000 corners does not fit one batch.
  std::vector<double> points;
  std::vector<int32_t> face;
  for (int i = 0; i < 9000; ++i) {
    // 9000 steps of pi / 4500 make one full circle of radius 50.
    points.insert(points.end(), {60 + 50 * std::cos(i * M_PI / 4500), 60 + 50 * std::sin(i * M_PI / 4500), 0});
    face.push_back(i);
  }
  BoundView view(120, 120);
  rd_viewSmooth(view.view, 0, 0);
  view.element(symbology(), [&](RDElement* e) { StripInput(points, {face}, {1}).add(e); });
  const Picture picture = view.paint();
  size_t inside = 0;
  for (const uint32_t p : picture.pixels) inside += (p & 0xFFFFFF) != 0xFFFFFF;
  // The area of the disc is about 7854 pixels; a batch left out or joined wrongly would take a
  // piece out of it.
  EXPECT_NEAR(double(inside), M_PI * 2500, 60);
}

}  // namespace
