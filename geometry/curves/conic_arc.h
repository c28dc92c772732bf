// An arc or a whole ellipse as a host gives it, with the chain of conic pieces that stands for it.
#pragma once

#include <array>
#include <cstddef>
#include <optional>

#include "base/rings.h"
#include "base/vec.h"
#include "kernel/regions/region_tessellator.h"

struct RDDrawContext;

struct ConicArc : ArcRecord {
  Vec3d axisA, axisB;     // a point at angle t: centre + axisA cos t + axisB sin t
  bool whole = false;     // no sweep was given
  size_t pointCount = 0;  // two a piece, and one
  std::array<Vec3d, 9> points{};
  std::array<double, 9> weights{};
};

// None when something needed is missing or not finite. A sweep ends after a full turn.
std::optional<ConicArc> makeConicArc(const ArcRecord& arc);
std::optional<ConicArc> makeConicArc(const double* center, const double* quaternion, const double* xDir,
                                     const double* yDir, double rx, double ry, const double* start,
                                     const double* sweep);
std::optional<ConicArc> makeConicArc2d(const double* center, double depth, const double* rotation, const double* xDir,
                                       double rx, double ry, const double* start, const double* sweep);

// The ring of an ellipse or an arc in view coordinates, in as many segments as it needs on the screen. Filled ones have
// the corners of arcs in regions: a disc fits into its hole.
Ring ellipseRing(const RDDrawContext& context, Vec3f center, Vec3f axisA, Vec3f axisB, bool filled);
void startAt(Ring& ring, double angle);  // the same ring from another point on
Ring arcRing(const RDDrawContext& context, Vec3f center, Vec3f axisA, Vec3f axisB, double start, double sweep);
