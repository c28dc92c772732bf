#version 460
#extension GL_GOOGLE_include_directive : require
// Two triangles for each stroke: they hold the pixels that it may have.
#include "device/shaders/common.glsl"
#include "device/shaders/stroke.glsl"
#include "device/shaders/seen.glsl"
layout(location = 0) flat out uint outStroke;
layout(location = 1) out vec4 outColour;
layout(location = 2) out vec2 outPlace;  // wide: along the pattern, across the line; point: from its middle
layout(location = 3) flat out uvec4 outAsked;  // of strokes that are alike, what their pixels ask
layout(location = 4) flat out uvec4 outPattern;  // of solid lines their depths
layout(location = 5) flat out uvec4 outEnds;
invariant gl_Position;  // passes find the depths of others

// Whether the pixels ask along the middle if they are seen, or only those on it are drawn.
const bool asks = (variant & 7u) == 1, middleAlone = (variant & 7u) == 5;

vec4 onScreen(vec2 at, float depth) {  // from the upper left corner of the picture
  return vec4((at - view.viewport.xy) / view.viewport.zw * vec2(2, -2) + vec2(-1, 1), depth, 1);
}
vec4 colourOf(uint word) { return unpackUnorm4x8(word).bgra; }

void placeThin(Thin w, int corner) {
  const float n = float(w.flags >> 16), k = corner > 1 ? n - 0.5 : -0.5, turn = (w.flags & Up) != 0 ? -1 : 1;
  const bool isSmooth = (w.flags & Smooth) != 0;
  const float u = float(w.along) + ((w.flags & Back) != 0 ? -k : k);
  const float middle =
      isSmooth ? w.m + k * w.dm : float(w.across) + turn * ((float(w.error) + k * float(w.slope)) / float(w.full) - 0.5);
  const bool isWhole = !areThin || !deepAlone || (w.flags & Whole) != 0;  // else without soft edges
  const float v = middle + (corner == 1 || corner == 2 ? 1 : -1) * (isSmooth && isWhole ? 1.05 : 0.55);
  gl_Position = onScreen(((w.flags & AlongX) != 0 ? vec2(u, v) : vec2(v, u)) + 0.5, w.z + k * w.dz);
  outColour = mix(colourOf(w.from), colourOf(w.to), n > 1 ? k / (n - 1) : 0);
}

// A box around the places that its pixels ask.
void placesOf(Thin w, out vec3 low, out vec3 high) {
  const float n = float(w.flags >> 16) - 1, turn = (w.flags & Up) != 0 ? -1 : 1;
  const bool isSmooth = (w.flags & Smooth) != 0;
  const float u = float(w.along), v = isSmooth ? w.m : float(w.across);
  const float rise = isSmooth ? w.dm : turn * float(w.slope) / float(w.full);
  const vec3 from = vec3(u, v, w.z), to = vec3((w.flags & Back) != 0 ? u - n : u + n, v + rise * n, w.z + w.dz * n);
  low = min(from, to) - vec3(1, 1, 0), high = max(from, to) + vec3(1, 1, 0);
  if ((w.flags & AlongX) == 0) low = low.yxz, high = high.yxz;
}
// These lie up to a pixel beyond its ends.
void placesOf(Piece p, out vec3 low, out vec3 high) {
  const vec3 way = abs(p.middle[1] - p.middle[0]), beyond = vec3(1, 1, way.z / max(max(way.x, way.y), 1));
  const vec3 before = (p.flags & Joint) != 0 ? p.middle[2] : p.middle[0];
  low = min(min(p.middle[0], p.middle[1]), before) - beyond, high = max(max(p.middle[0], p.middle[1]), before) + beyond;
}

void main() {
  const uint stroke = words[firstStroke + uint(gl_VertexIndex) / 4u], kind = kindOf(stroke), a = wordOf(stroke);
  const int corner = gl_VertexIndex % 4;
  const uint c = a + uint(corner);
  vec3 low = vec3(-1), high = vec3(2);  // of what may lie anywhere
  outStroke = stroke, outPlace = vec2(0), outAsked = uvec4(0), outPattern = outEnds = uvec4(0);
  if (kind == ThinKind) {
    const Thin w = thinAt(a);
    placeThin(w, corner);
    placesOf(w, low, high);
    if (areThin) {
      outStroke = (uint(w.along) & 0xFFFFu) | uint(w.across) << 16;
      outAsked = (w.flags & Smooth) != 0 ? uvec4(floatBitsToUint(vec2(w.m, w.dm)), 1, w.flags)
                                         : uvec4(w.error, w.slope, w.full, w.flags);
      outPattern = areSolid ? uvec4(floatBitsToUint(vec2(w.z, w.dz)), 0, 0)
                            : uvec4(w.pattern, w.bits, w.scale, w.phase);
    }
  } else if (kind == PieceKind) {
    const Piece p = pieceAt(a);
    // A face has the pixels on its left and upper sides, whole numbers as they are.
    vec3 at = vec3(number(c), number(c + 4), number(c + 8));
    outPlace = vec2(number(c + 12), float(p.flags >> (8 + corner) & 1u));
    if (middleAlone) {  // with the pixels in which it begins and ends
      const vec2 way = p.middle[1].xy - p.middle[0].xy;
      const vec2 along = way * (0.75 / max(length(way), exp2(-20))), aside = vec2(-along.y, along.x);
      at = p.middle[corner / 2] + vec3((corner > 1 ? along : -along) + (corner == 1 || corner == 2 ? aside : -aside), 0);
      outPlace.y = 0.5;
    }
    gl_Position = onScreen(at.xy + 0.5, at.z);
    outColour = colourOf(corner < 2 ? p.from : p.to);
    placesOf(p, low, high);
    if (arePieces) outAsked = uvec4(floatBitsToUint(p.width), p.flags, p.pattern, 0);
    if (arePieces && (asks || middleAlone)) {
      outAsked.w = floatBitsToUint(p.middle[2].z);
      outPattern = floatBitsToUint(vec4(p.middle[0], p.middle[1].x));
      outEnds = floatBitsToUint(vec4(p.middle[1].yz, p.middle[2].xy));
    }
  } else if (kind == DiscKind) {
    const float size = number(a + 3);
    const vec2 place = vec2(corner == 1 || corner == 2, corner > 1) * size;
    gl_Position = onScreen(vec2(number(a), number(a + 1)) + place, number(a + 2));
    outColour = colourOf(words[a + 5]), outPlace = place - size * 0.5;
  } else if (kind == MaskKind) {
    const vec2 place = vec2(corner == 1 || corner == 2, corner > 1) * vec2(int(words[a + 2]), int(words[a + 3]));
    gl_Position = onScreen(vec2(int(words[a]), int(words[a + 1])) + place,
                           number(a + 4) + dot(place - 0.5, vec2(number(a + 5), number(a + 6))));
    outColour = colourOf(words[a + 8]);
  } else {
    gl_Position = placeOnScreen(vec3(number(c), number(c + 4), number(c + 8)));
    outColour = colourOf(words[c + 12]);
  }
  if (asks && isHidden(low, high)) gl_Position = vec4(2, 2, 0, 1);
}
