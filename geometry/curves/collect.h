// Points of an adder on their way into the shape, string or profile that its element collects.
#pragma once

#include <cstddef>
#include <type_traits>
#include <vector>

#include "displaylist/builder.h"
#include "kernel/regions/region_tessellator.h"

// A line string (degree 1), or Bezier segments that share their ends, in the element's floats.
inline void collect(OpenElementState& builder, size_t degree, std::vector<Vec3f> points,
                    const float* weights = nullptr) {
  // Shapes and strings of a 2-D element lie in its plane, whatever they are made of; sweeps leave it.
  const OpenConstruct& construct = builder.construct;
  if (builder.head->is2d() && construct.mode != OpenConstruct::Mode::None &&
      construct.sweep == OpenConstruct::Sweep::None)
    for (Vec3f& p : points) p.z = 0;
  builder.tessellator->addPolylineContours(degree, {points.size(), points.data()}, weights);
  if (builder.construct.inProjectSweep()) builder.tessellator->endLoop();
}

template <class In>
std::vector<Vec3f> localPoints(const OpenElementState& builder, size_t n, const In* in) {
  std::vector<Vec3f> points(n);
  builder.toLocal(n, in, points.data());
  if (std::is_same_v<In, Vec2d> && builder.head->is2d())
    for (Vec3f& p : points) p.z = 0;
  return points;
}
