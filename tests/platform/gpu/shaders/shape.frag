#version 460
// Variant 0 writes what the corners have, 1 a texture, 2 what three other kinds of textures hold at the first texel.
layout(constant_id = 0) const uint variant = 0;

layout(binding = 6) uniform sampler2D picture;
layout(binding = 7) uniform usampler2D numbers;
layout(binding = 8) uniform sampler2DArray slices;
layout(binding = 9) uniform usampler2DArray numberSlices;

layout(location = 0) in vec4 shade;
layout(location = 1) in flat uint number;
layout(location = 2) in vec2 at;

layout(location = 0) out vec4 first;
layout(location = 1) out uvec2 second;
layout(location = 2) out vec4 third;
layout(location = 3) out vec4 fourth;

void main() {
  first = shade;
  if (variant == 1) first = texture(picture, at);
  if (variant == 2)
    first = vec4(texelFetch(numbers, ivec2(0), 0).r, texelFetch(slices, ivec3(0, 0, 1), 0).r,
                 texelFetch(numberSlices, ivec3(0), 0).r, 1);
  second = uvec2(number, 7);
  third = vec4(gl_FragCoord.xy, gl_FragCoord.z, 1);
  fourth = vec4(gl_FrontFacing ? 1 : 0.5);
}
