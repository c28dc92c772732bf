// What the pictures of a back end can hold.
#pragma once

#include <cstdint>

struct RDDeviceCaps {
  int32_t colorBits = 24;
  float depthUnit2 = 0x1p-22f;
  float depthUnit256 = 0x1p-15f;
};
