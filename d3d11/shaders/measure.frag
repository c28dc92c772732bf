#version 460
// How many of the four pairs of opposite neighbours differ from a pixel of a layer, of 1. Variant 1 is glass: beside it
// the layer is empty, where faces have the picture.
#include "device/shaders/common.glsl"

layout(binding = 6) uniform sampler2D depths;
layout(binding = 7) uniform usampler2D types;
layout(binding = 8) uniform sampler2D normals;
layout(binding = 9) uniform sampler2D colours;

layout(location = 0) out float outMeasure;

struct Point {
  vec4 colour;
  vec3 normal;
  float depth;
  bool lit;
};

Point pointAt(ivec2 p) {
  const ivec2 corner = ivec2(view.viewport.xy);
  p = clamp(p, corner, corner + ivec2(view.viewport.zw) - 1);
  const uint type = texelFetch(types, p, 0).x;
  const vec2 xy = texelFetch(normals, p, 0).xy;
  const float z = sqrt(max(1 - dot(xy, xy), 0));
  const vec4 colour = variant == 1 && type == 0 ? vec4(0) : texelFetch(colours, p, 0);
  return Point(colour, vec3(xy, (type & 256u) != 0 ? -z : z), texelFetch(depths, p, 0).r,
               (type & 7u) == 5u);
}

bool isOther(vec4 a, vec4 b) { return any(greaterThanEqual(abs(a - b), vec4(0.015))); }

bool differ(Point p, Point a, Point b) {
  if (p.lit != a.lit || p.lit != b.lit) return true;
  if (!p.lit) return isOther(p.colour, a.colour) || isOther(p.colour, b.colour);
  const float toA = abs(a.depth - p.depth), toB = abs(b.depth - p.depth);
  return max(toA, toB) >= 25 * max(min(toA, toB), 0.0000025) || abs(dot(p.normal, a.normal) - dot(p.normal, b.normal)) >= 0.4;
}

void main() {
  const ivec2 at = ivec2(gl_FragCoord.xy);
  const Point p = pointAt(at);
  const ivec2 pairs[4] = {ivec2(1, 1), ivec2(0, 1), ivec2(-1, 1), ivec2(-1, 0)};
  outMeasure = 0;
  for (int i = 0; i < 4; ++i)
    if (differ(p, pointAt(at - pairs[i]), pointAt(at + pairs[i]))) outMeasure += 0.25;
}
