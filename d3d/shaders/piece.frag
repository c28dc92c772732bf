#version 460
#extension GL_GOOGLE_include_directive : require
// How much of a pixel a wide line covers: kelvor/raster/coverage.h.
#include "d3d/shaders/common.glsl"
#include "d3d/shaders/line.glsl"
#include "d3d/shaders/piece.glsl"
layout(location = 0) flat in int index;
layout(location = 1) noperspective in vec4 colour;
layout(location = 2) noperspective in vec2 place;
layout(location = 0) out vec4 outColour;
layout(location = 1) out uvec2 outNoFace;  // where the line hides one

void main() {
  const uint pattern = pieces[index].pattern, flags = pieces[index].flags;
  const float width = pieces[index].width;
  const bool isSmooth = (flags & Smooth) != 0;
  float weight = 1;
  if (pattern != 0) {
    const int at = min(int(256 * fract(place.x)), 255), bit = at >> 3, k = at & 7;
    const bool on = (pattern << bit >> 31) != 0, next = (pattern << ((bit + 1) & 31) >> 31) != 0;
    const float rise = k == 0 ? 0 : weightOf(255 * k / 8, flags), fall = k == 0 ? 1 : weightOf(255 * (8 - k) / 8, flags);
    weight = on == next || !isSmooth ? float(on) : on ? fall : rise;
  }
  const float inside = min(place.y, 1 - place.y) * width;
  if (isSmooth && width >= 1 && inside < 1) weight *= weightOf(clamp(int(inside * 255), 0, 255), flags);
  if (weight <= 0) discard;
  if (asksMiddle) {  // at the foot of the pixel on the line's middle
    const vec3 from = vec3(pieces[index].middle[0], pieces[index].middle[1], pieces[index].middle[2]);
    const vec3 way = vec3(pieces[index].middle[3], pieces[index].middle[4], pieces[index].middle[5]) - from;
    const float pixels = max(abs(way.x), abs(way.y)), square = dot(way.xy, way.xy);
    const float t = square > 0 ? clamp(dot(gl_FragCoord.xy - 0.5 - from.xy, way.xy) / square, 0, 1) : 0;
    const bool seen = (flags & Joint) != 0 ? isSeenAt(from) || isSeenAt(from + way)
                                           : isSeen(from + way * t, way / max(pixels, 1e-6), pixels * t, pixels * (1 - t));
    if (seen == showsHidden) discard;
  }
  outColour = vec4(colour.rgb, colour.a * weight);
  outNoFace = uvec2(0);
}
