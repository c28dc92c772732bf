#version 460
layout(std140, binding = 0) uniform Fill { uvec4 bits; } fill;
layout(location = 0) out vec4 outColour;
void main() { outColour = uintBitsToFloat(fill.bits); }
