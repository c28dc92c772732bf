#include "draw/rdglib.h"

#include <algorithm>
#include <cstddef>

void RDGlib::init() {
  lineSmoothing = blendingFlag = shaderModel3 = pointShape = 0;
  ownerView = nullptr;
  for (size_t i = 0; i < 256; ++i) byteToUnit[i] = float(i) * 0.003921569f;
}

void RDGlib::ensureBlendOn() {
  if (blendingFlag) return;
  blendingFlag = 1;
  blendOn();
}

void RDGlib::ensureBlendOff() {
  if (!blendingFlag) return;
  blendingFlag = 0;
  blendOff();
}

uint32_t packColor(const float* rgba) {
  const auto byte = [](float c) {
    const float v = c * 255 + 0.5f;
    return v > 0 ? uint32_t(std::min(v, 255.0f)) : 0;
  };
  return byte(rgba[3]) << 24 | byte(rgba[0]) << 16 | byte(rgba[1]) << 8 | byte(rgba[2]);
}
