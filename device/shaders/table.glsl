// Materials and projections: four vectors each.
layout(std430, binding = 5) readonly buffer Table { mat4 entries[]; };
mat4 entry(uint number) { return entries[number]; }
