// What of points, lines and meshes is left under clips of all kinds.
#include <algorithm>
#include <map>
#include <numeric>
#include <set>

#include "resources/symbology.h"
#include "tests/display/scene.h"

namespace {

const Definition lShape{{{{1, 0, 0, -30}, {-1, 0, 0, -10}, {0, 1, 0, -30}, {0, -1, 0, 0, true}}},
                        {{{1, 0, 0, -30}, {-1, 0, 0, 5}, {0, 1, 0, 0, true}, {0, -1, 0, -30}}}};

// All but a rectangle: four sides and four corners, which are open.
const Definition outside{
    {{-1, 0, 0, 20}, {0, 1, 0, -15}, {0, -1, 0, -15}}, {{1, 0, 0, 20}, {0, 1, 0, -15}, {0, -1, 0, -15}},
    {{0, -1, 0, 15}, {1, 0, 0, -20}, {-1, 0, 0, -20}}, {{0, 1, 0, 15}, {1, 0, 0, -20}, {-1, 0, 0, -20}},
    {{-1, 0, 0, 20, true}, {0, -1, 0, 15, true}},      {{1, 0, 0, 20, true}, {0, -1, 0, 15, true}},
    {{-1, 0, 0, 20, true}, {0, 1, 0, 15, true}},       {{1, 0, 0, 20, true}, {0, 1, 0, 15, true}}};

// A square with a notch from above, in three pieces.
const Definition notched{{{1, 0, 0, -35}, {-1, 0, 0, -35}, {0, 1, 0, -35}, {0, -1, 0, 0, true}},
                         {{1, 0, 0, -35}, {-2, -1, 0, 10}, {0, 1, 0, 0, true}, {0, -1, 0, -35}},
                         {{-1, 0, 0, -35}, {2, -1, 0, 10}, {0, 1, 0, 0, true}, {0, -1, 0, -35}}};

// Pieces that overlap, upright and in space.
const Definition bars{rectangle(-35, -10, 20, 12), rectangle(-12, -30, 10, 30), rectangle(5, -20, 30, 25)};
const Definition wedges{{{0.3, 0.1, 1, -10}, {-1, 0.4, 0.1, -25}, {1, 0, 0, -30}},
                        {{0, 0.5, -1, -12}, {0.6, -0.8, 0, -15}, {0, 1, 0.2, -30}},
                        {{-0.2, 0.1, 1, -20}, {0, -1, 0, -5}, {1, 0.5, 0, -8}}};

// Normals of any length.
const Definition tilted{{{3, 1, 2, -40}, {-1, 0.5, 1, -20}, {0, -2, 1, -50}, {0.1, 0.2, -1, -12}}};
const Definition halfSpace{{{0.2, 0.1, 1, -3}}};

Definition ballOf(int planes) {
  Definition::Piece piece;
  for (int i = 0; i < planes; ++i) {  // evenly spread directions
    const double z = 1 - (2 * i + 1.0) / planes, r = std::sqrt(1 - z * z), angle = i * 2.399963;
    piece.push_back({r * std::cos(angle), r * std::sin(angle), z, -25});
  }
  return {piece};
}
const Definition ball = ballOf(300);

// Its planes are rounded to floats, so that they nearly meet at the tip.
Definition spireOf(int planes) {
  Definition::Piece piece;
  for (int i = 0; i < planes; ++i) {
    const Vec3d normal{std::cos(i * 6.2831853 / planes), std::sin(i * 6.2831853 / planes), -0.5};
    piece.push_back({float(normal.x), float(normal.y), normal.z, float(dot(normal, {3, -5, 30}))});
  }
  return {piece};
}
const Definition spire = spireOf(20);

struct Case {
  const char* name;
  std::vector<const Definition*> clips;
  bool upright;  // planes along z
};
const Case cases[] = {{"L-shape", {&lShape}, true},
                      {"outside of a rectangle", {&outside}, true},
                      {"notch", {&notched}, true},
                      {"overlapping", {&bars}, true},
                      {"overlapping in space", {&wedges}, false},
                      {"overlapping, nested", {&bars, &notched}, true},
                      {"tilted planes", {&tilted}, false},
                      {"half-space", {&halfSpace}, false},
                      {"ball", {&ball}, false},
                      {"spire", {&spire}, false},
                      {"nested", {&lShape, &outside}, true},
                      {"nested and tilted", {&notched, &tilted, &outside}, false},
                      {"the same clip twice", {&lShape, &lShape}, true}};

void apply(Scene& scene, const Case& c) {
  if (c.clips.size() == 1) scene.clip({c.clips[0]});
  if (c.clips.size() == 2) scene.clip({c.clips[0], c.clips[1]});
  if (c.clips.size() == 3) scene.clip({c.clips[0], c.clips[1], c.clips[2]});
}

double depthIn(const Case& c, const Vec3d& p) {
  double least = INFINITY;
  for (const Definition* clip : c.clips) least = std::min(least, clip->depth(p));
  return least;
}

const Scene::Kind kinds[] = {Scene::Parallel, Scene::Perspective, Scene::Flat};

// Runs f for every clip in every view that it makes sense in.
template <class F>
void forAll(F f) {
  for (const Case& c : cases) {
    for (const Scene::Kind kind : kinds) {
      if (kind == Scene::Flat && !c.upright) continue;
      for (const bool turn : {false, true}) {
        if (turn && kind == Scene::Flat) continue;
        SCOPED_TRACE(testing::Message() << c.name << ", view " << kind << (turn ? ", turned" : ""));
        Scene scene(kind);
        if (turn) {
          const Mat3d rows = turned(0.7, 0.4);
          scene.look(rows, kind == Scene::Perspective ? transposed(rows) * Vec3d{0, 0, 100} : Vec3d());
        }
        apply(scene, c);
        f(scene, c);
      }
    }
  }
}

bool isInView(const Scene& scene, const Vec3f& p) {
  const ViewDefinition& def = scene.view.def;
  const float scale = def.perspective ? -p.z / def.distance : 1;
  return -p.z >= def.near && -p.z <= def.far && std::abs(p.x) <= 50 * scale && std::abs(p.y) <= 50 * scale;
}

}  // namespace

