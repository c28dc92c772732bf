#include "kelvor/project.h"

#include <algorithm>
#include <cmath>

namespace kelvor {

void Projection::define(const KelvorView& view, const float* m, const Rect& viewport) {
  perspective = view.perspective, farZ = -view.far;
  std::copy_n(m, 16, m_);
  left = float(viewport.x), top = float(viewport.y);
  right = float(int64_t(viewport.x) + viewport.w), bottom = float(int64_t(viewport.y) + viewport.h);
  halfWidth = float(viewport.w) * 0.5f, halfHeight = float(viewport.h) * 0.5f;
  centreX = left + halfWidth, centreY = top + halfHeight;
  depthScale = -(m[14] / m[10]);
  ax_ = halfWidth * m[0], bx_ = halfWidth * m[4], ex_ = halfWidth * m[8], dx_ = halfWidth * m[12] + centreX;
  ay_ = -(halfHeight * m[1]), by_ = -(halfHeight * m[5]), ey_ = -(halfHeight * m[9]);
  dy_ = centreY - halfHeight * m[13];
}

inline bool Projection::within(float x, float y) const {  // false for what is not a number
  return x >= left - 0.25f && x <= right + 0.25f && y >= top - 0.25f && y <= bottom + 0.25f;
}

inline Vec3f Projection::parallel(const Vec3f& p) const {
  // What lies on whole pixels stays there: rounding noise would give a face a column more.
  const auto subpixel = [](float v) { return v + 49152.0f - 49152.0f; };  // 1/256 of a pixel up to 16384 pixels
  return {subpixel(ax_ * p.x + bx_ * p.y - ex_ * p.z + dx_), subpixel(ay_ * p.x + by_ * p.y - ey_ * p.z + dy_),
          m_[10] * p.z + 1.0f - m_[14]};
}

inline bool Projection::project(const Vec3f& p, Vec3f& out) const {
  if (!perspective) {
    out = parallel(p);
    return within(out.x, out.y) && out.z >= 0 && out.z <= 1;
  }
  if (!(p.z >= farZ && p.z <= -depthScale)) return false;
  const float s = -1 / p.z;
  out = {onGrid((ax_ * p.x + bx_ * p.y) * s + (dx_ + ex_)), onGrid((ay_ * p.x + by_ * p.y) * s + (dy_ + ey_)),
         depthScale * s};
  return within(out.x, out.y);
}

inline uint8_t Projection::clip(const Vec3f& p, Vec3f& out) const {
  uint8_t code = 0;
  if (perspective) {
    const float w = -p.z;
    out = {m_[0] * p.x + m_[4] * p.y - m_[8] * p.z + m_[12], -(m_[1] * p.x + m_[5] * p.y - m_[9] * p.z + m_[13]), w};
    code |= (out.x < -w) | (out.x > w) << 1 | (out.y < -w) << 2 | (out.y > w) << 3;
    code |= p.z < farZ ? ClipCode::Far : p.z > -depthScale ? ClipCode::Near : 0;
  } else {
    out = parallel(p);
    code |= out.x < left - 0.25f ? 1 : out.x > right + 0.25f ? 2 : 0;
    code |= out.y < top - 0.25f ? 4 : out.y > bottom + 0.25f ? 8 : 0;
    code |= out.z < 0 ? ClipCode::Far : out.z > 1 ? ClipCode::Near : 0;
  }
  return isFinite(out) ? code : code | ClipCode::NotFinite;
}

bool Projection::project(size_t count, const Vec3f* points, Vec3f* out) const {
  for (size_t i = 0; i < count; ++i)
    if (!project(points[i], out[i])) return false;
  return true;
}

void Projection::clip(size_t count, const Vec3f* points, Vec3f* out, uint8_t* codes) const {
  for (size_t i = 0; i < count; ++i) codes[i] = clip(points[i], out[i]);
}

Vec3f Projection::inView(const Vec3f& place) const {
  const float z = perspective ? -depthScale / place.z : (place.z - 1 + m_[14]) / m_[10];
  const float x = perspective ? (place.x - dx_ - ex_) * -z : place.x - dx_ + ex_ * z;
  const float y = perspective ? (place.y - dy_ - ey_) * -z : place.y - dy_ + ey_ * z;
  const float area = ax_ * by_ - bx_ * ay_;
  return {(x * by_ - y * bx_) / area, (y * ax_ - x * ay_) / area, z};
}

}  // namespace kelvor
