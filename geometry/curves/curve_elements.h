// The curve and point geometry of elements.
#pragma once

#include <cstdint>

#include "base/rings.h"
#include "base/vec.h"
#include "displaylist/geom.h"
#include "geometry/curves/curve_chain.h"
#include "geometry/curves/stored_points.h"

// A line string.
struct Wire : RDGeom {
  uint32_t count = 0;
  StoredPoints points;

  void draw(RDDrawContext& context) override;
  RDGeom* drawRun(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.wire = this, GeomCode::Wire; }
  PointArray path() const override { return points.first(count); }
  void releaseStorage(GenericPool& pool) override;
};

struct Points : RDGeom {
  uint32_t count = 0;
  StoredPoints points;
  uint8_t* colors = nullptr;  // red, green, blue a point, or null

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.points = this, GeomCode::Points; }
  PointArray path() const override { return points.first(count); }
  void releaseStorage(GenericPool& pool) override;
};

// Points of any layout, with a colour of three bytes each or null.
void drawPoints(RDDrawContext& context, const PointArray& points, const uint8_t* colors);

// A whole ellipse, kept as its axes and as a closed chain of four conic pieces.
struct FullEllipse : RDGeom {
  Vec3f center, axisA, axisB;
  float oddWeight = 0;  // of the odd control points; the others weigh 1
  StoredPoints points;
  int16_t filled = 0;
  uint16_t pointCount = 0;
  float startAngle = 0;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.fullEllipse = this, GeomCode::FullEllipse; }
  PointArray path() const override { return points.first(pointCount); }
  bool isFilled() const override { return filled != 0; }
  RDGeom* clone(GenericPool& pool) const override;
  void releaseStorage(GenericPool& pool) override;

 private:
  void fill(RDDrawContext& context, const Ring& ring) const;
};

// An elliptic arc, kept like a whole ellipse.
struct ArcEllipse : RDGeom {
  Vec3f center, axisA, axisB;
  float startAngle = 0, sweepAngle = 0, oddWeight = 0;
  StoredPoints points;
  uint16_t pointCount = 0;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.arcEllipse = this, GeomCode::ArcEllipse; }
  PointArray path() const override { return points.first(pointCount); }
  void releaseStorage(GenericPool& pool) override;
};

// A chain of Bezier pieces, of one degree throughout unless it has a list of them.
struct Spline : RDGeom {
  uint32_t segmentCount = 0, poleCount = 0;
  CurvePiece* pieces = nullptr;
  StoredPoints points;
  float* weights = nullptr;  // null for a chain that is not rational
  DistanceCache distances;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.spline = this, GeomCode::Spline; }
  PointArray path() const override { return points.first(poleCount); }
  void releaseStorage(GenericPool& pool) override;
};
