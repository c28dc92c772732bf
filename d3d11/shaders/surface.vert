#version 460
#extension GL_GOOGLE_include_directive : require
#include "device/shaders/common.glsl"
layout(location = 0) in vec3 position;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec4 colour;
layout(location = 3) in vec3 texel;
layout(location = 5) in uint material;

layout(location = 0) out vec4 outColour;
layout(location = 1) out vec3 outNormal;
layout(location = 2) out vec3 outTexel;
layout(location = 3) flat out uint outMaterial;
layout(location = 4) out vec3 outPlace;

invariant gl_Position;  // passes find the depths of others

void main() {
  gl_Position = placeOnScreen(position);
  outColour = colour;
  outNormal = normal;
  outTexel = texel;
  outMaterial = material;
  outPlace = position;
}