TEST(Clipping, PointsStayThatAreInsideTheDefinition) {
  Dice dice;
  forAll([&](Scene& scene, const Case& c) {
    std::vector<Vec3d> points;
    std::vector<uint8_t> colours;
    std::vector<Vec3f> expected;
    while (points.size() < 3000u * unsigned(dice.rounds)) {
      const Vec3d p{dice(-45, 45), dice(-45, 45), scene.view.view2d ? 0 : dice(-45, 45)};
      const Vec3f inView = to<float>(scene.toView(p));
      const double depth = depthIn(c, p);
      if (std::abs(depth) < 1e-3 || !isInView(scene, inView)) continue;
      points.push_back(p);
      for (int i = 0; i < 3; ++i) colours.push_back(uint8_t(points.size() % 251));
      if (depth > 0) expected.push_back(inView);
    }
    scene.display.load({points.size(), points.data()}, colours.data());
    scene.display.drawPoints();
    const auto calls = scene.fx.named("points");
    ASSERT_EQ(calls.size(), 1u);
    ASSERT_EQ(calls[0].points.size(), expected.size()) << "seed " << dice.seed;
    size_t original = 0;
    for (size_t i = 0; i < expected.size(); ++i) {
      ASSERT_EQ(to<float>(calls[0].points[i]), expected[i]);
      while (to<float>(scene.toView(points[original])) != expected[i]) ++original;
      ASSERT_EQ(calls[0].colours[i].x, float((original + 1) % 251));
    }
  });
}

TEST(Clipping, NarrowPiecesStayInDeepViews) {
  for (const double tilt : {0.0, 1e-5}) {
    const Definition strip{{{1, 0, tilt, -0.5}, {-1, 0, 0, -0.5}}};
    Scene scene;
    scene.view.def.near = -1e10f;
    scene.view.def.far = 1e10f;
    scene.clip({&strip});
    const Vec3f points[] = {{-1, 0, 0}, {0, 0, 0}, {1, 0, 0}};
    scene.display.setPointArrays(3, points, nullptr, nullptr, nullptr);
    scene.display.drawPoints();
    const auto calls = scene.fx.named("points");
    ASSERT_EQ(calls.size(), 1u) << tilt;
    EXPECT_EQ(calls[0].points, std::vector<Vec3d>{Vec3d()}) << tilt;
  }
}

