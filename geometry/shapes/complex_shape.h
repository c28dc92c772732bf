// The element that holds a region.
#pragma once

#include "displaylist/geom.h"
#include "geometry/shapes/region.h"

struct ComplexShape : RDGeom {
  Region region;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.complexShape = this, GeomCode::ComplexShape; }
  bool isFilled() const override { return region.fill != 0; }
  bool isOutline() const override { return region.fill == 0; }
  RDGeom* clone(GenericPool& pool) const override;
  void releaseStorage(GenericPool& pool) override;
};
