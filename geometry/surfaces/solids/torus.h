// An ellipse that is carried along an elliptic path around an axis: a ring, or a bend of a pipe.
#pragma once

#include <array>
#include <cstddef>

#include "base/rings.h"
#include "base/vec.h"
#include "displaylist/geom.h"

struct OpenElementState;
struct RangeRecord;

// As a host gives it.
struct TorusInput {
  Vec3d profileA, profileB, profileCentre;  // the profile: half axes and centre
  Vec3d pathA, pathB, pathCentre;           // the path, which is led through the profile's centre
  Vec3d axis;                               // of the turn; zero: square to the path
  double sweep;
  bool capped;
};

struct Torus : RDGeom {
  // What turns with the profile: at angle t the frame is radial (pathU cos t + pathV sin t), axial, and along the path
  // (sideU cos t + sideV sin t).
  Vec3f centre, pathU, pathV, axis, sideU, sideV;
  float radius = 0;
  float startAngle = 0, sweepAngle = 0;
  Vec3f profileU, profileV;  // half axes of the profile in this frame
  Vec3f reach;               // how far the torus lies from its path at most
  bool capped = false, whole = false;

  // False when the input makes none.
  bool set(const OpenElementState& space, const TorusInput& input);
  void growRange(RangeRecord& range) const;

  void draw(RDDrawContext& context) override;
  GeomCode classify(GeomByType& out) override { return out.torus = this, GeomCode::Torus; }
  void releaseStorage(GenericPool& pool) override;
};
