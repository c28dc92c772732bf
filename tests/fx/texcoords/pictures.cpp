// Solids under each kind of mapping.
#include <gtest/gtest.h>

#include "tests/fx/texcoords/mapped_scene.h"

namespace {

TEST(Sheet, all) {
  const uint32_t kinds[] = {0, 2, 4, 8, 16, 32, 64, 128};
  Picture sheet;
  sheet.width = 8 * 160, sheet.height = 8 * 160;
  sheet.pixels.resize(size_t(sheet.width) * sheet.height);
  for (int row = 0; row < 8; ++row) {
    for (int column = 0; column < 8; ++column) {
      MappedScene scene(160, 160);
      const bool world = row % 2;
      const Vec3d c{20, 30, 10};
      Mapping m{kinds[column], world, c, world ? Vec3d{1, 1, 1} : Vec3d{2, 2, 2}};
      const int what = row / 2;
      if (what == 0) scene.add(sphere(c, 1), m);
      if (what == 1) scene.add(cylinder(c + Vec3d{0, 0, -1}, 0.8, 2), m);
      if (what == 2) scene.add(box(c + Vec3d{-0.8, -0.8, -0.8}, {1.6, 1.6, 1.6}), m);
      if (what == 3) scene.add(sphere(c, 1, 24, 0.02), m);
      scene.look(c, {3, what == 3 ? 0.2 : -0.8, what == 3 ? -2.0 : 2}, 2.9);
      const Picture p = scene.paint();
      for (int y = 0; y < 160; ++y)
        std::copy_n(&p.pixels[size_t(y) * 160], 160, &sheet.pixels[size_t(row * 160 + y) * sheet.width + column * 160]);
    }
  }
  sheet.writePng("/tmp/tc_sheet.png");
}

}  // namespace
