// Ellipses and the areas between an elliptic arc and its chord as regions.
#pragma once

#include <array>
#include <cstddef>

#include "geometry/shapes/region.h"

// Over the control points of an arc: two for each rational piece, and one.
struct ArcRegion : Region {
  // With its chord as part of the outline the points end with the first one once more.
  ArcRegion(Vec3f centre, Vec3f axisA, Vec3f axisB, const StoredPoints& points, size_t controlCount, float oddWeight,
            bool clockwise = false, bool withChord = false);
  ArcRegion(const ArcRegion&) = delete;
  ArcRegion& operator=(const ArcRegion&) = delete;

 private:
  std::array<float, 10> weights_;
  std::array<CurvePiece, 5> pieces_;
  std::array<uint16_t, 9> indices_;
  TriFaceGroup group_;
};

// A whole ellipse with points of its own.
struct EllipseRegion : ArcRegion {
  EllipseRegion(Vec3f centre, Vec3f axisA, Vec3f axisB);

 private:
  std::array<Vec3f, 9> points_;
};