// A height field in view coordinates, so that each x, y lies in one triangle; colours and normals follow the position.
TEST(Clipping, MeshesKeepExactlyTheirVisiblePartWithItsAttributes) {
  Dice dice;
  forAll([&](Scene& scene, const Case& c) {
    constexpr int cells = 12;
    constexpr float step = 80.0f / cells, middle = 0;
    const float base = scene.view.def.perspective ? -100 : middle;
    const auto height = [&](float x, float y) {
      return scene.view.view2d ? 0 : base + 6 * std::sin(x / 9) + 5 * std::cos(y / 7);
    };
    std::vector<size_t> number((cells + 1) * (cells + 1));  // neighbours have unrelated numbers
    std::iota(number.begin(), number.end(), 0);
    std::shuffle(number.begin(), number.end(), dice.engine);
    std::vector<Vec3f> positions(number.size()), colours(number.size());
    for (int i = 0; i <= cells; ++i) {
      for (int j = 0; j <= cells; ++j) {
        const float x = -40 + float(i) * step, y = -40 + float(j) * step;
        Vec3f& p = positions[number[size_t(i * (cells + 1) + j)]];
        p = {x, y, height(x, y)};
        colours[number[size_t(i * (cells + 1) + j)]] = p;
      }
    }
    std::vector<uint16_t> triangles, quads;
    for (int i = 0; i < cells; ++i) {
      for (int j = 0; j < cells; ++j) {
        const auto at = [&](int di, int dj) { return uint16_t(number[size_t((i + di) * (cells + 1) + j + dj)]); };
        if (j % 2)
          quads.insert(quads.end(), {at(0, 0), at(1, 0), at(1, 1), at(0, 1)});
        else
          triangles.insert(triangles.end(), {at(0, 0), at(1, 0), at(1, 1), at(0, 0), at(1, 1), at(0, 1)});
      }
    }
    const TriFaceGroup groups[] = {
        {TriFaceGroup::Triangles, uint16_t(triangles.size()), triangles.data(), 0, uint32_t(positions.size() - 1)},
        {TriFaceGroup::Quads, uint16_t(quads.size()), quads.data(), 0, uint32_t(positions.size() - 1)}};
    scene.display.setPointArrays(positions.size(), positions.data(), colours.data(), colours.data(), nullptr);
    scene.display.drawPolygons(false, true, 2, groups);

    const auto meshes = scene.fx.named("mesh");
    ASSERT_EQ(meshes.size(), 1u);
    const RecordingFx::Call& mesh = meshes[0];
    for (size_t i = 0; i < mesh.points.size(); ++i) {
      const Vec3f p = to<float>(mesh.points[i]);
      ASSERT_LT(length(mesh.colours[i] - p), 1e-4f);
      ASSERT_LT(length(normalized(mesh.normals[i]) - normalized(p)), 1e-3f);
    }
    const Mat3d toWorld = transposed(scene.context.placement.rotationD);
    for (int n = 0; n < 4000 * dice.rounds; ++n) {
      const double x = dice(-40, 40), y = dice(-40, 40);
      int covered = 0;
      double z = 0;
      for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const Vec3d &p = mesh.points[mesh.indices[i]], &q = mesh.points[mesh.indices[i + 1]],
                    &r = mesh.points[mesh.indices[i + 2]];
        const auto side = [&](const Vec3d& a, const Vec3d& b) { return cross(b - a, Vec3d{x, y, 0} - a).z; };
        const double u = side(q, r), v = side(r, p), w = side(p, q);
        ASSERT_GE(u + v + w, -1e-3) << "turned round";
        if (u <= 0 || v <= 0 || w <= 0) continue;
        ++covered;
        z = (u * p.z + v * q.z + w * r.z) / (u + v + w);
      }
      // The field is flat between its points; z on a clipped triangle is that of the whole one.
      const auto cell = [&](double t) { return std::floor((t + 40) / step); };
      const double x0 = -40 + cell(x) * step, y0 = -40 + cell(y) * step, fx = (x - x0) / step, fy = (y - y0) / step;
      const auto h = [&](int i, int j) { return double(height(float(x0 + i * step), float(y0 + j * step))); };
      const double expectedZ = fx > fy ? h(0, 0) + fx * (h(1, 0) - h(0, 0)) + fy * (h(1, 1) - h(1, 0))
                                       : h(0, 0) + fy * (h(0, 1) - h(0, 0)) + fx * (h(1, 1) - h(0, 1));
      const Vec3d world = toWorld * (Vec3d{x, y, expectedZ} - scene.context.placement.translation);
      const double depth = depthIn(c, world);
      if (std::abs(depth) < 1e-3) continue;
      ASSERT_EQ(covered, depth > 0) << x << ' ' << y << " depth " << depth << ", seed " << dice.seed;
      if (covered) { ASSERT_NEAR(z, expectedZ, 1e-3); }
    }
  });
}

