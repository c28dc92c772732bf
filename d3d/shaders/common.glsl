// What all shaders see. Never branch on a constant alone: Mesa's software driver compiles a shader anew for each value.
layout(constant_id = 0) const uint variant = 0;

layout(std140, binding = 0) uniform View {
  mat4 projection;
  vec4 viewport;  // corner and size
} view;

// Materials, lights and projections: four vectors each.
layout(binding = 21) uniform sampler2D table;
mat4 entry(uint number) {
  const ivec2 at = ivec2(4 * (number & 1023u), number >> 10);
  return mat4(texelFetch(table, at, 0), texelFetch(table, at + ivec2(1, 0), 0), texelFetch(table, at + ivec2(2, 0), 0),
              texelFetch(table, at + ivec2(3, 0), 0));
}
