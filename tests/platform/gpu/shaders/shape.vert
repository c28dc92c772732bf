#version 460
// Variant 1 takes its corners from the records.
layout(constant_id = 0) const uint variant = 0;

layout(location = 0) in vec3 place;
layout(location = 1) in vec4 colour;
layout(location = 2) in uint word;
layout(std140, binding = 0) uniform Object { vec4 shift, tint; };
layout(std430, binding = 5) readonly buffer Records { vec4 corners[]; };

layout(location = 0) out vec4 shade;
layout(location = 1) out flat uint number;
layout(location = 2) out vec2 at;

void main() {
  const vec3 corner = variant == 1 ? corners[gl_VertexIndex].xyz : place;
  gl_Position = vec4(corner + shift.xyz, 1);
  shade = colour + tint;
  number = word;
  at = corner.xy * vec2(0.5, -0.5) + 0.5;
}
