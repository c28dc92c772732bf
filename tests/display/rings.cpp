// Solids between rings, cut by a clip.
#include <array>
#include <map>

#include "draw/project.h"
#include "draw/tess_lists.h"
#include "tests/display/scene.h"

namespace {

const Definition whole{rectangle(-45, -45, 45, 45)}, half{rectangle(-45, -45, 0, 45)}, most{rectangle(-45, -45, 1, 45)};

// A cone that stands upright on the screen, with its far ring on `far` segments.
void generateCone(DisplayContext& display, size_t far) {
  const Ring normals{{0, 0.3f, 0}, {1, 0, 0}, {0, 0, 1}, 12};
  display.generateRing(true, {{0, -20, 0}, {20, 0, 0}, {0, 0, 20}, 12}, &normals, 0.0f);
  const float r = far ? 10 : 0;
  display.generateMatchedRing({{0, 20, 0}, {r, 0, 0}, {0, 0, r}, far}, 1);
}

double area(const RecordingFx::Call& call) {
  double sum = 0;
  for (size_t i = 0; i + 3 <= call.indices.size(); i += 3) {
    const Vec3d a = call.points[call.indices[i]], b = call.points[call.indices[i + 1]] - a,
                c = call.points[call.indices[i + 2]] - a;
    sum += length(cross(b, c)) / 2;
  }
  return sum;
}

}  // namespace

TEST(Rings, AConeIsCutWithItsNormalsTextureAndRims) {
  for (const size_t far : {0, 5, 7, 12}) {
    Scene scene;
    scene.clip({&whole});
    generateCone(scene.display, far);
    scene.display.drawRingRows(false, true);
    scene.clip({&half});
    scene.display.drawRingRows(false, true);
    const auto meshes = scene.fx.named("mesh");
    ASSERT_EQ(meshes.size(), 2u) << far;
    EXPECT_NEAR(area(meshes[1]), area(meshes[0]) / 2, area(meshes[0]) * 0.01) << far;
    for (size_t i = 0; i < meshes[0].points.size(); ++i) {
      const Vec3d outward = {meshes[0].points[i].x, 0, meshes[0].points[i].z};
      EXPECT_GE(dot(outward, to<double>(meshes[0].normals[i])), 0) << far << ' ' << i;
    }
  }
}

TEST(Rings, OfDifferentCountsMakeAWholeSurface) {
  Scene scene;
  scene.clip({&whole});
  const size_t counts[] = {0, 7, 12, 9, 0};  // a sphere
  for (size_t i = 0; i < 5; ++i) {
    const float angle = float(i) * 0.7853982f, r = 20 * std::sin(angle);
    scene.display.generateRing(i == 0, {{0, -20 * std::cos(angle), 0}, {r, 0, 0}, {0, 0, r}, counts[i]});
  }
  scene.display.drawRingRows(true, true, true);
  const auto mesh = scene.fx.named("mesh").at(0);
  // Every edge of the triangles has a partner that runs the other way.
  std::map<std::pair<std::array<double, 3>, std::array<double, 3>>, int> edges;
  const auto key = [&](size_t i) {
    const Vec3d& p = mesh.points[mesh.indices[i]];
    return std::array{p.x, p.y, p.z};
  };
  for (size_t i = 0; i + 3 <= mesh.indices.size(); i += 3)
    for (size_t k = 0; k < 3; ++k) {
      const auto a = key(i + k), b = key(i + (k + 1) % 3);
      EXPECT_NE(a, b);
      a < b ? ++edges[{a, b}] : --edges[{b, a}];
    }
  for (const auto& [edge, sum] : edges) EXPECT_EQ(sum, 0);
  EXPECT_NEAR(area(mesh), 4 * 3.14159 * 400, 900);
}

