#version 460
#extension GL_GOOGLE_include_directive : require
// Depths as if all lay in the scene: shadows fall from layer to layer.
#include "device/shaders/common.glsl"
layout(binding = 6) uniform sampler2D depths;
void main() { gl_FragDepth = inScene(texelFetch(depths, ivec2(gl_FragCoord.xy), 0).r); }
