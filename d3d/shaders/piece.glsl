// LineRecords::Piece of d3d/lines.h.
struct Piece {
  float x[4], y[4], z[4], u[4];
  float middle[6];
  float width;
  uint pattern, flags;
  uint from, to;
};
layout(std430, binding = 5) readonly buffer Pieces { Piece pieces[]; };
