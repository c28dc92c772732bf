// The lights that do not reach a pixel, and the light of the others. Include common.glsl first, and say whether something
// lies in shadows: `shadowed`.
layout(binding = 11) uniform sampler2DArray shadows;  // a bit for each light

bool isHidden(int light) {
  if (!shadowed) return false;
  const int casts = int(light >= 0), number = light * casts;
  const vec4 bits = texelFetch(shadows, ivec3(gl_FragCoord.xy, number >> 5), 0);
  return (uint(bits[number >> 3 & 3] * 255 + 0.5) >> (number & 7) & uint(casts)) != 0;
}
#include "device/shaders/light.glsl"

// How much remains of what has its colour without light: each light that casts shadows has an equal part in it, where it
// shines as strongly as the brightest one.
float notHidden(vec3 place) {
  float hidden = 0;
  for (uint i = 0;; ++i) {
    const mat4 light = lightAt(i);
    vec3 l;
    const float strength = dot(light[0].rgb, luminance) * reaching(light, place, l);
    hidden += float(isHidden(int(light[3].x))) * min(strength / max(lights.all[2].y, 1e-9), 1);
    if (light[3].y == 0) break;
  }
  return 1 - hidden / (lights.all[3].x + 1);
}
