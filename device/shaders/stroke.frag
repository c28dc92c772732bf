#version 460
#extension GL_GOOGLE_include_directive : require
// How much of a pixel a stroke covers: the rules of kelvor/raster.
#include "device/shaders/common.glsl"
#include "device/shaders/stroke.glsl"
#include "device/shaders/seen.glsl"
layout(location = 0) flat in uint stroke;
layout(location = 1) in vec4 colour;
layout(location = 2) in vec2 place;
layout(location = 3) flat in uvec4 asked;  // of strokes that are alike: to look it up takes longer
layout(location = 4) flat in uvec4 pattern;
layout(location = 5) flat in uvec4 ends;  // of the middle of a piece, with what `asked` and `pattern` have room for
layout(location = 0) out vec4 outColour;
layout(location = 1) out uvec2 outNoFace;  // where a line hides what shows through

// device::LineTest
const uint test = variant & 7u;
const bool asksMiddle = test >= 1 && test <= 4, showsHidden = test == 2;
const bool asksLines = test == 3 || test == 4, showsBehind = test == 3, middleAlone = test == 5;

const bool asksPainted = variant >= 256;  // glass follows them

// The weight of an edge pixel, from its place on the ramp, 0 to 255. On a light ground dark lines would look too heavy,
// so they rise later.
float weightOf(int at, uint flags) {
  const float t = float(at) / 255;
  return (flags & Whole) != 0 ? float(at > 0) : (flags & Late) != 0 ? 1 - sqrt(1 - t) : sqrt(t);
}

// The weight from which on a pixel takes the depth: half of it is covered, and half of its colour new.
float leastDeep(uint flags) { return max(weightOf(127, flags), 0.5) - exp2(-16); }

// Software drivers go through all kinds of strokes: so this stands once, for all of them.
bool isWanted(Foot foot) {
  const float at = asksLines ? toCovered(foot, foot.halfWidth) : 0;
  // The pixels in which it begins and ends are its own, also where half of them lies beyond.
  const bool isOnLine = at <= foot.after + halfPixel && -at <= foot.before + halfPixel;
  const bool isCovered = asksLines && at <= foot.halfWidth && isOnLine;
  bool isBelow;
  bool seen = isSeen(foot, isCovered || !showsBehind, isCovered, at, isBelow);
  if (asksPainted) seen = seen && !isBehindPainted(foot.place, foot.way, foot.before, foot.after);
  return seen != showsHidden && (!asksLines || isBelow == showsBehind);
}

// The pixels that kelvor/raster/line.h steps over; below 0 where it leaves them out. Of two neighbours `isLesser` is the
// one that is covered less.
float weigh(Thin w, inout bool isLesser, inout Foot foot) {
  const ivec2 pixel = ivec2(gl_FragCoord.xy);
  const bool flat_ = (w.flags & AlongX) != 0, back = (w.flags & Back) != 0;
  const int u = flat_ ? pixel.x : pixel.y, v = flat_ ? pixel.y : pixel.x, k = back ? w.along - u : u - w.along;
  const int n = int(w.flags >> 16), turn = (w.flags & Up) != 0 ? -1 : 1;
  if (k < 0 || k >= n) return -1;
  if (!areSolid) {
    const uint bit = (w.phase + 256u * uint(k)) / w.scale % w.bits;
    if ((w.pattern >> (w.bits - 1u - bit) & 1u) == 0) return -1;
  }

  float weight = 1, middle, rise;
  if ((w.flags & Smooth) != 0) {
    middle = w.m + float(k) * w.dm, rise = w.dm;
    const int cell = int(floor(middle));
    const float part = middle - float(cell);
    if (v != cell && v != cell + 1) return -1;
    weight = weightOf(int((v == cell ? 1 - part : part) * 255), w.flags);
    isLesser = (v == cell) != (part <= 0.5);
  } else {
    const uint gone = w.error + uint(k) * w.slope;
    const int row = w.across + turn * int(gone / w.full);
    if (v != row) return -1;
    middle = float(row) + float(turn) * (float(gone % w.full) / float(w.full) - 0.5);
    if (turn < 0) middle -= exp2(-8);  // in its pixel, also where it leads between two
    rise = float(turn) * float(w.slope) / float(w.full);
  }
  const vec2 at = vec2(u, middle), next = vec2(back ? -1 : 1, rise);
  const float before = float(uint(k));  // the compiler for Direct3D loses it as a number with a sign
  const vec3 p = vec3(flat_ ? at : at.yx, w.z + before * w.dz), way = vec3(flat_ ? next : next.yx, w.dz);
  foot = Foot(p, way, before, float(n - 1 - k), false, p, 0);
  if (middleAlone && v != cellOf(middle)) return -1;
  return weight;
}