TEST(Rings, CapsShowTheirEdgesOverTheFill) {
  Scene scene;
  scene.clip({&half});
  generateCone(scene.display, 12);
  const struct {
    bool edges, fill;
    uint32_t attributes;
    const char* calls;
  } cases[] = {
      {true, true, 0,
       "setOutlineMode 1\nsetTransformPoints 0\nfaces 3 [8 points]\nlines 0 [8 points]\nsetOutlineMode 0\n"},
      {false, true, 0, "setTransformPoints 0\nfaces 3 [8 points]\n"},
  };
  for (const auto& c : cases) {
    scene.fx.calls.clear();
    scene.display.drawDisc(c.edges, c.fill, 0, {20, 0, 0}, {0, 0, 20});
    EXPECT_EQ(scene.fx.text(), c.calls);
  }
  // Alone, the edges are lines: the cut through the cap unless the view leaves cuts out. The rim comes with the rows.
  scene.clip({&most});
  for (const uint32_t attributes : {0u, uint32_t(ViewBit::NoCutEdges)}) {
    scene.fx.calls.clear();
    scene.view.viewAttributes = attributes;
    scene.display.drawDisc(true, false, 0, {20, 0, 0}, {0, 0, 20});
    const auto mesh = scene.fx.named("mesh").at(0);
    size_t pairs = 0;
    for (size_t i = 3; i < mesh.values.size(); i += 2)
      if (int(mesh.values[i]) == TriFaceGroup::Pairs) pairs += size_t(mesh.values[i + 1]) / 2;
    EXPECT_EQ(pairs, attributes ? 0u : 6u);
  }
}

TEST(Rings, TessellationsAreCutInPlace) {
  Scene scene;
  scene.clip({&half});
  TessVertex v[4];
  for (size_t i = 0; i < 4; ++i) v[i].position = {i == 1 || i == 2 ? 20.0f : -20.0f, i > 1 ? 20.0f : -20.0f, 0};
  const TessQuad quad{nullptr, {&v[0], &v[1], &v[2], &v[3]}};
  TessSegment far{nullptr, {&v[1], &v[2]}}, edge{&far, {&v[0], &v[1]}};
  const TessLists lists{.segments = &edge, .quads = &quad, .segmentCount = 2, .quadCount = 1};
  scene.display.drawTessellation(false, true, false, lists);
  EXPECT_NEAR(area(scene.fx.named("mesh").at(0)), 800, 1e-3);
  scene.fx.calls.clear();
  scene.view.viewAttributes = ViewBit::NoCutEdges;
  scene.display.drawTessellation(true, false, false, lists);
  EXPECT_EQ(scene.fx.text(), "setTransformPoints 0\nmesh 1 0 4 2 2 [2 points]\n");
}

TEST(Rings, StayOnTheirEllipseAtAnySize) {
  for (const float radius : {10000.0f, 100000.0f}) {
    const Ring ring{{}, {radius, 0, 0}, {0, radius, 0}, 993};
    RingWalk walk(ring);
    for (size_t i = 0; i <= ring.segments; ++i) {
      const double angle = Ring::FullTurn * double(i) / double(ring.segments);
      const Vec3d exact = {radius * std::cos(angle), radius * std::sin(angle), 0};
      ASSERT_LT(length(to<double>(walk.next()) - exact), radius * 1.5e-7) << i;
    }
  }
}

TEST(Rings, ArcsLieInTheirBounds) {
  Dice dice;
  for (int round = 0; round < 200; ++round) {
    const Vec3f a{float(dice(-9, 9)), float(dice(-9, 9)), 3}, b{float(dice(-9, 9)), 1, float(dice(-9, 9))};
    const float start = float(dice(-7, 7)), sweep = float(dice(-20, 20));
    const FloatBox box = arcControlBounds({1, 2, 3}, a, b, start, sweep).widened(1e-4f);
    for (int i = 0; i <= 100; ++i) {
      const float t = start + sweep * float(i) / 100;
      const Vec3f p = Vec3f{1, 2, 3} + a * std::cos(t) + b * std::sin(t);
      ASSERT_TRUE(box.overlaps({p, p})) << start << ' ' << sweep;
    }
  }
}
