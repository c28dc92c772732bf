// Which calls reach the effects layer, bounding ranges, and input that no drawing should contain.
#include <cfloat>
#include <limits>

#include "draw/paint_mode.h"
#include "resources/symbology.h"
#include "tests/display/scene.h"

namespace {

const Definition box{rectangle(-20, -20, 20, 20)};
constexpr double inf = std::numeric_limits<double>::infinity(), none = std::numeric_limits<double>::quiet_NaN();

std::array<Vec3f, 8> rangeCorners(const Vec3f& min, const Vec3f& max) {
  std::array<Vec3f, 8> corners;
  for (size_t i = 0; i < 8; ++i)
    corners[i] = {(i + 1) & 2 ? max.x : min.x, i & 2 ? max.y : min.y, i < 4 ? min.z : max.z};
  return corners;
}

}  // namespace

TEST(Roads, TheClipModeDecides) {
  Scene scene;
  EXPECT_FALSE(scene.display.rangeMode());
  scene.display.clipMode = 0x10000000;
  EXPECT_EQ(scene.display.clipPathMode(), 0u) << "no clip";
  EXPECT_EQ(scene.clip({&box}), 4u) << "planes of an upright clip";
  EXPECT_EQ(scene.display.clipPathMode(), 0x10000000u);
  scene.display.clipMode = 0;
  EXPECT_EQ(scene.display.clipPathMode(), 0u) << "wholly inside";
  EXPECT_TRUE(scene.display.rangeMode());
  const Definition tilted{{{1, 0, 1, 0}}};
  EXPECT_EQ(scene.clip({&tilted}), 0u);
  scene.display.reset();
  EXPECT_FALSE(scene.display.rangeMode());
}

