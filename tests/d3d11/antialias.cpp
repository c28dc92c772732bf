#include <algorithm>

#include "tests/d3d11/both.h"

namespace {

class Antialias : public Both {
 protected:
  // A slanted triangle on white.
  Picture paint(bool soft) {
    const Vec3f corners[] = {{20, 10, -0.5f}, {110, 25, -0.5f}, {55, 85, -0.5f}};
    const uint16_t indices[] = {0, 1, 2};
    device_->setSceneAntialias(soft);
    begin();
    const float blue[] = {0, 0, 1, 1};
    Look look;
    std::copy_n(blue, 4, look.colour);
    set([&](RDGlib& glib) { glib.setLook(look); });
    faces({.kind = FaceKind::Triangles, .indexCount = 3, .indices = indices, .vertexCount = 3, .positions = corners});
    device_->endFrame();
    return devicePicture();
  }
};

TEST_F(Antialias, BordersAreSoftAndAllElseStays) {
  const Picture hard = paint(false), soft = paint(true);
  const uint32_t white = hard.pixels.front(), blue = hard.at(frame.width / 2, frame.height / 2);
  ASSERT_NE(white, blue);
  size_t mixed = 0;
  for (int y = 1; y + 1 < frame.height; ++y)
    for (int x = 1; x + 1 < frame.width; ++x) {
      bool border = false;
      for (int i = 0; i < 9; ++i) border |= hard.at(x + i % 3 - 1, y + i / 3 - 1) != hard.at(x, y);
      if (border)
        mixed += soft.at(x, y) != white && soft.at(x, y) != blue;
      else
        ASSERT_EQ(soft.at(x, y), hard.at(x, y)) << x << ", " << y;
    }
  EXPECT_GT(mixed, 100u);
  device_->endFrame();  // nothing new was drawn
  EXPECT_EQ(devicePicture().pixels, soft.pixels);
  EXPECT_EQ(paint(false).pixels, hard.pixels);
}

}  // namespace
