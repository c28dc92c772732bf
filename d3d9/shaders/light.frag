#version 460
// The picture in one light, to be added to that in the others, or their sum. Variant 1 has depths of its own, and
// counts where they are those of the whole picture.
layout(constant_id = 0) const uint variant = 0;
layout(binding = 6) uniform sampler2D picture;
layout(binding = 7) uniform sampler2D depths;
layout(binding = 8) uniform sampler2D wholeDepths;
layout(location = 0) out vec4 outColour;
void main() {
  const ivec2 p = ivec2(gl_FragCoord.xy);
  if (variant == 1 && texelFetch(depths, p, 0).r != texelFetch(wholeDepths, p, 0).r) discard;
  outColour = vec4(texelFetch(picture, p, 0).rgb, 0);
}
