// The views that draws name. No device is needed.
#include "device/views.h"

#include <gtest/gtest.h>

#include "draw/render_state.h"

namespace {

struct ViewsOfAFrame : testing::Test {
  ViewsOfAFrame() {
    for (int i = 0; i < 4; ++i) state.projection[i][i] = 1;
    views.begin(state);
  }
  Vec2f seenAt(const Vec3f& point) { return device::onScreen(views.now().view, {&point, 1})[0]; }

  RDRenderState state;
  device::Table table;
  device::Views views{table};
};

TEST_F(ViewsOfAFrame, KeepTheirNumbers) {
  views.setViewport({0, 0, 640, 480}, {});
  const uint32_t scene = views.number();
  views.setLayer(2);
  const uint32_t layer = views.number();
  EXPECT_NE(layer, scene);
  EXPECT_GT(views[layer].view.depth[2], views[scene].view.depth[2]) << "it lies before the scene";
  views.setLayer(0);
  EXPECT_EQ(views.number(), scene);
}

TEST_F(ViewsOfAFrame, ShowTheSameWhereDevicesGetAPart) {
  const Vec2<int32_t> picture{640, 480};
  const gpu::Area large{-20000, -300, 41000, 1000};
  views.setViewport(large, {});
  const Vec2f whole = seenAt({0, 0, 0});
  views.setViewport(large, picture);
  EXPECT_EQ(views.viewport(), (gpu::Area{0, 0, 640, 480}));
  EXPECT_NEAR(seenAt({0, 0, 0}).x, whole.x, 0.01f);
  EXPECT_NEAR(seenAt({0, 0, 0}).y, whole.y, 0.01f);
}

}  // namespace
