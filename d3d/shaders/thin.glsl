// LineRecords::Thin of d3d/lines.h.
struct Thin {
  float z, dz, m, dm;
  int along, across;
  uint flags, error, slope, full;
  uint pattern, bits, scale, phase;
  uint from, to;
};
layout(std430, binding = 5) readonly buffer Lines { Thin lines[]; };
