// What a host says of a sweep when it begins one, in its own coordinates.
#pragma once

#include <numbers>

#include "base/vec.h"

struct SweepState {
  bool sound = true;  // else nothing comes of it
  bool capped = false;

  // An extrusion: the profile is scaled around a point on its way.
  Vec3d direction, scalePoint;
  double scale = 1;

  // A revolution along an ellipse, centre + xRadius xAxis cos t + yRadius yAxis sin t.
  Vec3d centre, xAxis, yAxis, axis;
  double xRadius = 1, yRadius = 1, angle = 0;
  // A flat profile cannot be turned. Where the element flattens all that it is given, the direction that it loses runs
  // along the normal of its plane while the sweep is open, and the solid is flattened in the end.
  Vec3d lost, normal;
  Vec3d depthOf(Vec3d v) const { return normal * dot(lost, v); }

  static constexpr double almostOne = 0.99996f;  // as a cosine, and as a part of a turn
  bool isWholeTurn() const { return std::abs(angle) > 2 * std::numbers::pi * almostOne; }
};
