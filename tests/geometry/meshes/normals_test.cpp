#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>
#include <vector>

#include "displaylist/element.h"
#include "geometry/meshes/stretched_mesh.h"
#include "tests/display/definition.h"
#include "tests/support/bound_view.h"

namespace {

const RDMatSymb* symbology() { return rd_defineMatSymb(0x0000C0, 0xFFC080, 1, 0); }

// A surface of rings around the axis x = y = 100, turned so that its side is seen.
struct Round {
  static constexpr int32_t steps = 72;
  std::vector<double> points, normals;
  std::vector<int32_t> sides, caps[2];

  // `slopes` are the parts of the normals along the axis.
  Round(const std::vector<double>& heights, const std::vector<double>& radii, const std::vector<double>& slopes) {
    for (size_t ring = 0; ring < heights.size(); ++ring)
      for (int32_t i = 0; i < steps; ++i) {
        const double angle = i * 2 * M_PI / steps, r = radii[ring], out = std::sqrt(1 - slopes[ring] * slopes[ring]);
        points.insert(points.end(), {100 + r * std::cos(angle), 100 + heights[ring], r * std::sin(angle)});
        normals.insert(normals.end(), {out * std::cos(angle), slopes[ring], out * std::sin(angle)});
      }
    const auto rings = int32_t(heights.size());
    for (int32_t ring = 0; ring + 1 < rings; ++ring)
      for (int32_t i = 0; i < steps; ++i) {
        const int32_t a = 1 + ring * steps + i, b = 1 + ring * steps + (i + 1) % steps;
        sides.insert(sides.end(), {-a, -(a + steps), -(b + steps), -b, 0});
      }
    for (int32_t i = 0; i < steps; ++i) caps[0].push_back(1 + i), caps[1].push_back(rings * steps - i);
    caps[0].push_back(0), caps[1].push_back(0);
  }
  void add(RDElement* e, const std::vector<int32_t>& polygons, bool withNormals) const {
    rd_addIndexPolys(e, 0, int32_t(polygons.size()), polygons.data(), nullptr, nullptr, points.data(),
                     withNormals ? normals.data() : nullptr, nullptr, nullptr);
  }
  // Sides and caps as one mesh.
  void addWhole(RDElement* e) const {
    std::vector<int32_t> all = sides;
    for (const auto& cap : caps) all.insert(all.end(), cap.begin(), cap.end());
    add(e, all, false);
  }
};

Round ball() {
  std::vector<double> heights, radii, slopes;
  for (int i = 1; i < 36; ++i) {
    const double angle = i * M_PI / 36;
    heights.push_back(-70 * std::cos(angle)), radii.push_back(70 * std::sin(angle)), slopes.push_back(-std::cos(angle));
  }
  return {heights, radii, slopes};
}

size_t differences(const Picture& a, const Picture& b, int tolerance, const char* name) {
  const size_t n = a.differences(b, tolerance);
  if (n) a.writePng(std::string("/tmp/") + name + ".png"), b.writePng(std::string("/tmp/") + name + "_expected.png");
  return n;
}

TEST(MeshNormals, OfBallsAreSmoothAndThoseOfRimsSharp) {
  const Round sphere = ball(), cylinder({-60, 60}, {50, 50}, {0, 0});
  const auto paint = [](auto add) {
    BoundView view(200, 200);
    rd_viewSmooth(view.view, 0, 0);
    view.element(symbology(), add);
    return view.paint();
  };
  const Picture spheres[] = {paint([&](RDElement* e) { sphere.add(e, sphere.sides, false); }),
                             paint([&](RDElement* e) { sphere.add(e, sphere.sides, true); })};
  const Picture cylinders[] = {paint([&](RDElement* e) { cylinder.addWhole(e); }), paint([&](RDElement* e) {
                                 cylinder.add(e, cylinder.sides, true);
                                 for (const auto& cap : cylinder.caps) cylinder.add(e, cap, false);
                               })};
  EXPECT_LE(differences(spheres[0], spheres[1], 6, "mesh_sphere"), 20u);
  EXPECT_LE(differences(cylinders[0], cylinders[1], 6, "mesh_cylinder"), 20u);
  EXPECT_GT(spheres[0].differences(cylinders[0], 6), 5000u);
}

// A host may show one tree in a hundred heights, each with other creases; a box has the same in all of them.
TEST(MeshNormals, AreKeptForEachWayToStretchAMesh) {
  BoundView view;
  const Round sphere = ball();
  const double corners[] = {0, 0, 0, 9, 0, 0, 9, 9, 0, 0, 9, 0, 0, 0, 9, 9, 0, 9, 9, 9, 9, 0, 9, 9};
  const int32_t sides[] = {1, 4, 3, 2, 5, 6, 7, 8, 1, 2, 6, 5, 2, 3, 7, 6, 3, 4, 8, 7, 4, 1, 5, 8};
  for (const bool isBox : {false, true}) {
    RDElement* const e = view.element(symbology(), [&](RDElement* open) {
      isBox ? (void)rd_addPolys(open, 4, 24, sides, 0, corners, nullptr, nullptr, nullptr)
            : sphere.add(open, sphere.sides, false);
    });
    GeomByType as;
    ASSERT_EQ(e->geometry->classify(as), GeomCode::TriFace);
    std::vector<const TriFace*> seen;
    for (int i = 0; i < 200; ++i) {
      Placement place;
      place.shape = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1 + i % 100 * 0.02}}};
      seen.push_back(&asPlaced(*as.triFace, place));
    }
    EXPECT_EQ(std::set(seen.begin(), seen.end()).size(), isBox ? 1u : 100u);
    EXPECT_TRUE(std::equal(seen.begin(), seen.begin() + 100, seen.begin() + 100));
  }
}

