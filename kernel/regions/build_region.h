// From contours that cross, touch or nest to the regions that they enclose.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/curve_piece.h"
#include "kernel/regions/plane_fit.h"

class ContourList;
class RegionTessellator;

// Pieces that follow each other, neighbours sharing a point; a gap is a straight piece of two points.
struct OutlineChain {
  std::vector<CurvePiece> pieces;
  std::vector<Vec3f> points;
  std::vector<float> weights;
  bool hasCurves() const;
};

struct RegionOptions {
  bool unite = false;      // loops that cross give their union, else what an odd number of them encloses
  bool solid = false;      // of a union: nor does a loop that meets no other make a hole
  bool triangles = true;   // else the loops alone
  bool leftovers = true;   // give back what encloses nothing
  bool allApexes = false;  // every curve has an apex behind its points, not only those that bend inwards
  float smoothing = 0;     // steps of line strings below this length are straightened
};

// The loops of a region follow each other, the outer one first, counter-clockwise in the plane; holes run clockwise.
struct BuiltRegion {
  PlaneBasis plane;
  std::vector<Vec3f> points;  // of the pieces, each followed by its apex if it has one
  std::vector<float> weights;
  std::vector<CurvePiece> pieces;
  std::vector<uint32_t> triangles;  // three indices each, counter-clockwise
  std::vector<uint8_t> outline;     // a byte a triangle; bit k: the side from corner k to the next is part of a loop
  std::vector<OutlineChain> leftovers;
  bool hasSeams = false;   // outlines run along each other somewhere: no loop has these lines, nor do the leftovers
  bool isTangled = false;  // the contours cross too often to tell what they enclose: then it is empty

  bool empty() const { return pieces.empty(); }
};

// Empty when the contours lie in no plane or enclose nothing; the tessellator then says which. Its contours stay.
// Those that cross each other some 100,000 times are tangled.
BuiltRegion buildRegion(RegionTessellator& contours, const RegionOptions& options = {});

// Gives its loops to a tessellator, and what is left over.
void addLoops(RegionTessellator& to, const BuiltRegion& region);

// Whether a few of very many sides already tell that they do, seen along the normal of the contours' plane.
bool crossTooOften(const RegionTessellator& contours);

// The contours as chains, one from each NewLoop to the next.
std::vector<OutlineChain> outlineChains(RegionTessellator& contours);
