// A piece of an outline whose pieces differ in degree: a line string or one Bezier segment.
#pragma once

#include <cstddef>
#include <cstdint>

// Neighbours in a chain share a point; the pieces of a region's loops have points of their own.
struct CurvePiece {
  enum : uint32_t {
    CountMask = 0x07FFFFFF,
    NewRegion = 0x08000000,    // begins a loop that opens a region
    FurtherLoop = 0x10000000,  // begins another loop of the same region: a hole
    NewLoop = NewRegion | FurtherLoop,
    Straight = 0x20000000,
    OutlineOnly = 0x40000000,  // triangles cover all of its side: nothing to fill beside it
    Inward = 0x80000000,       // the curve bends into its region, whose triangles end at the apex behind its points
  };
  int32_t firstPoint = 0;
  int32_t firstWeight = 0;  // negative: none
  uint32_t word = 0;        // number of points, and the bits above
  uint32_t count() const { return word & CountMask; }
};
