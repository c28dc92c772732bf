// A planar polygon of an element, filled or as its outline.
#pragma once

#include <cstdint>

#include "base/vec.h"
#include "displaylist/geom.h"
#include "geometry/curves/stored_points.h"

struct Shape : RDGeom {
  uint32_t count = 0;  // corners; the points end with a copy of the first one
  StoredPoints points;
  Vec3f normal{0, 0, 1};
  uint32_t indexCount = 0;
  uint16_t* indices = nullptr;  // three a triangle
  int16_t fill = 0;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.shape = this, GeomCode::Shape; }
  PointArray path() const override { return points.first(count); }
  bool isFilled() const override { return fill != 0; }
  RDGeom* clone(GenericPool& pool) const override;
  void releaseStorage(GenericPool& pool) override;
};
