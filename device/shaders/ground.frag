#version 460
// Another colour where the picture has that of its ground.
layout(std140, binding = 1) uniform Change { vec4 from, to; } change;
layout(binding = 6) uniform sampler2D picture;
layout(location = 0) out vec4 outColour;
void main() {
  const vec3 away = texelFetch(picture, ivec2(gl_FragCoord.xy), 0).rgb - change.from.rgb;
  if (any(greaterThan(abs(away), vec3(0.5 / 255)))) discard;
  outColour = change.to;
}
