// Textures as the shaders of both back ends read them.
#pragma once

#include "base/vec.h"
#include "draw/look.h"
#include "platform/gpu/gpu.h"

struct TextureRecord;

namespace device {

// As texture.glsl has it.
struct TextureConstants {
  float alpha = 0, grey = 0, oneInk = 0, whiteToBlack = 0, linear = 0, lastLevel = 0, mostSamples = 1;
  Vec2f inside;
  bool operator==(const TextureConstants&) const = default;
};
struct TextureColours {
  float ground[4] = {}, ink[4] = {};
  bool operator==(const TextureColours&) const = default;
};

// How a texture is read, taken when it is drawn with: its record may be changed afterwards.
struct Reading {
  TextureRecord* texture = nullptr;
  gpu::Sampler sampler;
  bool recoloured = false;
  TextureConstants constants;
  TextureColours colours;
  bool operator==(const Reading&) const = default;
};
Reading readingOf(const Look& look);

}  // namespace device
