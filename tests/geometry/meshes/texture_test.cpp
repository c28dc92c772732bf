#include <gtest/gtest.h>

#include "tests/fx/texcoords/mapped_scene.h"

namespace {

// A square of 80 x 80 whose texture coordinates run from `first` over `range`.
struct Square {
  static constexpr int32_t columns = 5;
  std::vector<double> points, up, uvs;
  std::vector<int32_t> triangles;

  Square(double first, double range) {
    for (int32_t i = 0; i < columns * columns; ++i) {
      const int32_t x = i % columns, y = i / columns;
      points.insert(points.end(), {10.0 + 20 * x, 10.0 + 20 * y, 0});
      up.insert(up.end(), {0, 0, 1});
      uvs.insert(uvs.end(), {first + range * x / 4, first + range * y / 4});
      if (const int32_t a = i + 1; x < 4 && y < 4)
        triangles.insert(triangles.end(), {a, a + 1, a + columns + 1, a, a + columns + 1, a + columns});
    }
  }
  void add(RDElement* e, bool fast) const {
    if (!fast) return rd_addQuadMesh(e, columns, columns * columns, points.data(), up.data(), uvs.data());
    const int32_t* t = triangles.data();
    rd_addIndexPolys(e, 3, int32_t(triangles.size()), t, t, t, points.data(), up.data(), uvs.data(), nullptr);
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
  picture.writePng("/tmp/mesh_illuminated.png");
  for (const int at : {20, 50, 80}) EXPECT_NEAR(picture.at(at, 50) >> 16, (at - 10) * 255 / 80, 6);
}

}  // namespace