TEST(Roads, PiecesOfLinesComeTogether) {
  Scene scene;
  scene.clip({&box});
  const Vec2f through[] = {{-40, 0}, {-10, 0}, {10, 0}, {40, 0}};
  const Vec2f twice[] = {{0, 0}, {0, 40}, {10, 40}, {10, 0}, {0, 0}};
  const Vec2f outside[] = {{30, 0}, {40, 0}};
  const Vec2f inside[] = {{0, 0}, {0, 5}, {5, 5}, {0, 0}};
  RDMatSymb styled;
  styled.lineStyle = reinterpret_cast<LineStyle*>(&styled);  // only asked for
  const struct {
    const char* name;
    PointArray points;
    uint32_t flags;
    bool style;
    const char* calls;
  } cases[] = {
      {"plain", {4, through}, 0, false, "setTransformPoints 0\nlines 0 [4 points]\n"},
      {"plain in two pieces", {5, twice}, 0, false, "setTransformPoints 0\nlines 64 [2 points]\nlines 0 [3 points]\n"},
      {"styled in two pieces",
       {5, twice},
       0,
       true,
       "setTransformPoints 0\nsetDeferPolygons 1\nlines 64 [2 points]\nlines 0 [3 points]\nsetDeferPolygons 0\n"},
      {"an outline in two pieces",
       {5, twice},
       LineFlag::SmoothOutline,
       false,
       "setTransformPoints 0\nsetDeferPolygons 1\nlines 96 [2 points]\nlines 32 [3 points]\nsetDeferPolygons 0\n"},
      {"an outline inside",
       {4, inside},
       LineFlag::Outline,
       false,
       "setTransformPoints 0\nsetDeferPolygons 1\nlines 7 [4 points]\nsetDeferPolygons 0\n"},
      {"nothing visible", {2, outside}, 0, true, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    scene.fx.calls.clear();
    scene.context.symbology = c.style ? &styled : nullptr;
    scene.display.load(c.points);
    scene.display.drawPolyline(c.flags);
    EXPECT_EQ(scene.fx.text(), c.calls);
  }
}

TEST(Roads, FacesComeWithTheEdgesOfTheCut) {
  Scene scene;
  const Definition halves{{{1, 0, 0, 0, true}, {-1, 0, 0, -20}}, {{-1, 0, 0, 0, true}, {1, 0, 0, -20}}};
  scene.clip({&halves});
  const Vec3f square[] = {{-30, -10, 0}, {30, -10, 0}, {30, 10, 0}, {-30, 10, 0}}, up{0, 0, 1};
  const uint16_t quad[] = {0, 1, 2, 3};
  const auto draw = [&](bool edges, bool area = false) {
    scene.fx.calls.clear();
    scene.display.loadMeshVertices(4, square, nullptr, nullptr, nullptr);
    if (area) scene.display.setFacePlane(&up, nullptr);
    scene.display.drawIndexedFaces(edges, true, 4, 4, quad);
  };
  const auto groupsOf = [&](double kind) {
    double count = 0;
    for (const auto& mesh : scene.fx.named("mesh"))
      for (size_t i = 3; i + 1 < mesh.values.size(); i += 2) count += mesh.values[i] == kind ? mesh.values[i + 1] : 0;
    return count;
  };
  const auto forEachEdge = [&](auto f) {
    for (const auto& mesh : scene.fx.named("mesh"))
      for (size_t i = 3, k = 0; i + 1 < mesh.values.size(); k += size_t(mesh.values[i + 1]), i += 2)
        for (size_t j = k; mesh.values[i] == 2 && j < k + size_t(mesh.values[i + 1]); j += 2)
          f(mesh.points[mesh.indices[j]], mesh.points[mesh.indices[j + 1]]);
  };
  draw(true);
  EXPECT_GE(groupsOf(2), 4) << "both outer sides, but not the seam between the pieces";
  forEachEdge([](const Vec3d& a, const Vec3d& b) {
    EXPECT_NEAR(std::abs(a.x), 20, 1e-4);
    EXPECT_NEAR(std::abs(b.x), 20, 1e-4);
  });

  // The upper piece is wider: what it does not share with the lower one is an edge.
  const Definition step{{{0, 1, 0, 0, true}, {1, 0, 0, -20}, {-1, 0, 0, -20}},
                        {{0, -1, 0, 0, true}, {1, 0, 0, -20}, {-1, 0, 0, 5}}};
  scene.clip({&step});
  draw(true);
  double open = 0;
  forEachEdge(
      [&](const Vec3d& a, const Vec3d& b) { open += std::abs(a.y) + std::abs(b.y) < 1e-3 ? std::abs(a.x - b.x) : 0; });
  EXPECT_NEAR(open, 25, 1e-3);
  scene.clip({&halves});
  draw(false);
  EXPECT_EQ(groupsOf(2), 0);
  scene.view.viewAttributes |= 0x40;
  draw(true);
  EXPECT_EQ(groupsOf(2), 0);
  scene.view.viewAttributes = 0;

  draw(true, true);
  std::string order;
  for (const auto& call : scene.fx.calls) order += call.name + ' ';
  EXPECT_EQ(order, "setTransformPoints faces lines ");
  EXPECT_EQ(scene.fx.named("faces")[0].normals, std::vector<Vec3f>{up});
}

// A clip that follows the edges of a mesh cuts no triangle.
TEST(Roads, TheCutHasEdgesWhereItRunsAlongThoseOfTheMesh) {
  Scene scene;
  const Definition half{{{1, 0, 0, 0}}};
  scene.clip({&half});
  const struct {
    const char* name;
    float left;  // x of the side on which the second quad ends
    size_t edges;
  } cases[] = {{"one of two quads is left", -10, 1}, {"both are left, folded back", 10, 0}};
  for (const auto& c : cases) {
    // Each quad has points of its own.
    const Vec3f points[] = {{0, -9, 0}, {12, -9, 0},     {12, 9, 0},       {0, 9, 0},
                            {0, 9, 0},  {c.left, 9, -5}, {c.left, -9, -5}, {0, -9, 0}};
    const uint16_t quads[] = {0, 1, 2, 3, 4, 5, 6, 7};
    scene.fx.calls.clear();
    scene.display.loadMeshVertices(8, points, nullptr, nullptr, nullptr);
    scene.display.drawIndexedFaces(true, true, 4, 8, quads);
    size_t pairs = 0;
    for (const auto& mesh : scene.fx.named("mesh"))
      for (size_t i = 3; i + 1 < mesh.values.size(); i += 2)
        if (int(mesh.values[i]) == TriFaceGroup::Pairs) pairs += size_t(mesh.values[i + 1]) / 2;
    EXPECT_EQ(pairs, c.edges) << c.name;
  }
}

TEST(Ranges, TellHowTheyLieToTheClip) {
  const struct {
    const char* name;
    Vec3f min, max;
    uint32_t code, flatCode;
  } cases[] = {
      {"inside", {-5, -5, -5}, {5, 5, 5}, Visibility::Inside, Visibility::Inside},
      {"outside", {30, 30, -5}, {40, 40, 5}, Visibility::Outside, Visibility::Outside},
      {"crossing", {10, -5, -5}, {30, 5, 5}, Visibility::Crossing, Visibility::Crossing},
      {"larger than the view", {-90, -90, -300}, {90, 90, 300}, Visibility::Crossing, Visibility::Crossing},
      {"flat, inside", {-5, -5, 0}, {5, 5, 0}, Visibility::Inside, Visibility::Inside},
      {"a line inside", {-5, 0, 0}, {5, 0, 0}, Visibility::Inside, Visibility::Inside},
      {"a line across", {-30, 3, 0}, {5, 3, 0}, Visibility::Crossing, Visibility::Crossing},
      {"a point inside", {3, 3, 3}, {3, 3, 3}, Visibility::Inside, Visibility::Outside},
      {"a point outside", {30, 3, 3}, {30, 3, 3}, Visibility::Outside, Visibility::Outside},
  };
  // The tilted planes leave out nothing that the ranges reach, but make the region solid.
  const Definition solid{{{1, 0, 0.001, -20}, {-1, 0, 0, -20}, {0, 1, 0, -20}, {0, -1, 0, -20}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto corners = rangeCorners(c.min, c.max);
    Scene scene;
    scene.clip({&box});
    EXPECT_EQ(scene.display.setupViewVolume(corners.data()), c.flatCode);
    scene.clip({&solid});
    EXPECT_EQ(scene.display.setupViewVolume(corners.data()), c.code);
  }
}

TEST(Ranges, AnElementThatLeavesItsRangeIsStillDrawnWhole) {
  for (const Scene::Kind kind : {Scene::Parallel, Scene::Perspective}) {
    Scene scene(kind);
    scene.clip({&box});
    const float z = kind == Scene::Perspective ? -100 : 0;
    const auto range = rangeCorners({-2, -2, z - 2}, {2, 2, z + 2});
    const auto elsewhere = rangeCorners({30, 30, z - 2}, {34, 34, z + 2});
    const Vec3f line[] = {{-10, 0, z}, {10, 0, z}}, dot[] = {{1, 1, z}};
    const auto lengthDrawn = [&] {
      scene.fx.calls.clear();
      scene.display.setPointArrays(2, line, nullptr, nullptr, nullptr);
      scene.display.drawPolyline(0);
      const auto lines = scene.fx.named("lines");
      return lines.empty() ? 0 : length(lines[0].points.back() - lines[0].points.front());
    };
    for (const auto* corners : {&range, &elsewhere}) {
      scene.display.setupViewVolume(corners->data());
      scene.display.setPointArrays(1, dot, nullptr, nullptr, nullptr);
      scene.display.drawPoints();
      EXPECT_EQ(scene.fx.named("points").size(), 1u);
      EXPECT_NEAR(lengthDrawn(), 20, 1e-4);
      scene.display.releaseRangeRecords();
    }
    EXPECT_NEAR(lengthDrawn(), 20, 1e-4);
  }
}

TEST(BadInput, DefinitionsKeepTheirSoundPart) {
  Definition many;
  Definition::Piece circle;
  for (int i = 0; i < 2000; ++i) circle.push_back({std::cos(i * 0.0031416), std::sin(i * 0.0031416), 0, -20});
  many.add(circle);
  const struct {
    const char* name;
    Definition definition;
    double visible;  // of a square of 60 x 60
  } cases[] = {
      {"none", {}, 3600},
      {"an empty piece", {{}}, 3600},
      {"an empty piece before a sound one", {{}, rectangle(-20, -20, 20, 20)}, 1600},
      {"planes without a direction",
       {{{0, 0, 0, 1}, {inf, 0, 0, 1}, {none, 0, 0, 1}, {1, 0, 0, none}, {1, 0, 0, 0}}},
       1800},
      {"long and short normals", {{{1e200, 0, 0, 1e201}, {-1e-200, 0, 0, -2e-199}}}, 600},
      {"opposite half-spaces, one clip each", {{{1, 0, 0, 0}}, {{-1, 0, 0, 0}}}, 3600},
      {"contradicting planes", {{{1, 0, 0, 10}, {-1, 0, 0, 10}}}, 0},
  };
  const Vec3f square[] = {{-30, -30, 0}, {30, -30, 0}, {30, 30, 0}, {-30, 30, 0}};
  const uint16_t quad[] = {0, 1, 2, 3};
  const auto area = [&](Scene& scene) {
    scene.display.setPointArrays(4, square, nullptr, nullptr, nullptr);
    scene.display.drawIndexedFaces(false, true, 4, 4, quad);
    double sum = 0;
    for (const auto& mesh : scene.fx.named("mesh")) {
      for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const Vec3d a = mesh.points[mesh.indices[i]];
        sum += cross(mesh.points[mesh.indices[i + 1]] - a, mesh.points[mesh.indices[i + 2]] - a).z / 2;
      }
    }
    return sum;
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Scene scene;
    scene.clip({&c.definition});
    EXPECT_NEAR(area(scene), c.visible, 0.01);
  }
  Scene scene;
  scene.clip({&many});
  EXPECT_NEAR(area(scene), 400 * 3.14159265, 0.05) << "more corners than a block of vertices holds";
}

TEST(BadInput, TwoClipsThatFaceEachOtherAreNotOne) {
  const Definition above{{{0, 0, 1, 0}}}, below{{{0, 0, -1, 0}}};
  Scene scene;
  scene.clip({&above, &below});
  const Vec3f points[] = {{0, 0, 5}, {0, 0, -5}};
  scene.display.setPointArrays(2, points, nullptr, nullptr, nullptr);
  scene.display.drawPoints();
  EXPECT_TRUE(scene.fx.calls.empty());
}

TEST(BadInput, OnlyTheBadPrimitiveIsLost) {
  Scene scene;
  scene.clip({&box});
  for (const double bad : {none, inf, -inf, DBL_MAX, 1e300}) {
    const Vec3d points[] = {{-5, 0, 0}, {5, 0, 0}, {bad, 0, 0}, {5, 5, 0}, {-5, 5, 0}, {-5, 0, 0}};
    const uint16_t triangles[] = {0, 1, 2, 0, 1, 3, 3, 3, 4, 0, 1, 77};
    scene.fx.calls.clear();
    scene.display.load({6, points});
    scene.display.drawPolyline(0);
    EXPECT_EQ(scene.fx.text(), "setTransformPoints 0\nlines 64 [2 points]\nlines 0 [3 points]\n") << bad;
    scene.display.drawIndexedFaces(false, true, 3, 12, triangles);
    EXPECT_EQ(scene.fx.named("mesh")[0].indices.size(), 3u) << bad;
    scene.display.drawPoints();
    EXPECT_EQ(scene.fx.named("points")[0].points.size(), 5u) << bad;
  }
  // A point far out changes nothing about the other triangles.
  const Vec3f far[] = {{0, 0, 0}, {40, 0, 0}, {0, 10, 0}, {1e30f, 0, 0}};
  const uint16_t near[] = {0, 1, 2};
  scene.fx.calls.clear();
  scene.display.setPointArrays(4, far, nullptr, nullptr, nullptr);
  scene.display.drawIndexedFaces(false, true, 3, 3, near);
  const auto meshes = scene.fx.named("mesh");
  ASSERT_EQ(meshes.size(), 1u);
  for (const Vec3d& p : meshes[0].points) EXPECT_LE(p.x, 20.001);

  scene.fx.calls.clear();
  const Vec3d one[] = {{1, 1, 0}};
  for (size_t n = 0; n < 2; ++n) {
    scene.display.loadThinned({n, one});
    scene.display.drawPolyline(0);
    EXPECT_TRUE(scene.fx.calls.empty());
    scene.display.drawPoints();
    EXPECT_EQ(scene.fx.named("points").size(), n);
  }
}

TEST(Roads, ASteadyFrameTakesNoMemory) {
  // Counts what a frame takes without the recording.
  struct Silent : RecordingFx {
    void setTransformPoints(bool) override {}
    void mesh(const MeshView&) override {}
    void lines(const LineSet&) override {}
    void points(const PointArray&, const uint8_t*) override {}
  } silent;
  Scene scene;
  scene.context.fx = &silent;
  const Definition pieces{rectangle(-30, -30, 0, 0), rectangle(0, 0, 30, 30), rectangle(-30, 0, 0, 30)};
  PlaneSet* chain = compileClip(pieces.host(), scene.pool);
  const Vec3f square[] = {{-40, -40, 0}, {40, -40, 0}, {40, 40, 0}, {-40, 40, 0}};
  const uint16_t quad[] = {0, 1, 2, 3};
  const auto frame = [&] {
    scene.display.buildPaintClip(chain);
    for (int element = 0; element < 10; ++element) {
      scene.display.loadMeshVertices(4, square, square, nullptr, nullptr);
      scene.display.drawIndexedFaces(true, true, 4, 4, quad);
      scene.display.drawPolyline(0);
      scene.display.drawPoints();
    }
  };
  frame();
  frame();
  allocations = 0;
  frame();
  EXPECT_EQ(allocations.load(), 0u);
}
