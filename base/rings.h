// Rings of points, and the walks that join two of them with faces.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numbers>
#include <utility>

#include "base/vec.h"

// An ellipse, or an arc of one, in equal steps: point i lies at centre + a cos t + b sin t, with t = i sweep /
// segments.
struct Ring {
  static constexpr double FullTurn = 2 * std::numbers::pi;

  Vec3f centre, a, b;
  size_t segments = 0;  // 0: a single point
  double sweep = FullTurn;

  bool isPoint() const { return !segments || (a == Vec3f() && b == Vec3f()); }
  size_t pointCount() const { return segments + 1; }  // the last one of a full turn repeats the first
  float around() const { return float(std::numbers::pi) * (length(a) + length(b)); }  // about, of a full turn
};

// Visits the points of a ring in order.
class RingWalk {
 public:
  explicit RingWalk(const Ring& ring) : ring_(ring) {
    const double step = ring.segments ? ring.sweep / double(ring.segments) : 0;
    stepCos_ = std::cos(step), stepSin_ = std::sin(step);
  }

  // The point that is due; the walk moves on to the following one.
  Vec3f next() {
    const Vec3f point = ring_.centre + (ring_.a * float(cos_) + ring_.b * float(sin_));
    if (++index_ == ring_.segments && ring_.sweep == Ring::FullTurn) {
      cos_ = 1, sin_ = 0;
    } else {
      const double c = cos_;
      cos_ = c * stepCos_ - sin_ * stepSin_, sin_ = sin_ * stepCos_ + c * stepSin_;
    }
    return point;
  }

 private:
  Ring ring_;
  double cos_ = 1, sin_ = 0, stepCos_, stepSin_;
  size_t index_ = 0;
};

// Spreads the m points of a ring over n slots, m <= n: f(slot, point, repeated). Every slot gets a partner on a ring of
// n points.
template <class F>
void spread(const Ring& ring, size_t n, F&& f) {
  if (n == 0) return;
  const size_t m = ring.pointCount();
  RingWalk walk(ring);
  Vec3f point = walk.next();
  f(size_t(0), point, false);
  size_t error = n - 1;
  for (size_t i = 1; i < n; ++i) {
    error += 2 * (m - 1);
    const bool moves = error > 2 * (n - 1);
    if (moves) {
      point = walk.next();
      error -= 2 * (n - 1);
    }
    f(i, point, !moves);
  }
}

// Brings the far ring of a cone to the n points of the near one, whose normals are there already (or null). Where the
// far one has fewer points, but not so few that it is nearly a point, faces that meet in one share their normal.
// Texture coordinates, if there are any, tell how far around the ring a point lies.
inline void matchRing(const Ring& ring, size_t n, Vec3f* points, Vec3f* normals, Vec2f* texCoords = nullptr) {
  const bool smooth = normals && ring.segments > (n - 1) / 2 && ring.segments < n - 1;
  size_t corner = 0;
  spread(ring, n, [&](size_t slot, const Vec3f& point, bool repeated) {
    points[slot] = point;
    corner += slot && !repeated;
    if (texCoords && ring.segments) texCoords[slot].x = float(corner) / float(ring.segments);
    if (smooth && repeated) normals[slot - 1] = normals[slot] = normalized(normals[slot - 1] + normals[slot]);
  });
}

// The normals of the far ring of a cone at n slots, where what lies between those of corners counts.
// They are as long as the ring is wide, so that they turn around the axis as the face does: an apex has next to none.
inline void matchNormals(const Ring& near, const Ring& far, Ring normals, size_t n, Vec3f* out) {
  const auto width = [](const Ring& ring) { return std::sqrt(dot(ring.a, ring.a) + dot(ring.b, ring.b)); };
  const float share = std::max(width(far) / width(near), 1e-3f);
  normals.segments = far.segments;
  spread(normals, n, [&](size_t slot, const Vec3f& normal, bool) { out[slot] = normalized(normal) * share; });
}

