// A chain of Bezier pieces as it is drawn: arcs, ellipses and splines make one on the stack.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/point_array.h"
#include "base/vec.h"
#include "kernel/regions/curve_piece.h"

struct RDDrawContext;

// Distances along a curve, kept with the geometry for the view direction they were measured in.
struct DistanceCache {
  float* values = nullptr;     // in the pool of the geometry's cache; null until a draw needs them
  float* direction = nullptr;  // behind the values; null while they hold none
};

struct CurveChain {
  std::span<const CurvePiece> pieces;  // or, when empty, one degree throughout:
  size_t segmentCount = 0;
  PointArray points;
  const float* weights = nullptr;
  bool closed = false;
  DistanceCache* cache = nullptr;  // null: distances live for this draw only
};

void drawCurveChain(RDDrawContext& context, const CurveChain& chain);
