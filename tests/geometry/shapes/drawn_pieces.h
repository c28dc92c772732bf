// Outlines of lines and arcs, as the host interface takes them and as a plain parity test sees them.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "base/vec.h"
#include "rendara.h"

using Outline = std::vector<Vec2d>;

// An arc when it has radii, else a line string.
struct DrawnPiece {
  Outline line;
  Vec2d centre = {}, radii = {};
  double start = 0, sweep = 0;

  static DrawnPiece arc(Vec2d centre, Vec2d radii, double start, double sweep) {
    return {{}, centre, radii, start, sweep};
  }
  static DrawnPiece circle(Vec2d centre, double radius, bool clockwise = false) {
    return arc(centre, {radius, radius}, 0, clockwise ? -2 * M_PI : 2 * M_PI);
  }

  void addTo(RDElement* e, bool flat) const {
    if (radii.x == 0) {
      std::vector<double> xyz;
      for (const Vec2d p : line) xyz.insert(xyz.end(), {p.x, p.y, 0});
      if (flat)
        rd_addLineStrip2d(e, int32_t(line.size()), &line[0].x);
      else
        rd_addLineStrip(e, int32_t(line.size()), xyz.data());
      return;
    }
    const double x[] = {1, 0, 0}, y[] = {0, 1, 0}, c[] = {centre.x, centre.y, 0};
    if (flat)
      rd_addArc2d(e, c, x, radii.x, radii.y, start, sweep);
    else
      rd_addArc(e, c, x, y, radii.x, radii.y, start, sweep);
  }

  Outline points() const {
    if (radii.x == 0) return line;
    Outline points;
    for (int i = 0; i <= 200; ++i) {
      const double t = start + sweep * i / 200;
      points.push_back({centre.x + radii.x * std::cos(t), centre.y + radii.y * std::sin(t)});
    }
    return points;
  }
};

// Whether an odd number of the loops runs around a point, and how far the nearest of them is.
inline bool encloses(const std::vector<Outline>& loops, Vec2d p) {
  bool inside = false;
  for (const Outline& loop : loops)
    for (size_t i = 0, j = loop.size() - 1; i < loop.size(); j = i++) {
      const Vec2d a = loop[i], b = loop[j];
      if ((a.y > p.y) != (b.y > p.y) && p.x < (b.x - a.x) * (p.y - a.y) / (b.y - a.y) + a.x) inside = !inside;
    }
  return inside;
}
inline double distanceTo(const std::vector<Outline>& loops, Vec2d p) {
  double nearest = DBL_MAX;
  for (const Outline& loop : loops)
    for (size_t i = 0, j = loop.size() - 1; i < loop.size(); j = i++) {
      const Vec2d along = loop[j] - loop[i], from = p - loop[i];
      const double length2 = dot(along, along), t = length2 > 0 ? std::clamp(dot(from, along) / length2, 0.0, 1.0) : 0;
      nearest = std::min(nearest, length(from - along * t));
    }
  return nearest;
}
