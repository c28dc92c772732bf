#version 460
// The picture in one light, to be added to that in the others.
layout(binding = 6) uniform sampler2D picture;
layout(location = 0) out vec4 outColour;
void main() { outColour = vec4(texelFetch(picture, ivec2(gl_FragCoord.xy), 0).rgb, 0); }
