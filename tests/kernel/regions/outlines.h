// Outlines for regions, what they enclose by a plain test, and how often a region covers a point.
#pragma once

#include <cmath>
#include <random>
#include <vector>

#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"

inline double side(Vec2d a, Vec2d b, Vec2d p) { return cross(b - a, p - a); }

// Many points on a piece.
inline std::vector<Vec3f> traced(size_t degree, const Vec3f* points, const float* weights, size_t count) {
  std::vector<Vec3f> line;
  if (degree < 2) return {points, points + count};
  for (int i = 0; i <= 2000; ++i) line.push_back(BezierSeg{degree, points, weights}.pointAt(float(i) / 2000));
  return line;
}

// How an outline runs around a point of the plane z = 0: the turns, and whether a ray meets it an odd number of times.
struct Around {
  int turns = 0;
  bool odd = false;
  double nearest = INFINITY;  // its distance from the point
  void edge(Vec3f from, Vec3f to, Vec2d p) {
    const Vec2d a{from.x, from.y}, b{to.x, to.y}, along = b - a;
    const double t = dot(along, along) > 0 ? std::clamp(dot(p - a, along) / dot(along, along), 0.0, 1.0) : 0;
    nearest = std::min(nearest, length(a + along * t - p));
    if ((a.y > p.y) == (b.y > p.y)) return;
    if ((side(a, b, p) > 0) != (b.y > a.y)) return;
    odd = !odd, turns += b.y > a.y ? 1 : -1;
  }
};

// Pieces that follow each other are joined, and the last to the first.
inline Around around(RegionTessellator& contours, Vec2d p) {
  Around result;
  for (const ContourList::Loop loop : contours.contours.loops()) {
    Vec3f last = loop.back().last();
    for (const ContourRecord& piece : loop)
      for (const Vec3f q : traced(piece.kind, piece.points, piece.weights, piece.count))
        result.edge(last, q, p), last = q;
  }
  return result;
}

// The triangles over a point, and the parts beside curves.
inline int coverage(const BuiltRegion& region, Vec2d p) {
  int count = 0;
  const auto at = [&](size_t i) { return Vec2d{region.points[i].x, region.points[i].y}; };
  for (size_t i = 0; i < region.triangles.size(); i += 3) {
    const Vec2d a = at(region.triangles[i]), b = at(region.triangles[i + 1]), c = at(region.triangles[i + 2]);
    count += side(a, b, p) > 0 && side(b, c, p) > 0 && side(c, a, p) > 0;
  }
  for (const CurvePiece& piece : region.pieces) {
    if (piece.word & CurvePiece::OutlineOnly) continue;
    const Vec3f* points = &region.points[size_t(piece.firstPoint)];
    std::vector<Vec3f> line = traced(piece.count() - 1, points,
                                     piece.firstWeight < 0 ? nullptr : &region.weights[size_t(piece.firstWeight)], 0);
    if (piece.word & CurvePiece::Inward) line.push_back(points[piece.count()]);
    Around beside;
    for (size_t i = 0; i < line.size(); ++i) beside.edge(line[i], line[(i + 1) % line.size()], p);
    count += beside.odd;
  }
  return count;
}
