#version 460
// One triangle over the whole viewport, behind all that can be drawn, or, with variant 1, where the farthest of it lies.
layout(constant_id = 0) const uint variant = 0;
void main() {
  gl_Position = vec4(vec2(gl_VertexIndex & 1, gl_VertexIndex >> 1) * 4 - 1, variant == 1 ? exp2(-100.0) : 0, 1);
}
