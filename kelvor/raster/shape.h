// Corners to bands of rows.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/texture.h"

namespace kelvor {

struct Edge {
  uint8_t from, to;
};  // corners, the upper one first
struct Band {
  int top, end;
  Edge left, right;
};  // rows top .. end - 1 between two edges
struct Shape {
  std::array<Corner, 4> corner;
  std::array<Band, 3> band;
  int bands = 0;
  bool clockwise = false;  // on the screen, as the corners came
  Footprint footprint;     // of its texture: kelvor/raster/texture.h
};

// A triangle or quad in raster coordinates.
Shape face(const Corner* c, int n, const ClipRect& clip);
// The same for a shape that has its corners.
void findBands(Shape& s, int n, const ClipRect& clip);
// The first row and the end of those where a face on the screen can be seen: of a steep one few may lie within the
// depth limits.
std::pair<int, int> seenRows(const Corner* c, int n, const KelvorDrawState& s);
// Whether all corners that its bands name have the same colour, as those of a flat face in a parallel view.
bool hasOneColour(const Shape& s);
// Above 0: clockwise on the screen. Corners hold x, y and w.
double turning(const Corner& a, const Corner& b, const Corner& c);
// A triangle that comes near the eye, cut just in front of it.
Shape clippedTriangle(const Corner& a, const Corner& b, const Corner& c, bool clockwise, const KelvorDrawState& k);
// b * t + a * (1 - t), every member.
Corner blend(const Corner& a, const Corner& b, float t);

}  // namespace kelvor
