#version 460
#extension GL_GOOGLE_include_directive : require
// A segment of a thin line: a face that holds its pixels.
#include "d3d/shaders/common.glsl"
#include "d3d/shaders/line.glsl"
#include "d3d/shaders/thin.glsl"
layout(location = 0) flat out int outIndex;
layout(location = 1) noperspective out vec4 outColour;

void main() {
  outIndex = gl_VertexIndex / 6;
  const Thin w = lines[outIndex];
  const int corner = cornerOf(gl_VertexIndex);
  const float n = float(w.flags >> 16), k = corner > 1 ? n - 0.5 : -0.5, turn = (w.flags & Up) != 0 ? -1 : 1;
  const bool isSmooth = (w.flags & Smooth) != 0;
  const float u = float(w.along) + ((w.flags & Back) != 0 ? -k : k);
  const float middle =
      isSmooth ? w.m + k * w.dm : float(w.across) + turn * ((float(w.error) + k * float(w.slope)) / float(w.full) - 0.5);
  const float v = middle + (corner == 1 || corner == 2 ? 1 : -1) * (isSmooth ? 1.05 : 0.55);
  gl_Position = onScreen(((w.flags & AlongX) != 0 ? vec2(u, v) : vec2(v, u)) + 0.5, w.z + k * w.dz);
  outColour = mix(colourOf(w.from), colourOf(w.to), n > 1 ? k / (n - 1) : 0);
}
