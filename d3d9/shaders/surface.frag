#version 460
// Faces in the light of their corners.
#include "device/shaders/common.glsl"
const bool textured = (variant & 1u) != 0;
const bool multiply = (variant & 4u) != 0;  // they darken what lies behind

bool isHidden(int light) { return false; }
#include "device/shaders/light.glsl"
#include "device/shaders/texture.glsl"

layout(location = 0) in vec4 frontDull;
layout(location = 1) in vec4 backDull;
layout(location = 2) in vec3 frontShine;
layout(location = 3) in vec3 backShine;
layout(location = 4) in vec3 texel;
layout(location = 5) flat in uint isLit;

layout(location = 0) out vec4 outColour;

void main() {
  const bool front = gl_FrontFacing != (view.mirrored != 0);
  const vec4 t = textured ? texelAt(texel) : vec4(1), dull = front ? frontDull : backDull;
  if (multiply) {  // by texels only a little
    outColour = vec4(textured ? t.rgb * dull.rgb + 0.9 : dull.rgb, 1);
    return;
  }
  outColour = t * dull + vec4(front ? frontShine : backShine, 0);
  outColour.rgb = mix(outColour.rgb, corrected(limited(outColour.rgb)), float(isLit));
}
