// Rings of points in recurrence form, and the walks that join two of them with faces.
#pragma once

#include <algorithm>
#include <cstddef>

#include "base/vec.h"

// Offsets from a centre: each is k times the one before, less the one before that. With k = 2 cos(t) they lie on an
// ellipse, an angle t apart.
struct Ring {
  Vec3f first, second;
  float k = 0;

  // The offset that is due; the ring moves on to the following one.
  Vec3f next() {
    const Vec3f offset = first;
    first = second;
    second = second * k - offset;
    return offset;
  }
};

// Spreads m points of a ring over n slots, m <= n: f(slot, offset, repeated). Every slot gets a partner on a ring of n.
template <class F>
void spread(Ring ring, size_t n, size_t m, F&& f) {
  if (n == 0 || m == 0) return;
  Vec3f offset = ring.next();
  f(size_t(0), offset, false);
  size_t error = n - 1;
  for (size_t i = 1; i < n; ++i) {
    error += 2 * (m - 1);
    const bool moves = error > 2 * (n - 1);
    if (moves) {
      offset = ring.next();
      error -= 2 * (n - 1);
    }
    f(i, offset, !moves);
  }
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
// normals. Edges whose squared length is within the tolerance decide nothing; when all are, the order stays.
inline bool ringsFaceNormals(const Vec3f* positions, const Vec3f* normals, size_t m, size_t n, float tolerance2) {
  if (m < 2 || n < 2) return true;
  const Vec3f *a = positions, *b = positions + m;
  bool decided = false, faces = true;
  stitch(m - 1, n - 1, [&](size_t i, size_t i2, size_t j, size_t j2) {
    if (decided) return;
    const Vec3f across = b[j] - a[i];
    if (!(dot(across, across) > tolerance2)) return;
    Vec3f along = a[i2] - a[i];
    if (!(dot(along, along) > tolerance2)) along = b[j2] - b[j];
    if (!(dot(along, along) > tolerance2)) return;
    decided = true;
    faces = dot(normals[i], cross(along, across)) > 0;
  });
  return faces;
}
