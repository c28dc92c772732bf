#version 460
#extension GL_GOOGLE_include_directive : require
// The weights of kelvor/raster/point.cpp.
#include "d3d/shaders/common.glsl"
#include "d3d/shaders/line.glsl"
layout(location = 0) flat in uint flags;
layout(location = 1) flat in vec4 colour;
layout(location = 2) noperspective in vec2 place;
layout(location = 3) flat in float size;
layout(location = 0) out vec4 outColour;
layout(location = 1) out uvec2 outNoFace;  // where the line hides one

void main() {
  float weight = 1;
  if (size > 1) {
    const float v = 1 - (length(place) - ((size - 1) * 0.5 - 0.33));
    weight = (flags & Hard) != 0 ? float(v > 0.25) : v > 1 ? 1 : v > 0 ? weightOf(int(255 * v), flags) : 0;
    if (weight <= 0) discard;
  }
  outColour = weighted(colour, weight, flags);
  outNoFace = uvec2(0);
}
