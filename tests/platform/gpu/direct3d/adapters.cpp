/*
 * Feeds isSoftware made-up descriptions: vendor 0x1414 with device 0x8C is software with or
 * without the flag, and without it a change of either number makes a card.
 */
#include "platform/gpu/direct3d/adapters.h"

#include <gtest/gtest.h>

namespace gpu {
namespace {

TEST(Adapters, OfWindowsThatDrawOnTheProcessorAreSoftwareWhateverTheySay) {
  const auto software = [](UINT vendor, UINT device, UINT flags) {
    DXGI_ADAPTER_DESC1 adapter{};
    adapter.VendorId = vendor, adapter.DeviceId = device, adapter.Flags = flags;
    return isSoftware(adapter);
  };
  EXPECT_TRUE(software(0x1414, 0x8C, DXGI_ADAPTER_FLAG_SOFTWARE));
  EXPECT_TRUE(software(0x1414, 0x8C, 0)) << "in place of a driver";
  EXPECT_FALSE(software(0x1414, 0x8D, 0)) << "a card of another machine";
  // The device number alone decides nothing.
  EXPECT_FALSE(software(0x10DE, 0x8C, 0));
}

}  // namespace
}  // namespace gpu
