// What outlines enclose by a plain test, and how often a region covers a point, in the plane z = 0.
#pragma once

#include <cmath>
#include <random>
#include <vector>

#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"

inline double side(Vec2d a, Vec2d b, Vec2d p) { return cross(b - a, p - a); }

// A closed line of many points.
class Ring {
 public:
  void add(size_t degree, size_t count, const Vec3f* points, const float* weights) {
    for (size_t i = 0; degree < 2 && i < count; ++i) add(points[i]);
    if (degree < 2) return;
    float size = 0;
    for (size_t i = 0; i < degree; ++i) size += length(points[i + 1] - points[i]);
    const int steps = std::clamp(int(size / 3), 10, 400);
    for (int i = 0; i <= steps; ++i) add(BezierSeg{degree, points, weights}.pointAt(float(i) / float(steps)));
  }
  void add(Vec3f p) { points_.push_back({p.x, p.y}); }

  // How it runs around a point: the turns, and whether a ray meets it an odd number of times.
  struct Around {
    int turns = 0;
    bool odd = false;
    double nearest = INFINITY;  // its distance from the point
  };
  Around around(Vec2d p) const {
    Around result;
    for (size_t i = 0, before = points_.size() - 1; i < points_.size(); before = i++) {
      const Vec2d a = points_[before], b = points_[i], along = b - a;
      const double t = dot(along, along) > 0 ? std::clamp(dot(p - a, along) / dot(along, along), 0.0, 1.0) : 0;
      result.nearest = std::min(result.nearest, length(a + along * t - p));
      if ((a.y > p.y) == (b.y > p.y) || (side(a, b, p) > 0) != (b.y > a.y)) continue;
      result.odd = !result.odd, result.turns += b.y > a.y ? 1 : -1;
    }
    return result;
  }

 private:
  std::vector<Vec2d> points_;
};

// Pieces that follow each other are joined, and the last to the first.
class Outlines {
 public:
  explicit Outlines(ContourList& contours) {
    for (const ContourList::Loop loop : contours.loops()) {
      Ring& ring = rings_.emplace_back();
      for (const ContourRecord& piece : loop) ring.add(piece.kind, piece.count, piece.points, piece.weights);
    }
  }
  Ring::Around around(Vec2d p) const {
    Ring::Around all;
    for (const Ring& ring : rings_) {
      const Ring::Around one = ring.around(p);
      all = {all.turns + one.turns, all.odd != one.odd, std::min(all.nearest, one.nearest)};
    }
    return all;
  }

 private:
  std::vector<Ring> rings_;
};

// The triangles of a region, and the parts beside its curves.
class Cover {
 public:
  explicit Cover(const BuiltRegion& region) : region_(region) {
    for (const CurvePiece& piece : region.pieces) {
      if (piece.word & CurvePiece::OutlineOnly) continue;
      const Vec3f* points = &region.points[size_t(piece.firstPoint)];
      Ring& ring = besideCurves_.emplace_back();
      ring.add(piece.count() - 1, piece.count(), points,
               piece.firstWeight < 0 ? nullptr : &region.weights[size_t(piece.firstWeight)]);
      if (piece.word & CurvePiece::Inward) ring.add(points[piece.count()]);
    }
  }
  // How often it covers a point.
  int at(Vec2d p) const {
    int count = 0;
    const auto corner = [&](size_t i) {
      const Vec3f q = region_.points[region_.triangles[i]];
      return Vec2d{q.x, q.y};
    };
    for (size_t i = 0; i < region_.triangles.size(); i += 3) {
      const Vec2d a = corner(i), b = corner(i + 1), c = corner(i + 2);
      count += side(a, b, p) > 0 && side(b, c, p) > 0 && side(c, a, p) > 0;
    }
    for (const Ring& ring : besideCurves_) count += ring.around(p).odd;
    return count;
  }

 private:
  const BuiltRegion& region_;
  std::vector<Ring> besideCurves_;
};

// Pieces of any kind that follow each other.
inline void addRandomLoop(RegionTessellator& contours, std::mt19937& random, float scale) {
  const auto place = [&] { return std::uniform_real_distribution<float>(0, scale)(random); };
  contours.pendingFlags = ContourRecord::NewLoop;
  Vec2f last{place(), place()};
  for (size_t pieces = 2 + random() % 5; pieces--;) {
    const size_t degree = 1 + random() % 4;
    const bool rational = degree == 2 && random() % 2;
    std::vector<Vec2f> points = {last};
    while (points.size() <= degree) points.push_back({place(), place()});
    const std::vector<float> weights = {1, 0.3f + place() / scale, 1};
    contours.addPolylineContours(degree, PointArray(points.size(), points.data()), rational ? weights.data() : nullptr);
    last = points.back();
  }
}
