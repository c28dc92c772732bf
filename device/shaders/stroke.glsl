// device::Strokes: numbers of any type one after the other, then for each record where it begins, with its kind above.
layout(std140, binding = 1) uniform Order {
  uint firstStroke;
  float leastWeight;  // of pixels that are not left out
  ivec2 pictureSize;
  ivec4 clipPixels;
  vec4 clipSides[4];
};
layout(std430, binding = 5) readonly buffer Words { uint words[]; };
const uint ThinKind = 0u, PieceKind = 1u, DiscKind = 2u, FaceKind = 3u, MaskKind = 4u;
const uint AlongX = 1u, Back = 2u, Up = 4u, Smooth = 8u, Late = 16u, Whole = 32u, Hard = 64u, Joint = 128u,
           Line = 256u, Darkens = 4096u;

// device::Strokes::Part and device::Strokes::Alike
const uint part = variant >> 3 & 3u, alike = variant >> 5 & 7u;
const bool depthAlone = part == 3, deepAlone = part == 1 || depthAlone, softAlone = part == 2;
const bool areSolid = alike == 1, areThin = areSolid || alike == 2, arePieces = alike == 3, areFaces = alike == 4;

uint kindOf(uint stroke) { return areThin ? ThinKind : arePieces ? PieceKind : areFaces ? FaceKind : stroke >> 29; }
uint wordOf(uint stroke) { return stroke & 0x1FFFFFFFu; }
float number(uint at) { return uintBitsToFloat(words[at]); }

struct Thin {
  float z, dz, m, dm;
  int along, across;
  uint flags, error, slope, full;
  uint pattern, bits, scale, phase;
  uint from, to;
};
Thin thinAt(uint a) {
  return Thin(number(a), number(a + 1), number(a + 2), number(a + 3), int(words[a + 4]), int(words[a + 5]), words[a + 6],
              words[a + 7], words[a + 8], words[a + 9], words[a + 10], words[a + 11], words[a + 12], words[a + 13],
              words[a + 14], words[a + 15]);
}
struct Piece {
  vec3 middle[3];
  float width;
  uint pattern, flags;
  uint from, to;
};
Piece pieceAt(uint a) {  // but for its corners
  a += 16;
  return Piece(vec3[](vec3(number(a), number(a + 1), number(a + 2)), vec3(number(a + 3), number(a + 4), number(a + 5)),
                      vec3(number(a + 6), number(a + 7), number(a + 8))),
               number(a + 9), words[a + 10], words[a + 11], words[a + 12], words[a + 13]);
}
