// What all shaders see. Never branch on a constant alone: Mesa's software driver compiles a shader anew for each value.
layout(constant_id = 0) const uint variant = 0;

layout(std140, binding = 0) uniform View {
  mat4 projection;
  vec4 viewport;  // corner and size
} view;
