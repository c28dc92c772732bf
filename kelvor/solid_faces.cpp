#include "kelvor/solid_faces.h"

#include <algorithm>

#include "base/rings.h"
#include "kelvor/lighting.h"

namespace kelvor {

void SolidFaces::begin(size_t count, bool lit) {
  positions_.resize(count), normals_.resize(lit ? count : 0);
  faces_.clear();
}

// A full turn ends exactly where it began.
void SolidFaces::add(size_t start, const Ring& ring, const Ring* normals, bool unitNormals) {
  RingWalk points(ring);
  for (size_t i = 0; i < ring.segments; ++i) positions_[start + i] = points.next();
  positions_[start + ring.segments] = ring.segments ? positions_[start] : points.next();
  if (!normals) return;
  RingWalk walk(*normals);
  for (size_t i = 0; i < ring.pointCount(); ++i) {
    const Vec3f n = walk.next();
    normals_[start + i] = unitNormals ? n : unit(n);
  }
}

bool SolidFaces::turnsOut(size_t m, size_t n, float tolerance2) const {
  return normals_.empty() || ringsFaceNormals(positions_.data(), normals_.data(), m, n, tolerance2);
}

// Quads between two rings, whose first points and segments are given.
void SolidFaces::join(size_t a, size_t m, size_t b, size_t n, bool front) {
  const Vec3f* const normals = normals_.empty() ? nullptr : normals_.data();
  joinRings(positions_.data(), normals, a, m, b, n, front, [&](const size_t(&quad)[4]) {
    for (const size_t v : quad) faces_.push_back(uint32_t(v));
  });
}

void SolidFaces::takeSide(Take take) {
  take({positions_.size(),
        positions_.data(),
        normals_.empty() ? nullptr : normals_.data(),
        nullptr,
        {4, faces_.size() / 4, nullptr, faces_.data()}});
}

// Triangles around the middle of a ring of n points, the last of which repeats the first.
void SolidFaces::takeCap(size_t start, size_t n, const Ring& ring, Take take) {
  if (n < 3) return;
  cap_.assign(&positions_[start], &positions_[start + n - 1]);
  cap_.push_back(ring.centre);
  faces_.clear();
  for (size_t i = 0; i < n - 1; ++i)
    for (const size_t v : {n - 1, i ? i - 1 : n - 2, i}) faces_.push_back(uint32_t(v));
  const Vec3f normal = cross(ring.a, ring.b);
  take({n, cap_.data(), nullptr, &normal, {3, n - 1, nullptr, faces_.data()}});
}

void SolidFaces::make(const ConeSet& cone, float tolerance2, Take take) {
  const Ring &near = cone.rings[0], &far = cone.rings[1];
  const size_t n = near.pointCount();
  if (n < 2) return;
  begin(2 * n, cone.normals);
  add(0, near, cone.normals, cone.unitNormals);
  std::copy_n(normals_.begin(), normals_.empty() ? 0 : n, normals_.begin() + ptrdiff_t(normals_.empty() ? 0 : n));
  matchRing(far, n, &positions_[n], normals_.empty() ? nullptr : &normals_[n]);
  positions_[2 * n - 1] = positions_[n];
  join(0, n - 1, n, n - 1, turnsOut(n, n, tolerance2));
  takeSide(take);
  if (cone.caps[0]) takeCap(0, n, near, take);
  if (cone.caps[1]) takeCap(n, n, far, take);
}

void SolidFaces::make(const RingStack& stack, float tolerance2, Take take) {
  const auto rings = stack.rings;
  const size_t total = mostVertices(stack);
  if (rings.size() < 2) return;
  begin(total, stack.normals);
  for (size_t r = 0, start = 0; r < rings.size(); start += rings[r++].pointCount())
    add(start, rings[r], stack.normals ? &stack.normals[r] : nullptr, stack.unitNormals);
  const bool front = turnsOut(rings[0].pointCount(), rings[1].pointCount(), tolerance2);
  for (size_t r = 1, start = 0; r < rings.size(); ++r) {
    const size_t next = start + rings[r - 1].pointCount();
    join(start, rings[r - 1].segments, next, rings[r].segments, front);
    start = next;
  }
  takeSide(take);
  if (stack.closed) return;
  const Ring& last = rings.back();
  if (stack.caps[0]) takeCap(0, rings[0].pointCount(), rings[0], take);
  if (stack.caps[1]) takeCap(total - last.pointCount(), last.pointCount(), last, take);
}

size_t mostFaces(const ConeSet& cone) { return 3 * cone.rings[0].segments; }

size_t mostVertices(const ConeSet& cone) { return 2 * cone.rings[0].pointCount(); }

size_t mostVertices(const RingStack& stack) {
  size_t vertices = 0;
  for (const Ring& ring : stack.rings) vertices += ring.pointCount();
  return vertices;
}

size_t mostFaces(const RingStack& stack) {
  size_t faces = stack.rings.front().segments + stack.rings.back().segments;
  for (size_t r = 1; r < stack.rings.size(); ++r)
    faces += std::max(stack.rings[r - 1].segments, stack.rings[r].segments);
  return faces;
}

}  // namespace kelvor
