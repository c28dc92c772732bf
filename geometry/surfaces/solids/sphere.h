// A spheroid, or a band of one between two circles of latitude.
#pragma once

#include "base/vec.h"
#include "displaylist/geom.h"

struct Sphere : RDGeom {
  Vec3f centre;
  Vec3f equatorX, equatorY, pole;        // half axes
  float startAngle = 0, sweepAngle = 0;  // from the pole, within half a turn

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.sphere = this, GeomCode::Sphere; }
  void releaseStorage(GenericPool& pool) override;

 private:
  Vec3f unmirroredY(const RDDrawContext& context) const;
  bool drawOutline(RDDrawContext& context) const;
  void drawRings(RDDrawContext& context, float pixels) const;
  void drawPatches(RDDrawContext& context) const;
};
