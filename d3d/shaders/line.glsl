// What all lines ask of a pixel: how much it counts, and where edges are drawn, whether the line is seen there.
// Include common.glsl first.
const uint AlongX = 1u, Back = 2u, Up = 4u, Smooth = 8u, Late = 16u, Whole = 32u, Hard = 64u, Joint = 128u,
           Darkens = 4096u;
const bool asksMiddle = variant != 0, showsHidden = variant == 2;  // LineTest of d3d/lines.h
layout(binding = 6) uniform sampler2D depths;  // of the faces

// The weight of an edge pixel, from its place on the ramp, 0 to 255. On a light ground dark lines would look too heavy,
// so they rise later.
float weightOf(int at, uint flags) {
  const float t = float(at) / 255;
  return (flags & Whole) != 0 ? float(at > 0) : (flags & Late) != 0 ? 1 - sqrt(1 - t) : sqrt(t);
}

// Sides of wide lines darken what is behind them like the rest.
vec4 weighted(vec4 colour, float weight, uint flags) {
  return (flags & Darkens) != 0 ? mix(vec4(1), colour, weight) : vec4(colour.rgb, colour.a * weight);
}

// The rule of draw/edge_rule.h. Places lie on the raster, where pixels are whole numbers.
float depthAt(ivec2 at) { return texelFetch(depths, at, 0).r; }
bool isSeenAt(vec3 p) {
  const ivec2 size = textureSize(depths, 0), at = ivec2(floor(p.xy + 0.5));
  if (any(lessThan(at, ivec2(0))) || any(greaterThanEqual(at, size))) return true;
  const float here = depthAt(at);
  if (p.z >= here) return true;
  const vec2 beside = p.xy - vec2(at);
  float surface = here, slack = here * exp2(-21);
  for (int k = 0; k < 2; ++k) {
    const ivec2 step = k == 0 ? ivec2(1, 0) : ivec2(0, 1);
    const float low = here - depthAt(max(at - step, 0)), high = depthAt(min(at + step, size - 1)) - here;
    surface += min(low * beside[k], high * beside[k]);
    slack += min(abs(low), abs(high));
  }
  return p.z + slack >= surface;
}
// Two of three places a pixel apart decide; `before` and `after` are the pixels to the ends of the line.
bool isSeen(vec3 p, vec3 way, float before, float after) {
  const bool here = isSeenAt(p);
  if (before < 1 && after < 1) return here;
  if (before < 1 || after < 1) return here && isSeenAt(before < 1 ? p + way : p - way);
  return here == isSeenAt(p - way) ? here : isSeenAt(p + way);
}

// Corner k of the two triangles of a face whose corners run around it.
int cornerOf(int vertex) { return int[](0, 1, 2, 0, 2, 3)[vertex % 6]; }
vec4 onScreen(vec2 at, float depth) {  // from the upper left corner of the picture
  return vec4((at - view.viewport.xy) / view.viewport.zw * vec2(2, -2) + vec2(-1, 1), depth, 1);
}
vec4 colourOf(uint word) { return unpackUnorm4x8(word).bgra; }
