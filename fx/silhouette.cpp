#include "fx/silhouette.h"

std::optional<float> faceFacing(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective) {
  const Vec3f normal = cross(b - a, c - a);
  const float size = length(normal);
  if (!(size > 0) || !std::isfinite(size)) return std::nullopt;
  const Vec3f n = normal * (1 / size);
  return perspective ? -dot(n, a) : n.z;
}

// Beside a line that runs along x on the screen its pixels stray in y, and the other way round. What counts is how much
// the plane of the face rises toward the eye there, on either side: other faces may lie in it.
float faceInclination(const Vec3f& a, const Vec3f& b, const Vec3f& c, bool perspective) {
  const Vec3f normal = cross(b - a, c - a), ray = perspective ? a * (-1 / a.z) : Vec3f{0, 0, -1};
  const float k = perspective ? a.z / b.z : 1, dx = b.x * k - a.x, dy = b.y * k - a.y;
  const float rise = std::fabs(dx) < std::fabs(dy) ? normal.x : normal.y, facing = dot(normal, ray);
  const float size = std::sqrt(facing * facing + rise * rise);
  return size > 0 ? std::fabs(facing) / size : 1;
}

EdgePushInfo orientedNormals(const Vec3f& a, const Vec3f& b, const Vec3f& thirdA, const Vec3f& thirdB,
                             const Vec3f& normalA, const Vec3f& normalB) {
  const Vec3d inward = to<double>(thirdA) + to<double>(thirdB) - to<double>(a) - to<double>(b);
  const bool outward = dot(inward, to<double>(normalA) + to<double>(normalB)) < 0;
  return {1, true, outward ? normalA : -normalA, outward ? normalB : -normalB};
}
