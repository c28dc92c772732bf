#version 460
#extension GL_GOOGLE_include_directive : require
// Lights what was drawn in a layer. Of faces, only lit pixels: the others lie in the picture already. Glass is laid over
// it whole.
#include "d3d/shaders/common.glsl"
const bool glass = (variant & 1u) != 0, shadowed = (variant & 2u) != 0;

layout(binding = 6) uniform sampler2D depths;
layout(binding = 7) uniform usampler2D types;
layout(binding = 8) uniform sampler2D normals;
layout(binding = 9) uniform sampler2D owns;
layout(binding = 10) uniform sampler2D colours;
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

layout(location = 0) out vec4 outColour;

void main() {
  const ivec2 p = ivec2(gl_FragCoord.xy);
  const uvec2 type = texelFetch(types, p, 0).xy;
  const bool lit = (type.x & 7u) == Lit, shaded = shadowed && (type.x & 7u) == Shaded;
  if (type.x == 0 || (!glass && !lit && !shaded)) discard;
  if (!lit) {
    outColour = glass ? texelFetch(colours, p, 0) : texelFetch(owns, p, 0);
    if (shaded) outColour.rgb *= notHidden();
    return;
  }
  const vec2 xy = texelFetch(normals, p, 0).xy;
  const float z = sqrt(max(1 - dot(xy, xy), 0));
  const vec2 at = (gl_FragCoord.xy - view.viewport.xy) / view.viewport.zw * vec2(2, -2) + vec2(-1, 1);
  const vec4 place = entry(type.x >> 9) * vec4(at, texelFetch(depths, p, 0).r, 1);
  const vec4 own = (type.x & (Coloured | Textured)) != 0 ? texelFetch(owns, p, 0) : vec4(1);
  outColour = shine(type.y, type.x, own, place.xyz / place.w, vec3(xy, (type.x & 256u) != 0 ? -z : z));
}
