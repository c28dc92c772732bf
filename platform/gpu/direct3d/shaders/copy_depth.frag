#version 460
layout(std140, binding = 0) uniform From { ivec2 way; } from;
layout(binding = 6) uniform sampler2D depths;
void main() { gl_FragDepth = texelFetch(depths, ivec2(gl_FragCoord.xy) + from.way, 0).r; }
