// What is known of graphics drivers. One that paints badly is entered here.
#pragma once

#include <cstdint>
#include <string_view>

// Bits of what judgeDriver answers: one of the makers, and what the driver must not be used for.
namespace Driver {
enum : uint16_t {
  NVIDIA = 1,
  AMD = 2,
  Intel = 4,
  Matrox = 8,
  Unknown = 16,
  Microsoft = 32,
  NotDeferred = 64,  // for the back end that lights each pixel
  NotAtAll = 128
};
}

// By the name of the graphics card, and a version such as "8.17.12.7533". `conformant` is what the driver claims.
uint16_t judgeDriver(std::string_view card, std::string_view version, bool conformant = true);
const char* makerOf(uint16_t driver);
