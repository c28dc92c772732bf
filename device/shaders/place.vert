#version 460
#extension GL_GOOGLE_include_directive : require
// Faces that have nothing but their corners.
#include "device/shaders/common.glsl"
const bool behind = (variant & 1u) != 0;  // a little: what casts a shadow must not lie in it by a rounding
layout(location = 0) in vec3 position;
invariant gl_Position;  // passes find the depths of others
void main() {
  gl_Position = placeOnScreen(position);
  if (behind) gl_Position.z *= 1 - exp2(-21);
}
