#include "fx/silhouette.h"

std::optional<float> faceFacing(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective) {
  const Vec3f normal = cross(b - a, c - a);
  const float size = length(normal);
  if (!(size > 0) || !std::isfinite(size)) return std::nullopt;
  const Vec3f n = normal * (1 / size);
  return perspective ? -dot(n, a) : n.z;
}

namespace {

// The sine of the angle between two directions, 1 when they point apart.
float turnFrom(const Vec3f& u, const Vec3f& v) {
  const float c = dot(normalized(u), normalized(v));
  return c >= 0 ? std::sqrt(std::max(0.0f, 1 - c * c)) : 1;
}

float inclinationInPerspective(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  constexpr float near = 0.0004f;  // on the plane of b, where all three are compared
  const float kc = b.z / c.z, ka = b.z / a.z;
  const Vec2f toC = {c.x * kc - b.x, c.y * kc - b.y}, toA = {a.x * ka - b.x, a.y * ka - b.y};
  if (length(toC) < near) return b.z <= c.z ? 0 : 1;
  if (length(toA) < near) return 1;
  const size_t major = std::fabs(toA.x) < std::fabs(toA.y) ? 1 : 0;
  const float f = c[major] - b[major];
  if (std::fabs(f) < near) return c.z >= b.z ? turnFrom(c - b, -b) : 1;
  const float t = (a[major] - b[major]) / f;
  const Vec3f u = b + (c - b) * t - a;
  return turnFrom(t < 0 ? -u : u, -a);
}

}  // namespace

float faceInclination(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective) {
  if (perspective) return inclinationInPerspective(a, b, c);
  // Along the longer direction of the edge, as seen, c is carried onto the edge's own place; what is left of it beside
  // the edge and in depth tells the slope.
  const Vec3f d = b - a, e = c - a;
  const size_t major = std::fabs(d.x) < std::fabs(d.y) ? 1 : 0, minor = 1 - major;
  if (major == 0 && d.x == 0) return 1;
  float beside, depth;
  if (e[major] == 0) {
    if (e.z <= 0) return 1;
    beside = e[minor], depth = e.z;
  } else {
    const float s = d[major] / e[major];
    depth = e.z * s - d.z;
    if (s * depth < 0) return 1;
    beside = e[minor] * s - d[minor];
  }
  const float size = std::sqrt(beside * beside + depth * depth);
  return size > 0 ? std::fabs(beside) / size : 1;
}

EdgePushInfo orientedNormals(const Vec3f& a, const Vec3f& b, const Vec3f& thirdA, const Vec3f& thirdB,
                             const Vec3f& normalA, const Vec3f& normalB) {
  const Vec3d inward = to<double>(thirdA) + to<double>(thirdB) - to<double>(a) - to<double>(b);
  const bool outward = dot(inward, to<double>(normalA) + to<double>(normalB)) < 0;
  return {1, true, outward ? normalA : -normalA, outward ? normalB : -normalB};
}