// Triangles of a closed surface share the very corners that a cut makes, so nothing shines through between them.
TEST(Clipping, NeighboursAreCutAtTheSamePoints) {
  Dice dice;
  for (int round = 0; round < 200 * dice.rounds; ++round) {
    Scene scene;
    Definition::Piece piece;
    for (int i = 0; i < 5; ++i) piece.push_back({dice(-1, 1), dice(-1, 1), dice(-1, 1), dice(-20, -5)});
    const Definition clip{piece};
    scene.clip({&clip});
    // An octahedron with split faces.
    std::vector<Vec3f> corners = {{30, 0, 0}, {-30, 0, 0}, {0, 30, 0}, {0, -30, 0}, {0, 0, 30}, {0, 0, -30}};
    std::vector<std::array<size_t, 3>> faces;
    for (const size_t x : {0, 1})
      for (const size_t y : {2, 3})
        for (const size_t z : {4, 5}) faces.push_back((x + y + z) % 2 ? std::array{x, y, z} : std::array{x, z, y});
    for (int split = 0; split < 2; ++split) {
      std::map<std::pair<size_t, size_t>, size_t> middles;
      const auto middle = [&](size_t a, size_t b) {
        const auto [place, isNew] = middles.insert({std::minmax(a, b), corners.size()});
        if (isNew) corners.push_back((corners[a] + corners[b]) * float(dice(0.5, 0.6)));
        return place->second;
      };
      std::vector<std::array<size_t, 3>> smaller;
      for (const auto& [a, b, d] : faces) {
        const size_t ab = middle(a, b), bd = middle(b, d), da = middle(d, a);
        smaller.insert(smaller.end(), {{a, ab, da}, {ab, b, bd}, {da, bd, d}, {ab, bd, da}});
      }
      faces = smaller;
    }
    // Each face has copies of its own, for normals of its own.
    std::vector<uint16_t> indices(3 * faces.size());
    std::iota(indices.begin(), indices.end(), uint16_t(0));
    std::shuffle(indices.begin(), indices.end(), dice.engine);
    std::vector<Vec3f> positions(indices.size());
    for (size_t i = 0; i < indices.size(); ++i) positions[indices[i]] = corners[faces[i / 3][i % 3]];
    scene.display.setPointArrays(positions.size(), positions.data(), nullptr, nullptr, nullptr);
    scene.display.drawIndexedFaces(false, true, 3, indices.size(), indices.data());
    for (const auto& mesh : scene.fx.named("mesh")) {
      using Place = std::array<double, 3>;
      std::set<std::pair<Place, Place>> edges;
      const auto place = [&](size_t i) {
        const Vec3d& p = mesh.points[mesh.indices[i]];
        return Place{p.x, p.y, p.z};
      };
      for (size_t i = 0; i < mesh.indices.size(); i += 3)
        for (size_t k = 0; k < 3; ++k) edges.insert({place(i + k), place(i + (k + 1) % 3)});
      for (const auto& [a, b] : edges) {
        if (a == b || edges.count({b, a})) continue;
        const Vec3d half{(a[0] + b[0]) / 2, (a[1] + b[1]) / 2, (a[2] + b[2]) / 2};
        ASSERT_LT(std::abs(clip.depth(half)), 1e-3) << "an open edge inside the clip, seed " << dice.seed;
      }
    }
  }
}

