// Whatever meshes take from their cache they give back.
#include <gtest/gtest.h>
#include <malloc.h>

#include <vector>

#include "tests/fx/texcoords/mapped_scene.h"
#include "tests/geometry/meshes/strip_input.h"

namespace {

TEST(MeshStorage, IsGivenBackWithTheElement) {
  constexpr int32_t side = 40;
  std::vector<double> points, uvs;
  std::vector<float> colours;
  std::vector<int32_t> corners;
  for (int32_t i = 0; i < side * side; ++i) {
    points.insert(points.end(), {double(i % side), double(i / side), double(i % 7)});
    uvs.insert(uvs.end(), {i * 0.1, i * 0.2});
    colours.insert(colours.end(), {i % 3 * 0.9f, 0, 0});
    corners.push_back(1 + i * 7 % (side * side));
  }
  const StripInput strips({0, 0, 0, 9, 0, 0, 9, 9, 0, 0, 9, 0, 4, 4, 9}, {{0, 1, 2, 3}, {0, 4, 1}, {1, 4, 2}},
                          {5, 6, 7});
  const auto n = int32_t(corners.size());

  // In world size, for which meshes keep more.
  MappedScene view;
  const RDMatSymb* symbology = view.symbology(view.material({.worldSize = true}));
  const auto round = [&] {
    RDElement* e = view.element(symbology, [&](RDElement* open) {
      rd_addQuadMesh(open, side, n, points.data(), nullptr, uvs.data());
      rd_addIndexPolys(open, 3, n, corners.data(), corners.data(), corners.data(), points.data(), points.data(),
                       uvs.data(), colours.data());
      rd_addIlluminatedTriMesh(open, n, corners.data(), corners.data(), corners.data(), points.data(), colours.data(),
                               uvs.data(), 1);
      strips.add(open);
    });
    rd_expandElement(e, nullptr);
    strips.add(e);
    rd_endElement(e);
    view.paint();
    rd_removeElementIDFromView(view.view, view.nextId - 1, nullptr);
    rd_deleteElement(e);
  };
  for (int i = 0; i < 5; ++i) round();
  const size_t before = mallinfo2().uordblks;
  for (int i = 0; i < 100; ++i) round();
  EXPECT_LT(mallinfo2().uordblks, before + 10000);
}

}  // namespace
