#version 460
// The pixels that lie in the shadow.
layout(binding = 6) uniform sampler2D mask;
void main() {
  if (texelFetch(mask, ivec2(gl_FragCoord.xy), 0).r == 0) discard;
}
