// The same faces painted by Kelvor and by a device back end, here the deferred one.
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "d3d11/d3d11_glib.h"
#include "device/scratch.h"
#include "tests/kelvor/painter.h"
#include "tests/support/device.h"

class Both : public testing::Test {
 protected:
  void SetUp() override {
    if (!testDevice()) GTEST_SKIP() << "no driver is installed";
    start(testDevice());
  }
  void start(gpu::Device* on) {
    device = on;
    turns_.emplace(*on);
    device_ = make(*turns_);
    ASSERT_TRUE(device_);
    frame.width = kelvor.width, frame.height = kelvor.height;
    const auto texture = [&](gpu::Format format) {
      return device->texture({.format = format, .width = frame.width, .height = frame.height, .target = true});
    };
    frame.colour = texture(gpu::Format::BGRA8), frame.depth = texture(gpu::Format::DepthStencil);
    frame.scratch = std::make_shared<DeviceScratch>();
    ASSERT_TRUE(device_->bind(frame));
    device_->prepare(), foreseen_ = gpu::unforeseenFamilies(*device);
    begin();
  }
  void TearDown() override {
    if (!device) return;
    EXPECT_EQ(gpu::unforeseenFamilies(*device), foreseen_) << "a draw had to wait for its shaders";
  }
  virtual std::unique_ptr<RDGlibD3D> make(device::Turns& on) { return createD3D11Glib(on); }
  // A new frame on white, in the view and state of the painter.
  void begin() {
    kelvor.clear(), kelvor.begin();
    device_->beginFrame(&kelvor.context);
    device_->setViewport(0, 0, frame.width, frame.height);
    const float white[] = {1, 1, 1, 1};
    device_->clear({0, 0, frame.width, frame.height}, 7, white);
  }
  // Calls the same setter of both.
  template <class Set>
  void set(Set change) {
    change(*kelvor.kelvor), change(*device_);
  }
  void faces(const FaceSet& set) {
    const auto* const texCoords = static_cast<const Vec2f*>(set.texData);
    kelvor.kelvor->setConstantNormal(set.constantNormal);
    kelvor.kelvor->setVertexArrays(set.vertexCount, set.positions, set.normals, set.colours, texCoords);
    kelvor.kelvor->drawIndexed(int(set.kind), set.indexCount, set.indices);
    device_->faces(set, false);
  }
  Picture devicePicture() {
    device_->finish();
    Picture p{frame.width, frame.height, std::vector<uint32_t>(size_t(frame.width) * frame.height)};
    EXPECT_TRUE(
        device->read(*frame.colour, {0, 0, frame.width, frame.height}, p.pixels.data(), size_t(frame.width) * 4));
    return p;
  }

  Painter kelvor{128, 96};
  gpu::Device* device = nullptr;
  DeviceFrame frame;
  std::optional<device::Turns> turns_;
  std::unique_ptr<RDGlibD3D> device_;

 private:
  uint64_t foreseen_ = 0;
};