// Where a surface closes, its first and its last points differ in their last bits when both are computed.
TEST(MeshNormals, RunOnOverASeam) {
  constexpr int32_t n = 24;
  std::vector<double> points;
  for (int32_t i = 0; i <= n; ++i)
    for (const double y : {50, 150}) {
      const double angle = i * 2 * M_PI / n - 1.4;  // in front
      points.insert(points.end(), {100 + 70 * std::cos(angle), y, 70 * std::sin(angle)});
    }
  ASSERT_NE(points[2], points[points.size() - 4]);
  Picture pictures[2];
  for (const bool seam : {false, true}) {
    std::vector<int32_t> faces;
    for (int32_t i = 0; i < n; ++i) {
      const int32_t a = 2 * i + 1, b = seam || i + 1 < n ? a + 2 : 1;
      faces.insert(faces.end(), {a, b, b + 1, a + 1});
    }
    BoundView view(200, 200);
    rd_viewSmooth(view.view, 0, 0);
    view.element(symbology(), [&](RDElement* e) {
      rd_addPolys(e, 4, int32_t(faces.size()), faces.data(), 0, points.data(), nullptr, nullptr, nullptr);
    });
    pictures[seam] = view.paint();
  }
  EXPECT_NE(pictures[0].at(100, 100), 0xFFFFFFu);
  EXPECT_TRUE(samePicture(pictures[0], pictures[1]));
}

// Hidden-line display with contours: of the hidden edges only those where the ball turns away from the eye.
TEST(MeshNormals, LetContoursBeFound) {
  const Round sphere = ball();
  BoundView view(200, 200);
  rd_viewRasterHLine(view.view, 0, 0);
  rd_setEdgeOverride(view.view, 0, nullptr, 0, 0x400);
  view.element(symbology(), [&](RDElement* e) { sphere.add(e, sphere.sides, false); });
  const Picture picture = view.paint();
  picture.writePng("/tmp/mesh_contour.png");
  size_t onContour = 0, elsewhere = 0;
  for (int y = 0; y < 200; ++y)
    for (int x = 0; x < 200; ++x)
      if (picture.at(x, y) == 0xC00000) ++(std::abs(std::hypot(x - 100, y - 100) - 70) < 2 ? onContour : elsewhere);
  EXPECT_GT(onContour, 350u);
  EXPECT_LT(elsewhere, 40u);
}

// Of the nearer half the lower part is cut away: the contour runs between faces that are cut and such that are not.
TEST(MeshNormals, LetContoursBeFoundWherePiecesOfAClipMeet) {
  const Round tube({-70, 70}, {50, 50}, {0, 0});
  const Definition rest{{{0, 0, -1, 0, true}}, {{0, 0, 1, 0, true}, {0, 1, 0, 100}}};
  BoundView view(200, 200);
  rd_viewRasterHLine(view.view, 0, 0);
  rd_defineTransClip(view.view, 1, 0, nullptr, 0, rest.host());
  rd_pushTransClip(view.view, 1);
  view.element(symbology(), [&](RDElement* e) { tube.add(e, tube.sides, false); });
  const Picture picture = view.paint();
  int missing = 0;
  for (int y = 32; y < 168; ++y)
    for (const int x : {50, 150}) missing += picture.at(x - 1, y) == 0xFFFFFF && picture.at(x, y) == 0xFFFFFF;
  EXPECT_EQ(missing, 0);
}

}  // namespace
