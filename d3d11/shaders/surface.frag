#version 460
#extension GL_GOOGLE_include_directive : require
// Faces: their colour, and for the merge what it needs to light them.
#include "device/shaders/common.glsl"
const bool textured = (variant & 1u) != 0;
const bool atOnce = (variant & 2u) != 0;    // they are lit here, for they cannot wait for the merge
const bool multiply = (variant & 4u) != 0;  // they darken what lies behind
const bool shadowed = (variant & 32u) != 0;
#include "d3d11/shaders/shadows.glsl"
#include "device/shaders/texture.glsl"

layout(location = 0) in vec4 colour;
layout(location = 1) in vec3 normal;
layout(location = 2) in vec3 texel;
layout(location = 3) flat in uint material;
layout(location = 4) in vec3 place;

layout(location = 0) out vec4 outColour;
layout(location = 1) out uvec2 outType;  // kind and projection, material
layout(location = 2) out vec2 outNormal;
layout(location = 3) out vec4 outOwn;

void main() {
  const vec4 t = textured ? texelAt(texel) : vec4(1);
  if (multiply) {  // by texels only a little
    outColour = vec4(textured ? t.rgb * colour.rgb + 0.9 : colour.rgb, 1);
    return;
  }
  uint kind = Unlit;
  outColour = colour * t;
  const uint number = material & NumberMask;  // from 1 on
  if (number != 0) {
    const bool coloured = (material & OwnColours) != 0;
    kind = Lit | (textured ? Textured : 0u) | (coloured ? Coloured : 0u);
    vec3 n = normalize(normal);
    if (gl_FrontFacing != (view.mirrored != 0) && (material & FlatNormal) == 0) n = -n;
    if (atOnce) outColour = shine(number - 1, coloured, colour.rgb, t, place, n);
    outNormal = n.xy;
    // Of both colours the merge gets what they make together, and how bright the texel is.
    const float bright = max(max(t.r, t.g), max(t.b, 1.0 / 255));
    outOwn = !textured ? colour : coloured ? vec4(t.rgb * colour.rgb, bright) : t;
    outType = uvec2(kind | (n.z < 0 ? 256u : 0u) | look.projection << 9, number - 1);
  } else {
    if (material != 0) {
      kind = Shaded;  // by the merge, where it lies in shadows, unless that is over
      if (shadowed) outColour.rgb *= notHidden(place);
    }
    outOwn = outColour;
    outType = uvec2(kind | look.projection << 9, 0);
  }
}
