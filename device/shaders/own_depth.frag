#version 460
#extension GL_GOOGLE_include_directive : require
// Depths as if all lay in the scene: shadows fall from layer to layer. With variant 1 as they are.
#include "device/shaders/common.glsl"
layout(binding = 6) uniform sampler2D depths;
void main() {
  const float depth = texelFetch(depths, ivec2(gl_FragCoord.xy), 0).r;
  gl_FragDepth = variant == 1 ? depth : inScene(depth);
}
