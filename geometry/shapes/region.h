// A filled area with curves and holes, as elements keep it and as arcs, caps and glyphs make one on the stack.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/function_ref.h"
#include "base/vec.h"
#include "draw/rdfx.h"
#include "draw/texture_plane.h"
#include "geometry/curves/curve_chain.h"
#include "geometry/curves/stored_points.h"

struct BezierSeg;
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
  DistanceCache distances;         // along the outline
};

// Draws what the current pass wants of it: its fill, its outline or both.
void drawRegion(RDDrawContext& context, const Region& region);

// A whole ellipse: four rational pieces and two triangles.
struct EllipseRegion : Region {
  EllipseRegion(Vec3f centre, Vec3f axisA, Vec3f axisB);
  EllipseRegion(const EllipseRegion&) = delete;
  EllipseRegion& operator=(const EllipseRegion&) = delete;

 private:
  std::array<Vec3f, 9> points_;
  std::array<float, 9> weights_;
  std::array<CurvePiece, 4> pieces_;
  std::array<uint16_t, 6> indices_;
  TriFaceGroup group_;
};

// Curves are followed in coordinates of the caller's choice.
struct FringeSpace {
  FunctionRef<Vec3f(Vec3f)> place;             // takes a point of the region there
  FunctionRef<bool(const BezierSeg&)> isFlat;  // whether a chord can stand for a piece
};
struct FringeTriangle {
  std::array<Vec3f, 3> corners;
  std::array<bool, 3> onOutline;  // of the sides, each from its corner to the next
};
// Calls `visit` with the triangles between the curved pieces and the triangles of the groups.
void forEachFringeTriangle(const Region& region, const FringeSpace& space,
                           FunctionRef<void(const FringeTriangle&)> visit);
