#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d/shaders/common.glsl"
layout(location = 0) in vec3 position;
void main() {
  gl_Position = view.projection * vec4(position, 1);
  gl_Position.z *= 1 - exp2(-21);  // what casts a shadow must not lie in it by a rounding
}
