// What all shaders see. Never branch on a constant alone: Mesa's software driver compiles a shader anew for each value.
layout(constant_id = 0) const uint variant = 0;

layout(std140, binding = 0) uniform View {
  mat4 projection;
  vec4 viewport;  // corner and size
  vec4 depth;     // of a parallel one; where its layer begins in the picture, and how much that has
  uint mirrored;  // fronts look like backs
} view;
float inPicture(float depth) { return view.depth.z + view.depth.w * depth; }
// The depth that a place in some layer would have in the scene (see device/view.cpp). Layers round depths, and no face must
// come to lie behind itself.
float inScene(float depth) {
  const float scene = 0.25, behind = exp2(-30), layers = 512, rounding = exp2(-15);
  if (depth == 0 || (depth >= behind && depth <= scene)) return depth;
  const float at = (depth < behind ? depth / behind : depth) * layers - scene * layers;
  return scene * min(at - ceil(at) + 1 + rounding, 1);
}

// Where a vertex of a face lies. In parallel views its depth is rounded like those of lines, so that of what lies in
// one plane along the screen the later one is seen.
vec4 placeOnScreen(vec3 p) {
  vec4 at = view.projection * vec4(p, 1);
  precise float z = view.depth.x * p.z;
  z = z + 1;
  z = z - view.depth.y;
  if (view.depth.x != 0) at.z = z;
  return at;
}
