// A cone between two ellipses in parallel planes. It is kept as such, and becomes as many faces as a view needs.
#pragma once

#include <array>

#include "base/vec.h"
#include "displaylist/geom.h"

struct OpenElementState;
struct RangeRecord;

// As a host gives it.
struct ConeInput {
  const double *axisA, *axisB, *centre1, *centre2;
  double radius1, radius2;
  bool capped;

  bool isSound() const;
  bool isNothing() const;
};

struct Cone : RDGeom {
  Vec3f axisA, axisB;
  std::array<Vec3f, 2> centre;
  std::array<float, 2> radius{};
  bool capped = false;

  Cone() = default;
  Cone(const OpenElementState& space, const ConeInput& input);
  void growRange(RangeRecord& range) const;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.cone = this, GeomCode::Cone; }
  void releaseStorage(GenericPool& pool) override;

 private:
  void drawLarge(RDDrawContext& context) const;
  void drawLargeSide(RDDrawContext& context) const;
  void drawLargeCaps(RDDrawContext& context) const;
};
