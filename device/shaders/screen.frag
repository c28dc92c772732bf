#version 460
// One colour.
layout(std140, binding = 1) uniform Fill { vec4 colour; } fill;
layout(location = 0) out vec4 outColour;
void main() { outColour = fill.colour; }
