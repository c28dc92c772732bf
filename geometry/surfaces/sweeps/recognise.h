// Sweeps that give a cone, a sphere or a torus.
#pragma once

#include <variant>

#include "kernel/regions/region_tessellator.h"

struct OpenElementState;
struct SweepState;

// Arguments for the functions that add them.
struct SweptCone {
  Vec3d axisA, axisB, centre1, centre2;
  double radius1, radius2;
};
struct SweptSphere {
  Vec3d pole, side, centre;
  double polarRadius, equatorialRadius, start, sweep;
};
struct SweptTorus {
  ArcRecord profile;
};
using SweptSolid = std::variant<std::monostate, SweptCone, SweptSphere, SweptTorus>;

// Of the profiles in the element's tessellator: two circles that lie alike.
SweptSolid recogniseProjection(const RegionTessellator& contours);
// A line, an arc or an ellipse turned around an axis.
SweptSolid recogniseRevolution(const OpenElementState& builder, const SweepState& sweep);
