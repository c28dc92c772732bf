#version 460
#extension GL_GOOGLE_include_directive : require
// A point: a pixel or a disc.
#include "d3d/shaders/common.glsl"
#include "d3d/shaders/line.glsl"
struct Disc {  // LineRecords::Disc of d3d/lines.h
  float x, y, z, size;
  uint flags, colour;
};
layout(std430, binding = 5) readonly buffer Discs { Disc discs[]; };
layout(location = 0) flat out uint outFlags;
layout(location = 1) flat out vec4 outColour;
layout(location = 2) noperspective out vec2 outPlace;  // from the middle
layout(location = 3) flat out float outSize;

void main() {
  const Disc d = discs[gl_VertexIndex / 6];
  const int c = cornerOf(gl_VertexIndex);
  const vec2 corner = vec2(c == 1 || c == 2, c > 1) * d.size;
  gl_Position = onScreen(vec2(d.x, d.y) + corner, d.z);
  outFlags = d.flags, outColour = colourOf(d.colour), outPlace = corner - d.size * 0.5, outSize = d.size;
}
