// A filled area with curves and holes, as elements keep it and as arcs, caps and glyphs make one on the stack.
#pragma once

#include <cstdint>
#include <span>

#include "base/vec.h"
#include "draw/rdfx.h"
#include "draw/texture_plane.h"
#include "geometry/curves/curve_chain.h"
#include "geometry/curves/stored_points.h"
#include "geometry/shapes/draw_filled.h"

struct RDDrawContext;

struct Region {
  Vec3f normal{0, 0, 1};
  TexturePlaneRecord frame;  // runs from 0 to 1 over the region
  uint32_t count = 0;
  StoredPoints points;
  std::span<float> weights;        // of the rational pieces
  std::span<CurvePiece> pieces;    // the outline: loops that do not cross, the first one of a region around its holes
  std::span<TriFaceGroup> groups;  // triangles over the points; curved pieces have the rest of the area
  int16_t fill = 0;                // 0 an outline in wireframe display
  bool closed = true;              // false: the outline is an arc without its chord
  bool endsSurface = false;        // curves are divided where those of the surface beside it are
  DistanceCache* distances = nullptr;  // along the outline, of an element that keeps them

  CurveChain outline() const {
    return {pieces, 0, points.first(count), weights.empty() ? nullptr : weights.data(), closed, distances};
  }
};

// Draws what the current pass wants of it: its fill, its outline or both.
void drawRegion(RDDrawContext& context, const Region& region);
// What was decided already.
void drawRegion(RDDrawContext& context, const Region& region, const FillDecision& decision);

// Its area, and the edges that a clip cuts into it: they are drawn under all of the fill and over it.
void fillRegion(RDDrawContext& context, const Region& region, bool edges, bool fill);

// Lets it face the other way, with its texture as one reads it from there.
void turnOver(Region& region);

// With arrays in another pool.
Region copied(GenericPool& pool, const Region& region);
void release(GenericPool& pool, const Region& region);
