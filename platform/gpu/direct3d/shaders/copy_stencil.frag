#version 460
// The pixels whose stencil has a bit.
layout(std140, binding = 0) uniform From { ivec2 way; uint bit; } from;
layout(binding = 6) uniform usampler2D stencils;
void main() {
  if ((texelFetch(stencils, ivec2(gl_FragCoord.xy) + from.way, 0).g & from.bit) == 0) discard;
}
