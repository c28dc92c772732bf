// The element that holds a region.
#pragma once

#include <cstdint>

#include "displaylist/geom.h"
#include "geometry/shapes/region.h"

struct BuiltRegion;
struct OpenElementState;

struct ComplexShape : RDGeom {
  Region region;
  DistanceCache distances;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.complexShape = this, GeomCode::ComplexShape; }
  PointArray path() const override { return region.points.first(region.count); }
  bool isFilled() const override { return region.fill > 0; }
  RDGeom* clone(GenericPool& pool) const override;
  void releaseStorage(GenericPool& pool) override;
};

// Adds what the contours in the element's tessellator enclose, and as lines what encloses nothing. False when there is
// no region: then nothing is added. United, loops that cross count once where they lie over each other.
bool addRegion(OpenElementState& builder, int16_t fill, bool unite);
// An area for the end of a solid, which keeps it itself: it is not in the element. Null when there is none.
ComplexShape* makeCap(OpenElementState& builder, BuiltRegion area);
// Adds the contours as lines.
void addOutlines(OpenElementState& builder);
