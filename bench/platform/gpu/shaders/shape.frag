#version 460
layout(std140, binding = 1) uniform Material { vec4 colour; };
layout(location = 0) out vec4 seen;
void main() { seen = colour; }
