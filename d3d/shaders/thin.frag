#version 460
#extension GL_GOOGLE_include_directive : require
// The pixels that kelvor/raster/line.h steps over.
#include "d3d/shaders/common.glsl"
#include "d3d/shaders/line.glsl"
#include "d3d/shaders/thin.glsl"
layout(location = 0) flat in int index;
layout(location = 1) noperspective in vec4 colour;
layout(location = 0) out vec4 outColour;
layout(location = 1) out uvec2 outNoFace;  // where the line hides one

void main() {
  const Thin w = lines[index];
  const ivec2 pixel = ivec2(gl_FragCoord.xy);
  const bool flat_ = (w.flags & AlongX) != 0, back = (w.flags & Back) != 0;
  const int u = flat_ ? pixel.x : pixel.y, v = flat_ ? pixel.y : pixel.x, k = back ? w.along - u : u - w.along;
  const int n = int(w.flags >> 16), turn = (w.flags & Up) != 0 ? -1 : 1;
  if (k < 0 || k >= n) discard;
  const uint bit = (w.phase + uint(k)) / w.scale % w.bits;
  if ((w.pattern >> (w.bits - 1u - bit) & 1u) == 0) discard;

  float weight = 1, middle, rise;
  if ((w.flags & Smooth) != 0) {
    middle = w.m + float(k) * w.dm, rise = w.dm;
    const int cell = int(floor(middle));
    const float part = middle - float(cell);
    if (v != cell && v != cell + 1) discard;
    weight = weightOf(int((v == cell ? 1 - part : part) * 255), w.flags);
  } else {
    const uint gone = w.error + uint(k) * w.slope;
    const int row = w.across + turn * int(gone / w.full);
    if (v != row) discard;
    middle = float(row) + float(turn) * (float(gone % w.full) / float(w.full) - 0.5);
    rise = float(turn) * float(w.slope) / float(w.full);
  }
  if (asksMiddle) {
    const vec2 at = vec2(u, middle), way = vec2(back ? -1 : 1, rise);
    const bool seen = isSeen(vec3(flat_ ? at : at.yx, w.z + float(k) * w.dz), vec3(flat_ ? way : way.yx, w.dz),
                             float(k), float(n - 1 - k));
    if (seen == showsHidden) discard;
  }
  outColour = weighted(colour, weight, w.flags);
  outNoFace = uvec2(0);
}