// The foot of the pixel on a part of a line: from, to, and the place before that a joint asks. Where it can it lies in the
// middle of a column or row, as the depths of lines do.
Foot footOn(vec3 middle[3], bool isJoint) {
  const vec3 from = middle[0], way = middle[1] - from;
  const int u = abs(way.x) >= abs(way.y) ? 0 : 1;
  const float pixels = abs(way[u]), square = dot(way.xy, way.xy);
  float t = square > 0 ? clamp(dot(gl_FragCoord.xy - 0.5 - from.xy, way.xy) / square, 0, 1) : 0;
  const float first = ceil(min(from[u], middle[1][u])), last = floor(max(from[u], middle[1][u]));
  if (pixels > 0 && first <= last) t = (clamp(floor(from[u] + way[u] * t + 0.5), first, last) - from[u]) / way[u];
  return Foot(from + way * t, way / max(pixels, 1), pixels * t, pixels * (1 - t), isJoint, middle[2], 0);
}

// PixelWay::forEachPixel.
bool isOnMiddle(Piece p) {
  const vec3 from = p.middle[0], to = p.middle[1], way = to - from;
  const vec2 here = gl_FragCoord.xy - 0.5;
  const int u = abs(way.x) >= abs(way.y) ? 0 : 1;
  if (here[u] < floor(min(from[u], to[u]) + 0.5) || here[u] > floor(max(from[u], to[u]) + 0.5)) return false;
  const float share = way[u] != 0 ? clamp((here[u] - from[u]) / way[u], 0, 1) : 0;
  return cellOf(from[1 - u] + way[1 - u] * share) == int(here[1 - u]);
}

// kelvor/raster/coverage.h. Steps often begin in the very middle of a pixel, which interpolation misses by a little.
const float noise = 1e-5;
float weigh(Piece p, inout Foot foot) {
  const bool isSmooth = (p.flags & Smooth) != 0;
  float weight = 1;
  if (p.pattern != 0) {
    const int at = min(int(256 * fract(place.x + noise)), 255), bit = at >> 3, k = at & 7;
    const bool on = (p.pattern << bit >> 31) != 0, next = (p.pattern << ((bit + 1) & 31) >> 31) != 0;
    const float rise = k == 0 ? 0 : weightOf(255 * k / 8, p.flags);
    const float fall = k == 0 ? 1 : weightOf(255 * (8 - k) / 8, p.flags);
    weight = on == next || !isSmooth ? float(on) : on ? fall : rise;
  }
  const float inside = min(place.y, 1 - place.y) * p.width;
  if (isSmooth && p.width >= 1 && inside < 1) weight *= weightOf(clamp(int(inside * 255), 0, 255), p.flags);
  if (middleAlone && !isOnMiddle(p)) return -1;
  foot = footOn(p.middle, (p.flags & Joint) != 0);
  // Beyond its ends nothing is found: many short pieces may be wider than the picture.
  foot.halfWidth = min(floor(p.width / 2), max(foot.before, foot.after) + 1);
  return weight;
}

