#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <functional>
#include <utility>

#include "tests/display/definition.h"
#include "tests/fx/texcoords/mapped_scene.h"

namespace {

// As many points in each direction, and two triangles in each cell.
struct Net {
  const int32_t columns;
  std::vector<double> points, up, uvs;
  std::vector<int32_t> triangles;

  explicit Net(int32_t n) : columns(n) {
    for (int32_t a = 1; a < n * (n - 1); ++a)
      if (a % n) triangles.insert(triangles.end(), {a, a + 1, a + n + 1, a, a + n + 1, a + n});
  }
  void add(RDElement* e, bool fast) const {
    const double* const uv = uvs.empty() ? nullptr : uvs.data();
    if (!fast) return rd_addQuadMesh(e, columns, columns * columns, points.data(), up.data(), uv);
    const int32_t* const t = triangles.data();
    rd_addIndexPolys(e, 3, int32_t(triangles.size()), t, t, uv ? t : nullptr, points.data(), up.data(), uv, nullptr);
  }
};

// A square of 80 x 80 whose texture coordinates run from `first` over `range`.
struct Square : Net {
  Square(double first, double range) : Net(5) {
    for (int32_t i = 0; i < columns * columns; ++i) {
      const int32_t x = i % columns, y = i / columns;
      points.insert(points.end(), {10.0 + 20 * x, 10.0 + 20 * y, 0});
      up.insert(up.end(), {0, 0, 1});
      uvs.insert(uvs.end(), {first + range * x / 4, first + range * y / 4});
    }
  }
};

// A texture of 80 units covers the square once, whatever its coordinates are; by them it is another picture.
TEST(MeshTexture, HasTheSizeOfTheWorldWhereItsMappingSaysSo) {
  const double scale[] = {1 / 80.0, 0, 0, 0, 1 / 80.0, 0};
  for (const bool fast : {false, true}) {
    MappedScene scene(100, 100), other(100, 100);
    const uint32_t world = scene.material({.worldSize = true, .uv = scale}), plain = scene.material({});
    const Square square(2, 3);
    scene.element(scene.symbology(world), [&](RDElement* open) { square.add(open, fast); });
    const Picture first = scene.paint();

    for (const int at : {20, 50, 80}) {
      EXPECT_NEAR(first.at(at, 50) >> 16, (at - 10) * 255 / 80, 6) << "along u";
      EXPECT_NEAR(first.at(50, at) >> 8 & 255, (at - 10) * 255 / 80, 6) << "along v";
    }
    EXPECT_TRUE(samePicture(scene.paint(), first)) << "painted again";
    const Square unit(0, 1);
    other.element(other.symbology(plain), [&](RDElement* open) { unit.add(open, fast); });
    EXPECT_LE(other.paint().differences(first, 6), 100u);
  }
}

// Fast meshes come in pieces, here one with hills and one without.
TEST(MeshTexture, RunsOnOverALargeMesh) {
  for (const auto& [heights, part] : {std::pair{1.0, 1.0}, {5.0, 1.0}, {1.0, 1e-5}}) {
    Net net(191);
    for (int32_t i = 0; i < 191 * 191; ++i) {
      const double x = i % 191 / 190.0, y = i / 191 / 190.0, z = y < 0.5 ? 0 : std::sin(40 * x) * std::sin(40 * y);
      net.points.insert(net.points.end(), {10 + 80 * x, 10 + 80 * y, z});
      net.up.insert(net.up.end(), {0, 0, 1}), net.uvs.insert(net.uvs.end(), {part * x, part * y});
    }
    const double scale[] = {1 / 50.0, 0, 0, 0, 1 / 50.0, 0}, root[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, heights, 0};
    Picture pictures[2];
    for (const bool fast : {false, true}) {
      MappedScene scene(100, 100);
      rd_defineRootTransform(scene.view, root);
      scene.element(scene.symbology(scene.material({.worldSize = true, .uv = scale})),
                    [&](RDElement* e) { net.add(e, fast); });
      pictures[fast] = scene.paint();
    }
    EXPECT_LT(pictures[1].differences(pictures[0], 6), 10u) << heights << ' ' << part;
  }
}

// A hill stands on the last of its pieces alone.
TEST(MeshTexture, LiesOnAllPiecesOfACurvedMeshAlike) {
  Net net(191);
  for (int32_t i = 0; i < 191 * 191; ++i) {
    const double x = i % 191 / 1.9, y = i / 191 / 1.9, slope = std::max(y - 90, 0.0) / 10;
    const Vec3d up = normalized(Vec3d{0, -slope, 1});
    net.points.insert(net.points.end(), {x, y, 5 * slope * slope}), net.up.insert(net.up.end(), {up.x, up.y, up.z});
  }
  const double uv[] = {0.05, 0, 0, 0, 0.05, 0};
  const Definition left{{{-1, 0, 0, -50}}};
  MappedScene scene(100, 100);
  rd_defineTransClip(scene.view, 1, 0, nullptr, 0, left.host()), rd_pushTransClip(scene.view, 1);
  for (const bool clipped : {true, false}) {
    scene.element(scene.symbology(scene.material({.kind = MappingKind::FacePlane, .uv = uv})),
                  [&](RDElement* e) { net.add(e, true); });
    // Each triangle shows the first part of the texture.
    const Picture picture = scene.paint();
    const int width = clipped ? 49 : 100;
    for (int i = 0; i < 100 * width; ++i) ASSERT_LT(picture.at(i % width, i / width) >> 16, 40u) << i << clipped;
    rd_popTransClip(scene.view);
  }
}

// As coordinates are that a host takes from those of its country.
TEST(MeshTexture, IsAsSharpFarFromItsOrigin) {
  const double plain[] = {1, 0, 0, 0, 1, 0}, halved[] = {0.5, 0, 0, 0, 0.5, 0};
  for (const double* uv : {plain, halved})
    for (const bool fast : {false, true}) {
      Picture pictures[2];
      for (const bool far : {false, true}) {
        MappedScene scene(100, 100);
        const Square square(far ? 2600000.25 : 0.25, 3);
        scene.element(scene.symbology(scene.material({.uv = uv})), [&](RDElement* e) { square.add(e, fast); });
        pictures[far] = scene.paint();
      }
      EXPECT_TRUE(samePicture(pictures[0], pictures[1], 2)) << fast << uv[0];
    }
}

// Faces without coordinates, whatever they were added as, under a clip, a transform and in a mirror.
TEST(MeshTexture, LiesOnAreasAsOnShapes) {
  const double gable[] = {10, 10, 0, 90, 10, 0, 90, 55, 0, 50, 90, 0, 10, 55, 0}, up[] = {0, 0, 1};
  const int32_t none[] = {-1, -1, -1, -1, -1}, each[] = {0, 1, 2, 3, 4}, zero[5] = {};
  const uint32_t corners[] = {0, 0, 0, 1, 0, 2, 0, 3, 0, 4}, face[] = {1};
  const struct {
    const char* what;
    std::function<void(RDElement*)> add;
  } meshes[] = {{"polygon", [&](RDElement* e) { rd_addPolys(e, 5, 0, nullptr, 5, gable, nullptr, nullptr, nullptr); }},
                {"solid", [&](RDElement* e) {
                   rd_addFaceTriStrips(e, 0, 0, 5, 5, corners, none, each, each, zero, nullptr, gable, up, nullptr,
                                       face, 0);
                 }}};
  const double stretched[] = {1, 0, 0, 0, 0, 0.6, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},
               mirrored[] = {-1, 0, 0, 100, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}, bricks[] = {0.03, 0, 0, 0, 0.03, 0};
  const Definition right{{{1, 0.2, 0, 40}}};
  for (const bool worldSize : {false, true})
    for (const double* placement : {static_cast<const double*>(nullptr), stretched, mirrored})
      for (const bool ofElement : {false, true})
        for (const bool clipped : {false, true}) {
          const auto paint = [&](const std::function<void(RDElement*)>& add) {
            MappedScene scene(100, 100);
            rd_defineTransClip(scene.view, 1, 0, ofElement ? nullptr : placement, 0, clipped ? right.host() : nullptr);
            rd_pushTransClip(scene.view, 1);
            RDElement* const e = rd_beginElement(scene.cache, 1, ofElement ? placement : nullptr);
            rd_setElemMatSymb(
                e, scene.symbology(scene.material({.worldSize = worldSize, .uv = worldSize ? bricks : nullptr})));
            add(e);
            rd_endElement(e), rd_assignElementToView(scene.view, e, 0);
            return scene.paint();
          };
          const Picture shape = paint([&](RDElement* e) { rd_addShape(e, 5, gable, 1); });
          EXPECT_LT(shape.count(0xFFFFFF), 9000u);
          for (const auto& mesh : meshes)
            EXPECT_LT(paint(mesh.add).differences(shape, 4), 60u)
                << mesh.what << (worldSize ? " in world size" : "") << (placement == stretched ? ", stretched" : "")
                << (placement == mirrored ? ", mirrored" : "") << ofElement << clipped;
        }
}

// Also where it narrows and is bent, as on ground: a net has it in each of its cells.
TEST(MeshTexture, RunsFromCornerToCornerOfAQuad) {
  const double corners[] = {10, 10, 0, 90, 10, 0, 30, 80, 5, 70, 80, 0};
  const int32_t quad[] = {1, 2, 4, 3, 0};
  const Definition right{{{1, 0, 0, 12}}};
  const std::function<void(RDElement*)> meshes[] = {
      [&](RDElement* e) { rd_addPolys(e, 4, 4, quad, 4, corners, nullptr, nullptr, nullptr); },
      [&](RDElement* e) { rd_addPolys(e, 0, 5, quad, 4, corners, nullptr, nullptr, nullptr); },
      [&](RDElement* e) { rd_addQuadMesh(e, 2, 4, corners, nullptr, nullptr); }};
  for (const auto& mesh : meshes)
    for (const bool clipped : {false, true}) {
      MappedScene scene(100, 100);
      if (clipped) rd_defineTransClip(scene.view, 1, 0, nullptr, 0, right.host()), rd_pushTransClip(scene.view, 1);
      scene.element(scene.symbology(scene.material({})), mesh);
      const Picture seen = scene.paint();
      for (const auto& [x, y, u, v] : {std::array{13, 11, 0, 0}, {31, 78, 0, 1}, {69, 78, 1, 1}}) {
        EXPECT_NEAR(int(seen.at(x, y) >> 16), 255 * u, 20) << x << ", " << y << " mesh " << &mesh - meshes << clipped;
        EXPECT_NEAR(int(seen.at(x, y) >> 8 & 255), 255 * v, 20)
            << x << ", " << y << " mesh " << &mesh - meshes << clipped;
      }
    }
}

// A terrain in the colours of its heights shows the texture of a material as one picture, and not one on each face.
TEST(MeshTexture, RunsOnOverMeshesInColoursOfTheirOwn) {
  const Square square(0, 1);
  const std::vector<float> white(75, 1.0f);
  const double whole[] = {1 / 80.0, 0, 0, 0, 1 / 80.0, 0};
  const Definition right{{{1, 0, 0, 12}}};
  for (const bool worldSize : {false, true})
    for (const bool clipped : {false, true}) {
      MappedScene scene(100, 100);
      if (clipped) rd_defineTransClip(scene.view, 1, 0, nullptr, 0, right.host()), rd_pushTransClip(scene.view, 1);
      const uint32_t material = scene.material({.worldSize = worldSize, .uv = whole});
      scene.element(scene.symbology(material), [&](RDElement* e) {
        const int32_t* t = square.triangles.data();
        rd_addIlluminatedTriMesh(e, int32_t(square.triangles.size()), t, t, nullptr, square.points.data(), white.data(),
                                 nullptr, 0);
      });
      const Picture seen = scene.paint();
      for (const int at : {20, 50, 80}) {
        EXPECT_NEAR(int(seen.at(at, 40) >> 16), (at - 10) * 255 / 80, 6) << worldSize << clipped;
        EXPECT_NEAR(int(seen.at(40, at) >> 8 & 255), (at - 10) * 255 / 80, 6) << worldSize << clipped;
      }
    }
}

// Of a gradient, which does not repeat, nothing but the mean colour would be left.
TEST(MeshTexture, ShowsAllOfAGradientOnAMeshInColoursOfItsOwn) {
  const uint32_t stops[] = {0x0000FF, 0xFF0000};
  const double corners[] = {10, 10, 0, 90, 10, 0, 90, 90, 0, 10, 90, 0};
  const int32_t halves[] = {1, 2, 3, 1, 3, 4};
  const std::vector<float> white(12, 1.0f);
  MappedScene scene(100, 100);
  RDGradientFill* const across = rd_defineGradientFill(0, 0, 1, 2, stops, nullptr, nullptr, nullptr);
  scene.element(rd_defineFullMatSymb(0, 0, 1, 0, 0, 0, 0, across, 0, 0), [&](RDElement* e) {
    rd_addIlluminatedTriMesh(e, 6, halves, halves, nullptr, corners, white.data(), nullptr, 0);
  });
  const Picture seen = scene.paint();
  EXPECT_GT(seen.at(14, 50) >> 16, 200u);
  EXPECT_GT(seen.at(86, 50) & 255, 200u);
}

// Also where so many cells are cut into batches.
TEST(MeshTexture, LiesOnEachCellOfALargeNet) {
  constexpr int32_t columns = 41;
  Net net(columns);
  for (int32_t i = 0; i < columns * columns; ++i) {
    const double x = 4.0 * (i % columns) - 80, y = 4.0 * (i / columns) - 80;
    net.points.insert(net.points.end(), {125 + 0.95 * x - 0.3 * y, 125 + 0.3 * x + 0.95 * y, 0});
    net.up.insert(net.up.end(), {0, 0, 1});
  }
  const auto paint = [&](const std::function<void(RDElement*)>& add) {
    MappedScene scene(250, 250);
    scene.element(scene.symbology(scene.material({})), add);
    return scene.paint();
  };
  const Picture rows = paint([&](RDElement* e) {
    for (int32_t i = 0; i + 1 < columns; ++i)
      rd_addQuadMesh(e, columns, 2 * columns, &net.points[3 * columns * i], nullptr, nullptr);
  });
  const std::function<void(RDElement*)> wholes[] = {
      [&](RDElement* e) { rd_addQuadMesh(e, columns, columns * columns, net.points.data(), nullptr, nullptr); },
      [&](RDElement* e) { net.add(e, true); }};
  for (const auto& add : wholes) EXPECT_LT(paint(add).differences(rows, 60), 10u) << &add - wholes;
}

// It has a texture of its own, which no material changes.
TEST(MeshTexture, OfIlluminatedMeshesLiesOnTheirColours) {
  const Square square(0, 1);
  const std::vector<float> white(75, 1.0f);
  MappedScene scene(100, 100);
  const int32_t* t = square.triangles.data();
  scene.element(rd_defineMatSymb(0, 0x123456, 1, 0), [&](RDElement* e) {
    rd_addIlluminatedTriMesh(e, int32_t(square.triangles.size()), t, t, t, square.points.data(), white.data(),
                             square.uvs.data(), 1);
  });
  const Picture picture = scene.paint();
  for (const int at : {20, 50, 80}) EXPECT_NEAR(picture.at(at, 50) >> 16, (at - 10) * 255 / 80, 6);
}

}  // namespace
