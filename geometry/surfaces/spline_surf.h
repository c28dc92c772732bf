// A B-spline surface of an element, kept as Bezier patches.
#pragma once

#include "displaylist/geom.h"
#include "geometry/surfaces/surface_net.h"

struct SplineSurf : RDGeom {
  SurfaceNet net;  // its arrays lie in one block, behind the points
  TextureRows textureRows;

  void draw(RDDrawContext& context) override { drawSurface(context, net); }
  GeomCode classify(GeomByType& out) override { return out.splineSurf = this, GeomCode::SplineSurf; }
  PointArray path() const override { return {net.count[0] * net.count[1], net.points}; }
  void releaseStorage(GenericPool& pool) override;
};
