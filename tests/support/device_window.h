// A window that the software driver's device paints, and what goes wrong with that device.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

#include "platform/gpu/gpu.h"
#include "tests/support/bound_view.h"

class DeviceWindow : public testing::Test {
 protected:
  // The kind of device is that of RD_D3DVERSION.
  void SetUp() override {
    if (gpu::adapters(true).empty()) GTEST_SKIP() << "no driver is installed";
    setenv("RD_SWDEVICE", "1", 1);
    gpu::onCreate([this](gpu::Device& made) { device = &made, ++devices; });
    bound.emplace(96, 64);
    ASSERT_NE(rd_isContextAccelerated(bound->view), 0);
  }
  void TearDown() override { gpu::onCreate({}); }

  // A filled rectangle at a height.
  RDElement* rectangle(BoundView& in, uint32_t colour, double x, double y, double w, double h, double z = 0) {
    const double corners[] = {x, y, z, x + w, y, z, x + w, y + h, z, x, y + h, z};
    return in.element(rd_defineMatSymb(colour, colour, 1, 0), [&](RDElement* e) { rd_addShape(e, 4, corners, 1); });
  }

  gpu::Device* device = nullptr;  // the last one
  int devices = 0;
  std::optional<BoundView> bound;
};