TEST(Clipping, LinesAreCutAtTheBoundaryAndGoOnThroughTheirPieces) {
  Dice dice;
  forAll([&](Scene& scene, const Case& c) {
    for (int round = 0; round < 50 * dice.rounds; ++round) {
      std::vector<Vec3d> points;
      for (int i = 0; i < 6; ++i)
        points.push_back({dice(-35, 35), dice(-35, 35), scene.view.view2d ? 0 : dice(-30, 30)});
      scene.fx.calls.clear();
      scene.display.load({points.size(), points.data()});
      scene.display.drawPolyline(0);
      const auto runs = scene.fx.named("lines");
      for (size_t i = 0; i + 1 < points.size(); ++i) {
        for (int k = 0; k < 40; ++k) {
          const Vec3d p = points[i] + (points[i + 1] - points[i]) * dice(0.01, 0.99), seen = scene.toView(p);
          const Vec3d direction = normalized(scene.toView(points[i + 1]) - scene.toView(points[i]));
          const double depth = depthIn(c, p);
          if (std::abs(depth) < 1.5 || !isInView(scene, to<float>(seen))) continue;
          size_t hits = 0;
          for (const auto& run : runs) {
            for (size_t s = 0; s + 1 < run.points.size(); ++s) {
              const Vec3d a = run.points[s], along = run.points[s + 1] - a;
              const double t = dot(seen - a, along) / dot(along, along);
              hits +=
                  t > 0 && t < 1 && length(a + along * t - seen) < 1e-3 && dot(normalized(along), direction) > 1 - 1e-8;
            }
          }
          ASSERT_EQ(hits, depth > 0) << "depth " << depth << ", seed " << dice.seed;
        }
      }
      if (runs.empty()) { ASSERT_TRUE(scene.fx.calls.empty()); }
    }
  });
}

TEST(Clipping, WideEdgesStayWhoseMiddleLiesBesideTheView) {
  Scene scene;
  const Definition half{{{-1, 0, 0, -20}}};
  scene.clip({&half});
  MatSymb symbology;
  scene.context.symbology = &symbology;
  const Vec3f points[] = {{-30, -52, 0}, {40, -52, 0}};
  uint16_t pair[] = {0, 1};
  const TriFaceGroup group{TriFaceGroup::Pairs, 2, pair, 0, 1};
  for (const int width : {1, 7}) {
    symbology.width = decltype(symbology.width)(width);
    scene.fx.calls.clear();
    scene.display.setPointArrays(2, points, nullptr, nullptr, nullptr);
    scene.display.drawPolygons(true, false, 1, &group);
    EXPECT_EQ(scene.fx.named("mesh").size(), width > 1 ? 1u : 0u);
  }
}

TEST(Clipping, WhatLiesInASharedPlaneIsDrawnOnce) {
  // Two boxes, one on the other; a floor and a line lie between them.
  const Definition boxes{
      {{1, 0, 0, -20}, {-1, 0, 0, -20}, {0, 1, 0, -20}, {0, -1, 0, -20}, {0, 0, 1, 0, true}, {0, 0, -1, -10}},
      {{1, 0, 0, -20}, {-1, 0, 0, -20}, {0, 1, 0, -20}, {0, -1, 0, -20}, {0, 0, -1, 0, true}, {0, 0, 1, -10}}};
  Scene scene;
  scene.clip({&boxes});
  const Vec3f floor[] = {{-30, -10, 0}, {30, -10, 0}, {30, 10, 0}, {-30, 10, 0}};
  const uint16_t quad[] = {0, 1, 2, 3};
  scene.display.setPointArrays(4, floor, nullptr, nullptr, nullptr);
  scene.display.drawIndexedFaces(false, true, 4, 4, quad);
  scene.display.drawPolyline(0);
  const auto mesh = scene.fx.named("mesh");
  ASSERT_EQ(mesh.size(), 1u);
  double area = 0;
  for (size_t i = 0; i < mesh[0].indices.size(); i += 3) {
    const Vec3d a = mesh[0].points[mesh[0].indices[i]];
    area += length(cross(mesh[0].points[mesh[0].indices[i + 1]] - a, mesh[0].points[mesh[0].indices[i + 2]] - a)) / 2;
  }
  EXPECT_NEAR(area, 40 * 20, 1e-3);
  ASSERT_EQ(scene.fx.named("lines").size(), 2u);
  EXPECT_EQ(scene.fx.named("lines")[0].points, (std::vector<Vec3d>{{-20, -10, 0}, {20, -10, 0}}));
}

