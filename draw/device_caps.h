// What a back end can do; the values are those of Kelvor.
#pragma once

#include <cstdint>

struct RDDeviceCaps {
  uint16_t vendorBits = 16;
  uint16_t interfaceLevel = 1;
  int32_t featureLevel = 0;
  int32_t shaderModel = 0;
  int32_t adapter = 0;
  int32_t deviceLevel = 0;
  int32_t colorBits = 24;
  int32_t alphaBits = 8;
  int32_t depthBits = 32;
  int32_t stencilBits = 8;
  int32_t occlusionQuery = 0;
  int32_t scissorTest = 1;
  int32_t uvwSupport = 1;
  int32_t colorMask = 1;
  int32_t hasDevice = 0;
  int32_t pixelShaders = 0;
  int32_t direct3d11 = 0;
  int32_t transformLevel = 1;
  int32_t hardwareTransform = 1;
  int32_t maxLights = 0x7FFFFFFF;
  int32_t clipPlanes = 0x7FFFFFFF;
  int32_t maxTextureWidth = 0x7FFFFFFF;
  int32_t maxTextureHeight = 0x7FFFFFFF;
  int32_t reversedDepth = 0;  // 1: the far plane has depth 0
  double depthUnit = 0x1p-23;
  float depthUnit2 = 0x1p-22f;
  float depthUnit256 = 0x1p-15f;
};
