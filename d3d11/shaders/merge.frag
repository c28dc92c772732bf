#version 460
#extension GL_GOOGLE_include_directive : require
// Lights what was drawn in a layer, but for pixels that no light changes: those lie in the picture already.
#include "device/shaders/common.glsl"
const bool shadowed = (variant & 2u) != 0;

layout(binding = 6) uniform sampler2D depths;
layout(binding = 7) uniform usampler2D types;
layout(binding = 8) uniform sampler2D normals;
layout(binding = 9) uniform sampler2D owns;
#include "d3d11/shaders/shadows.glsl"

layout(location = 0) out vec4 outColour;

void main() {
  const ivec2 p = ivec2(gl_FragCoord.xy);
  const uvec2 type = texelFetch(types, p, 0).xy;
  const bool lit = (type.x & 7u) == Lit, shaded = shadowed && (type.x & 7u) == Shaded;
  if (!lit && !shaded) discard;
  const vec2 at = (gl_FragCoord.xy - view.viewport.xy) / view.viewport.zw * vec2(2, -2) + vec2(-1, 1);
  const vec4 place = entry(type.x >> 9) * vec4(at, texelFetch(depths, p, 0).r, 1);
  if (!lit) {
    outColour = texelFetch(owns, p, 0);
    outColour.rgb *= notHidden(place.xyz / place.w);
    return;
  }
  const vec2 xy = texelFetch(normals, p, 0).xy;
  const float z = sqrt(max(1 - dot(xy, xy), 0));
  const bool coloured = (type.x & Coloured) != 0, textured = (type.x & Textured) != 0;
  const vec4 own = coloured || textured ? texelFetch(owns, p, 0) : vec4(1);
  const vec4 texel = !textured ? vec4(1) : coloured ? vec4(own.aaa, 1) : own;
  const vec3 colour = coloured && textured ? own.rgb / own.a : own.rgb;
  outColour = shine(type.y, coloured, colour, texel, place.xyz / place.w, vec3(xy, (type.x & 256u) != 0 ? -z : z));
}
