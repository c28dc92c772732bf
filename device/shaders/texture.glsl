// The texel of a pixel, or nothing where it is cut out.
const bool recoloured = (variant & 8u) != 0;  // a drawing in the colours of its face
layout(binding = 6) uniform sampler2D image;
layout(std140, binding = 1) uniform Look {
  uint projection;               // its entry in the table
  float alphaScale, alphaLimit;  // texels whose alpha is not above the limit are cut out
  float alpha, grey;             // 1: alpha counts; texels have one byte
  float oneInk, whiteToBlack;    // of a drawing: all of it takes the ink; white is shown black
  float linear;                  // 1: mixes texels and levels
  float lastLevel, mostSamples;  // the largest level that may be chosen; of a stretched pixel
  vec2 inside;                   // where a pixel is seen, from its corner, in pixels
  vec4 ground, ink;
} look;

// A texture of one byte a texel is grey, or white with that alpha.
vec4 known(vec4 t) {
  const vec4 single = mix(vec4(t.rrr, 1), vec4(1, 1, 1, t.r), look.alpha);
  return mix(vec4(t.rgb, mix(1, t.a, look.alpha)), single, look.grey);
}

// Texels get their colours before they are mixed, or the border of each line would show the ground's. Where alpha
// counts these are mixed by how much of each texel is seen.
vec4 inItsColours(ivec2 at, int level, ivec2 size) {
  vec4 t = texelFetch(image, (at % size + size) % size, level);
  t = mix(t, t.rrrr, look.grey);  // a byte only says whether something is drawn
  const float white = look.whiteToBlack * float(t.rgb == vec3(1));
  const vec3 colour = mix(t.rgb * (1 - white), look.ink.rgb, look.oneInk);
  const float seen = mix(1, t.a, look.alpha);
  return vec4((t.a > 0 ? colour : look.ground.rgb) * seen, seen);
}
vec4 mixedOnLevel(vec2 uv, int level) {
  const ivec2 size = textureSize(image, level);
  const vec2 at = uv * vec2(size) - 0.5, part = fract(at);
  const ivec2 first = ivec2(floor(at));
  return mix(mix(inItsColours(first, level, size), inItsColours(first + ivec2(1, 0), level, size), part.x),
             mix(inItsColours(first + ivec2(0, 1), level, size), inItsColours(first + 1, level, size), part.x), part.y);
}

vec4 onLevel(vec2 uv, float level) {
  return recoloured ? mixedOnLevel(uv, int(level)) : known(textureLod(image, uv, level));
}

// How far the place on the image moves from half a pixel before to half a pixel behind. `even` changes evenly on the
// screen: so it does not depend on which pixels the device takes together.
vec2 across(vec3 even, vec3 change) {
  const float square = even.z * even.z;
  return (change.xy * even.z - even.xy * change.z) / max(square - change.z * change.z / 4, square / 4);
}

// Levels and samples are chosen as the software back end does: stretched pixels take several in a row.
vec4 texelAt(vec3 stq) {
  const vec3 even = stq * gl_FragCoord.w;
  const vec2 dx = across(even, dFdx(even)), dy = across(even, dFdy(even));
  const vec2 uv = stq.xy / stq.z + look.inside.x * dx + look.inside.y * dy;
  const vec2 texels = vec2(textureSize(image, 0));
  const float size = floor(sqrt(texels.x * texels.y)), most = look.mostSamples;
  const vec2 x = dx * (texels / size), y = dy * (texels / size);
  const float lx = dot(x, x), ly = dot(y, y), major = max(lx, ly), minor = min(lx, ly);
  const bool stretched = 4 * minor <= major && minor > 0, few = most * most * minor > major;
  const float longer = sqrt(major), shorter = sqrt(minor);
  const float count = stretched ? few ? floor(longer / shorter) : most : 1;
  const float footprint = size * (minor == 0 ? longer : stretched && !few ? longer / most : shorter);
  const float level = clamp(ceil(log2(max(footprint, 1))) - 1, 0, max(look.lastLevel, 0)), low = exp2(level);
  const float next = look.linear * (clamp(footprint, low, 2 * low) - low) / low;

  vec4 t = vec4(0);
  const float samples = look.linear > 0 ? count : 1;
  const vec2 way = (lx > ly ? dx : dy) / samples, start = uv - way * (0.5 * samples - 0.5);
  for (float i = 0; i < samples; ++i) {
    const vec2 here = start + way * i;
    t += mix(onLevel(here, level), next > 0 ? onLevel(here, level + 1) : vec4(0), next);  // drivers mix less exactly
  }
  t /= samples;
  if (recoloured && look.alpha > 0 && t.a > 0) t.rgb /= t.a;
  if (!(t.a * look.alphaScale > look.alphaLimit)) discard;
  return t;
}
