#version 460
layout(location = 0) in vec3 place;
layout(std140, binding = 0) uniform View { mat4 projection; };
void main() { gl_Position = projection * vec4(place, 1); }