// Looking down into a house whose upper floor is cut off, one sees the rooms, and from those above their floor.
TEST(Clipping, WhatLiesInASharedPlaneStaysWhereOnePieceEndsUnlessItCoversItsElement) {
  const uint16_t quad[] = {0, 1, 2, 3};
  for (const auto& [kind, z] : {std::pair(Scene::Parallel, 0.0f), std::pair(Scene::Perspective, -100.0f)})
    for (const double up : {20, 1, -1, -20}) {
      const float height = std::abs(up) > 1 ? 20 : 0;
      const Vec3f floor[] = {{-30, -10, z}, {30, -10, z}, {30, 10, z}, {-30, 10, z}};
      const Definition half{{{0, 0, up, 0, true}}, {{0, 0, -up, 0, true}, {1, 0, 0, 5}}};
      ElementRecord element;
      element.rangeMin = {-30, -10, -height}, element.rangeMax = {30, 10, height};
      Scene scene(kind);
      scene.context.element = &element;
      scene.clip({&half});
      scene.display.setPointArrays(4, floor, nullptr, nullptr, nullptr);
      scene.display.drawIndexedFaces(false, true, 4, 4, quad);
      double area = 0;
      for (const auto& mesh : scene.fx.named("mesh"))
        for (size_t i = 0; i < mesh.indices.size(); i += 3) {
          const Vec3d a = mesh.points[mesh.indices[i]];
          area += length(cross(mesh.points[mesh.indices[i + 1]] - a, mesh.points[mesh.indices[i + 2]] - a)) / 2;
        }
      EXPECT_NEAR(area, (height > 0 && up < 0 ? 25 : 60) * 20, 1e-3) << kind << " " << height << " " << up;
    }
}

TEST(Clipping, WhatLiesInASharedPlaneIsNotCutUpWherePiecesAreApart) {
  constexpr size_t rows = 8;
  Definition walls;  // of bricks, each row shifted, on both sides of the floor
  for (const double up : {1, -1})
    for (size_t i = 0; i < rows * rows; ++i) {
      const double x = 4 * double(i % rows) + 0.4 * double(i / rows) - 18, y = 4 * double(i / rows) - 16;
      Definition::Piece brick = rectangle(x, y, x + 4, y + 4);
      brick.push_back({0, 0, up, 0, true});
      walls.add(brick);
    }
  Scene scene;
  scene.clip({&walls});
  const Vec3f floor[] = {{-40, -40, 0}, {120, -40, 0}, {-40, 120, 0}};
  const uint16_t triangle[] = {0, 1, 2};
  scene.display.setPointArrays(3, floor, nullptr, nullptr, nullptr);
  scene.display.drawIndexedFaces(false, true, 3, 3, triangle);
  size_t indices = 0;
  for (const auto& mesh : scene.fx.named("mesh")) indices += mesh.indices.size();
  EXPECT_EQ(indices, 6 * rows * rows);
}

// Glass is painted several times, with its edges and without, where the depths are the same.
TEST(Clipping, FacesAreCutUpAlikeWithEdgesAndWithout) {
  const Vec3f roof[] = {{-20, -25, 0}, {25, -25, 0}, {25, 25, 20}, {-20, 25, 20}};
  const uint16_t quad[] = {0, 1, 2, 3};
  std::vector<Vec3d> corners[2];
  for (const bool edges : {false, true}) {
    Scene scene;
    scene.clip({&lShape});
    scene.display.setPointArrays(4, roof, nullptr, nullptr, nullptr);
    scene.display.drawIndexedFaces(edges, true, 4, 4, quad);
    for (const auto& mesh : scene.fx.named("mesh"))
      for (const auto i : mesh.indices) corners[edges].push_back(mesh.points[i]);
  }
  ASSERT_FALSE(corners[0].empty());
  corners[1].resize(corners[0].size());  // edges come after the faces
  EXPECT_EQ(corners[0], corners[1]);
}

TEST(Clipping, SmallFacesAreCutInDeepViews) {
  Scene scene;
  scene.view.def.far = 2e6;
  const Definition half{{{-1, 0, 0, 0}}};
  scene.clip({&half});
  const Vec3f face[] = {{-0.05f, 0, -1e6}, {0.05f, 0, -1e6}, {0, 0.05f, -1e6}};
  const uint16_t triangle[] = {0, 1, 2};
  scene.display.setPointArrays(3, face, nullptr, nullptr, nullptr);
  scene.display.drawIndexedFaces(false, true, 3, 3, triangle);
  const auto meshes = scene.fx.named("mesh");
  ASSERT_EQ(meshes.size(), 1u);
  for (const Vec3d& p : meshes[0].points) EXPECT_LE(p.x, 1e-6);
}
