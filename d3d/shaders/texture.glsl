// The texel of a pixel, or nothing where it is cut out.
layout(binding = 6) uniform sampler2D image;
layout(std140, binding = 1) uniform Look {
  uint projection;               // its entry in the table
  float alphaScale, alphaLimit;  // texels whose alpha is not above the limit are cut out
} look;

vec4 texelAt(vec3 stq) {
  const vec2 at = stq.xy / stq.z;
  // Places lie half a pixel before those that the coordinates belong to.
  const vec4 t = texture(image, at + 0.5 * (dFdx(at) + dFdy(at)));
  if (!(t.a * look.alphaScale > look.alphaLimit)) discard;
  return t;
}
