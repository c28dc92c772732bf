#version 460
// The mean of four places around a pixel, the farther away the more it differs from its neighbours.
#include "device/shaders/common.glsl"

layout(binding = 6) uniform sampler2D picture;
layout(binding = 7) uniform sampler2D measures;

layout(location = 0) out vec4 outColour;

vec4 at(vec2 place) {
  const vec2 corner = view.viewport.xy;
  return texture(picture, clamp(place, corner + 0.5, corner + view.viewport.zw - 0.5) / textureSize(picture, 0));
}

void main() {
  const float w = 0.5 * texelFetch(measures, ivec2(gl_FragCoord.xy), 0).r;
  if (w == 0) discard;
  const vec2 p = gl_FragCoord.xy;
  outColour = (at(p + vec2(-w, -w)) + at(p + vec2(w, -w)) + at(p + vec2(-w, w)) + at(p + vec2(w, w))) / 4;
}
