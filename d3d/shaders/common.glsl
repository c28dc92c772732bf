// What all shaders see. Never branch on a constant alone: Mesa's software driver compiles a shader anew for each value.
layout(constant_id = 0) const uint variant = 0;

layout(std140, binding = 0) uniform View {
  mat4 projection;
  vec4 viewport;  // corner and size
  vec4 depth;     // of a parallel one
} view;

// Where a vertex of a face lies. In parallel views its depth is rounded like those of lines, so that of what lies in
// one plane along the screen the later one is seen.
vec4 placeOnScreen(vec3 p) {
  vec4 at = view.projection * vec4(p, 1);
  precise float z = view.depth.x * p.z;
  z = z + 1;
  z = z - view.depth.y;
  z = view.depth.w * z;
  z = view.depth.z + z;
  if (view.depth.x != 0) at.z = z;
  return at;
}