// Joins two rings of m and n segments along the longer one: f(i, i2, j, j2) for a quad i, i2, j2, j between point
// numbers of the first and the second ring. The shorter one stands still (j2 = j) where a triangle fits in. `error` is
// where the walk starts between two of its steps: the longer count puts them in the middle.
template <class F>
void stitch(size_t m, size_t n, F&& f, size_t error) {
  const bool firstLeads = m >= n;
  const size_t lead = std::max(m, n), follow = std::min(m, n);
  for (size_t i = 0, j = 0; i < lead; ++i) {
    error += 2 * follow;
    const size_t j2 = error > 2 * lead ? j + 1 : j;
    if (j2 != j) error -= 2 * lead;
    firstLeads ? f(i, i + 1, j, j2) : f(j, j2, i, i + 1);
    j = j2;
  }
}
template <class F>
void stitch(size_t m, size_t n, F&& f) {
  stitch(m, n, f, std::max(m, n));
}

// Whether quads i, i + 1, j + 1, j between a ring of m points and one of n that follows it turn to the side of the
// normals. The first one decides that clearly does, else the one that does so most: at a sharp rim they differ. Edges
// whose squared length is within the tolerance decide nothing; when all are, the order stays.
inline bool ringsFaceNormals(const Vec3f* positions, const Vec3f* normals, size_t m, size_t n, float tolerance2) {
  if (m < 1 || n < 1 || m + n < 3) return true;
  const Vec3f *a = positions, *b = positions + m;
  float clearest = 0;
  bool faces = true;
  stitch(m - 1, n - 1, [&](size_t i, size_t i2, size_t j, size_t j2) {
    if (clearest > 1) return;
    const Vec3f across = b[j] - a[i];
    if (!(dot(across, across) > tolerance2)) return;
    Vec3f along = a[i2] - a[i];
    if (!(dot(along, along) > tolerance2)) along = b[j2] - b[j];
    if (!(dot(along, along) > tolerance2)) return;
    const float side = dot(normals[i] + normals[i2], normalized(cross(along, across)));
    if (std::fabs(side) > clearest) clearest = std::fabs(side), faces = side > 0;
  });
  return faces;
}

// The same for one of these quads; where its normals hardly tell, it turns like the others.
inline bool quadFacesNormals(const Vec3f* positions, const Vec3f* normals, const size_t (&corners)[4], bool others) {
  const auto [a, b, c, d] = corners;
  const Vec3f area = cross(positions[c] - positions[a], positions[d] - positions[b]);
  const float side = dot(area, normals[a] + normals[b] + normals[c] + normals[d]);
  return side * side > 0.01f * dot(area, area) ? side > 0 : others;
}

// Whether the way from a ring of m segments to one of n turns back, or nearly, on a side of them: beyond the axis of a
// bend that is thicker than its path is wide.
inline bool ringsFold(const Vec3f* a, size_t m, const Vec3f* b, size_t n) {
  const auto way = [&](size_t quarter) { return b[n * quarter / 4] - a[m * quarter / 4]; };
  const Vec3f along = way(0) + way(1) + way(2) + way(3);
  const float x = dot(way(0) - way(2), along), y = dot(way(1) - way(3), along), least = 0.4f * dot(along, along);
  return x * x + y * y >= least * least;
}

// Joins a ring of m segments, whose points begin at a, to one of n at b: f(corners) for each quad, which turns to the
// side of its normals. `front` is what ringsFaceNormals said.
template <class F>
void joinRings(const Vec3f* positions, const Vec3f* normals, size_t a, size_t m, size_t b, size_t n, bool front,
               F&& f) {
  const bool folds = normals && ringsFold(positions + a, m, positions + b, n);
  stitch(m, n, [&](size_t i, size_t i2, size_t j, size_t j2) {
    size_t corners[] = {a + i, a + i2, b + j2, b + j};
    if (!(folds ? quadFacesNormals(positions, normals, corners, front) : front)) std::swap(corners[1], corners[3]);
    f(corners);
  });
}
