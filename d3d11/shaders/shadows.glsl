// The lights that do not reach a pixel, and the light of the others. Include common.glsl first, and say whether something
// lies in shadows: `shadowed`.
layout(binding = 11) uniform sampler2DArray shadows;  // a bit for each light

bool isHidden(int light) {
  if (!shadowed) return false;
  const int casts = int(light >= 0), number = light * casts;
  const vec4 bits = texelFetch(shadows, ivec3(gl_FragCoord.xy, number >> 5), 0);
  return (uint(bits[number >> 3 & 3] * 255 + 0.5) >> (number & 7) & uint(casts)) != 0;
}
#include "d3d/shaders/light.glsl"

// How much remains of what has its colour without light: each light that casts shadows has the same share in it.
float notHidden() {
  int hidden = 0;
  for (int i = 0; i < textureSize(shadows, 0).z; ++i) {
    const ivec4 bits = bitCount(uvec4(texelFetch(shadows, ivec3(gl_FragCoord.xy, i), 0) * 255 + 0.5));
    hidden += bits.x + bits.y + bits.z + bits.w;
  }
  return 1 - float(hidden) / (lights.all[3].x + 1);
}
