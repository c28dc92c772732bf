#include "d3d9/d3d9_glib.h"

#include "tests/d3d11/both.h"

namespace {

class Forward : public Both {
 protected:
  std::unique_ptr<RDGlibD3D> make(device::Turns& on) override { return createD3D9Glib(on); }
  void SetUp() override {
    std::vector<gpu::Adapter> found = gpu::adapters(true);
    if (found.empty()) GTEST_SKIP() << "no driver is installed";
    found[0].level = 9;  // one target
    weak = gpu::Device::create(found[0]);
    ASSERT_TRUE(weak);
    start(weak.get());
  }
  void TearDown() override { Both::TearDown(), device_.reset(); }
  // Two faces over each other.
  void paint() {
    begin();
    const uint16_t corners[] = {0, 1, 2, 3};
    for (const float at : {20.0f, 40.0f}) {
      const float colour[] = {at / 40, 0, 1, 1};
      Look look;
      std::copy_n(colour, 4, look.colour);
      set([&](RDGlib& glib) { glib.setLook(look); });
      const float z = -at / 100;
      const Vec3f p[] = {{at, at, z}, {at + 50, at, z}, {at + 50, at + 30, z}, {at, at + 30, z}};
      faces({.kind = FaceKind::Quads, .indexCount = 4, .indices = corners, .vertexCount = 4, .positions = p});
    }
    device_->endFrame();
  }

  std::unique_ptr<gpu::Device> weak;
};

TEST_F(Forward, NeedsOneTarget) {
  paint();
  EXPECT_TRUE(samePicture(kelvor.picture(), devicePicture()));
}

TEST_F(Forward, IsNotMadeWithoutAShader) {
  for (const char* name : {"lit.vert", "surface.frag", "light.frag", "screen.vert"}) {
    weak->fail(gpu::Call::Shader, 0, name);
    EXPECT_FALSE(createD3D9Glib(*turns_)) << name;
  }
  EXPECT_TRUE(createD3D9Glib(*turns_));
}

TEST_F(Forward, LosesWhatHasNoMemoryAndNoMore) {
  paint();
  const Picture whole = devicePicture();
  weak->fail(gpu::Call::Memory, 1);
  paint();
  EXPECT_NE(devicePicture().pixels, whole.pixels);
  paint();
  EXPECT_EQ(devicePicture().pixels, whole.pixels);
  EXPECT_EQ(weak->loss(), gpu::Loss::None);
}

}  // namespace
