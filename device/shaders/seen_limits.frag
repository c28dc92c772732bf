#version 460
#extension GL_GOOGLE_include_directive : require
// For each square of a picture the depth behind which no line is seen there.
#include "device/shaders/common.glsl"
layout(std140, binding = 1) uniform Picture { ivec2 pictureSize; };
const ivec4 clipPixels = ivec4(ivec2(0), ivec2(1 << 29));
const vec4 clipSides[] = vec4[](vec4(0), vec4(0), vec4(0), vec4(0));
#include "device/shaders/seen.glsl"
layout(location = 0) out float outLimit;
void main() {
  const ivec2 first = ivec2(gl_FragCoord.xy) * squareSide, end = min(first + squareSide, pictureSize);
  float limit = 1;
  for (int y = first.y; y < end.y; ++y)
    for (int x = first.x; x < end.x; ++x) limit = min(limit, limitAt(ivec2(x, y)));
  outLimit = limit;
}