// kelvor/raster/point.cpp.
float weighDisc(float size, uint flags) {
  if (size <= 1) return 1;
  const float v = 1 - (length(place) - ((size - 1) * 0.5 - 0.33));
  const float weight = (flags & Hard) != 0 ? float(v > 0.25) : v > 1 ? 1 : v > 0 ? weightOf(int(255 * v), flags) : 0;
  return weight > 0 ? weight : -1;
}

// kelvor/raster/mask.cpp.
float weighMask(uint a, out bool isSoft, inout Foot foot) {
  const ivec2 at = ivec2(gl_FragCoord.xy) - ivec2(words[a], words[a + 1]);
  const uint x = uint(at.x), weight = words[a + 16 + uint(at.y) * words[a + 9] + (x >> 2)] >> 8 * (x & 3u) & 255u;
  isSoft = weight < 128;
  if (weight == 0) return -1;
  if (middleAlone) return -1;  // its depths lie a little over its middle: it would hide others in its plane
  const vec3 from = vec3(number(a + 10), number(a + 11), number(a + 12));
  foot = footOn(vec3[](from, vec3(number(a + 13), number(a + 14), number(a + 15)), from), false);
  if ((words[a + 7] & Line) == 0) {  // each pixel of a character asks for itself
    const vec3 here = vec3(gl_FragCoord.xy - 0.5, number(a + 4) + dot(vec2(at), vec2(number(a + 5), number(a + 6))));
    foot = Foot(here, vec3(0), 0, 0, false, here, 0);
  }
  return (words[a + 7] & Whole) != 0 ? 1 : float(weight) / 255;
}

Thin thinNow() {
  if (!areThin) return thinAt(wordOf(stroke));
  const vec2 middle = uintBitsToFloat(asked.xy);
  const vec2 depths = areSolid ? uintBitsToFloat(pattern.xy) : vec2(0);
  return Thin(depths.x, depths.y, middle.x, middle.y, int(stroke << 16) >> 16, int(stroke) >> 16, asked.w, asked.x,
              asked.y, asked.z, pattern.x, pattern.y, pattern.z, pattern.w, 0, 0);
}
Piece pieceNow() {
  if (!arePieces) return pieceAt(wordOf(stroke));
  const vec4 from = uintBitsToFloat(pattern), to = uintBitsToFloat(ends);
  const vec3 middle[] = vec3[](from.xyz, vec3(from.w, to.xy), vec3(to.zw, uintBitsToFloat(asked.w)));
  return Piece(middle, uintBitsToFloat(asked.x), asked.z, asked.y, 0, 0);
}

void main() {
  const uint kind = kindOf(stroke), a = wordOf(stroke);
  float weight = 1;
  bool darkens = false, isSoft = false;
  Foot foot = Foot(vec3(0), vec3(0), 0, 0, false, vec3(0), 0);
  if (kind == ThinKind) {
    const Thin w = thinNow();
    bool isLesser = false;
    weight = weigh(w, isLesser, foot), darkens = (w.flags & Darkens) != 0;
    isSoft = depthAlone ? isLesser : weight < leastDeep(w.flags);  // areas that come later break none into dashes
  } else if (kind == PieceKind) {  // its sides darken what is behind them like the rest
    const Piece p = pieceNow();
    weight = weigh(p, foot), isSoft = weight < leastDeep(p.flags);
  } else if (kind == DiscKind) {
    const uint flags = words[a + 4];
    weight = weighDisc(number(a + 3), flags), darkens = (flags & Darkens) != 0, isSoft = weight < leastDeep(flags);
  } else if (kind == MaskKind) {
    weight = weighMask(a, isSoft, foot), darkens = (words[a + 7] & Darkens) != 0;
  }
  if (!areFaces && (weight <= 0 || (deepAlone && isSoft) || (softAlone && !isSoft))) discard;
  if (weight < leastWeight) discard;
  if (asksMiddle && !isWanted(foot)) discard;
  outColour = darkens ? mix(vec4(1), colour, weight) : vec4(colour.rgb, colour.a * weight);
  outNoFace = uvec2(0);
}
