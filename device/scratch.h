// Textures that all windows of one size share on a device: they serve the back end that has it, and go with the last
// window. Other sizes have their own, for all targets of a draw must be alike.
#pragma once

#include <array>
#include <initializer_list>

#include "platform/gpu/gpu.h"

class DeviceScratch {
 public:
  enum Use : uint8_t {
    // Of a layer of the deferred back end, for each pixel what the merge needs to light it.
    Type,     // kind and projection, material; 0 outside of layers
    Normals,  // x and y
    Owns,     // colours of vertices and texels
    Shadows,  // a bit for each light that does not reach the pixel: slices of 32 lights

    Volumes,     // counts of shadow volumes beside a copy of the depth
    SeenDepth,   // a copy of the depth, for lines that ask where they are seen
    SeenLimits,  // for each square of the picture, as screen::findSeenLimits makes them
    Painted,     // the depths of lines that the picture has, for the edges of glass
    Picture,     // a copy of the colours

    // Of the forward back end, in finer levels than those of a picture, for many lights may be weak.
    OneLight,    // what is lit by a light that casts shadows
    LightSum,    // by all of them
    WholeDepth,  // a copy of the depth, while one light has its own
    Uses
  };

  // Makes those that are missing, or have too few slices; new ones hold zeros. Without the memory for all of them they
  // stay as they are, and the answer is false.
  bool grow(gpu::Device& device, std::initializer_list<Use> uses, int32_t width, int32_t height, int32_t slices = 1);
  // For one who has the device.
  gpu::Texture* on(const gpu::Device&, Use use) const { return textures_[use].get(); }

 private:
  std::array<gpu::TextureRef, Uses> textures_;
};

// A target that holds zeros; null without the memory for it.
gpu::TextureRef makeEmpty(gpu::Device& device, const gpu::TextureInfo& info);
