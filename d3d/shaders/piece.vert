#version 460
#extension GL_GOOGLE_include_directive : require
#include "d3d/shaders/common.glsl"
#include "d3d/shaders/line.glsl"
#include "d3d/shaders/piece.glsl"
layout(location = 0) flat out int outIndex;
layout(location = 1) noperspective out vec4 outColour;
layout(location = 2) noperspective out vec2 outPlace;  // along the pattern, across the line

void main() {
  outIndex = gl_VertexIndex / 6;
  const int c = cornerOf(gl_VertexIndex);
  // A face has the pixels on its left and upper sides, whole numbers as they are.
  const vec2 at = vec2(pieces[outIndex].x[c], pieces[outIndex].y[c]) + (0.5 - 1.0 / 256);
  gl_Position = onScreen(at, pieces[outIndex].z[c]);
  outColour = colourOf(c < 2 ? pieces[outIndex].from : pieces[outIndex].to);
  outPlace = vec2(pieces[outIndex].u[c], float(pieces[outIndex].flags >> (8 + c) & 1u));
}
