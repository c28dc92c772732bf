#include "kelvor/project.h"

#include <algorithm>
#include <cstring>

#include "base/packed.h"

namespace kelvor {

void Projection::define(const KelvorView& view, const float* m, const Rect& viewport) {
  perspective = view.perspective, mirrored = view.mirrored, farZ = -view.far;
  if (viewport == viewport_ && !std::memcmp(m, m_, sizeof m_)) return;
  viewport_ = viewport;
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

// What a parallel view does to a point.
class Projection::Parallel {
 public:
  explicit Parallel(const Projection& p)
      : x_{p.ax_, p.ay_, 0, 0},
        y_{p.bx_, p.by_, 0, 0},
        z_{p.ex_, p.ey_, -p.m_[10], 0},
        to_{p.dx_, p.dy_, 1, 0},
        depth_{0, 0, p.m_[14], 0} {}
  Packed operator()(const Vec3f& p) const {
    // What lies on whole pixels stays there: rounding noise would give a face a column more.
    constexpr Packed subpixel = {49152, 49152, 0, 0};  // 1/256 of a pixel up to 16384 pixels
    return x_ * p.x + y_ * p.y - z_ * p.z + to_ - depth_ + subpixel - subpixel;
  }

 private:
  Packed x_, y_, z_, to_, depth_;
};

inline bool Projection::project(const Vec3f& p, Vec3f& out) const {
  if (!(p.z >= farZ && p.z <= -depthScale)) return false;
  const float s = -1 / p.z;
  out = {onGrid((ax_ * p.x + bx_ * p.y) * s + (dx_ + ex_)), onGrid((ay_ * p.x + by_ * p.y) * s + (dy_ + ey_)),
         depthScale * s};
  // False for what is not a number.
  return out.x >= left - 0.25f && out.x <= right + 0.25f && out.y >= top - 0.25f && out.y <= bottom + 0.25f;
}

inline uint8_t Projection::clip(const Vec3f& p, Vec3f& out) const {
  const float w = -p.z;
  out = {m_[0] * p.x + m_[4] * p.y - m_[8] * p.z + m_[12], -(m_[1] * p.x + m_[5] * p.y - m_[9] * p.z + m_[13]), w};
  uint8_t code = (out.x < -w) | (out.x > w) << 1 | (out.y < -w) << 2 | (out.y > w) << 3;
  code |= p.z < farZ ? ClipCode::Far : p.z > -depthScale ? ClipCode::Near : 0;
  return isFinite(out) ? code : code | ClipCode::NotFinite;
}

inline uint8_t Projection::clipParallel(const Vec3f& p) const {
  uint8_t code = p.x < left - 0.25f ? 1 : p.x > right + 0.25f ? 2 : 0;
  code |= p.y < top - 0.25f ? 4 : p.y > bottom + 0.25f ? 8 : 0;
  code |= p.z < 0 ? ClipCode::Far : p.z > 1 ? ClipCode::Near : 0;
  return isFinite(p) ? code : code | ClipCode::NotFinite;
}

bool Projection::project(size_t count, const Vec3f* points, Vec3f* out) const {
  if (perspective) {
    for (size_t i = 0; i < count; ++i)
      if (!project(points[i], out[i])) return false;
    return true;
  }
  const Parallel onRaster(*this);
  const Packed low = {left - 0.25f, top - 0.25f, 0, 0}, high = {right + 0.25f, bottom + 0.25f, 1, 0};
  Packed within = _mm_cmpeq_ps(low, low);
  for (size_t i = 0; i < count; ++i) {
    const Packed p = onRaster(points[i]);
    store(out[i], p);
    within = _mm_and_ps(within, _mm_and_ps(_mm_cmpge_ps(p, low), _mm_cmple_ps(p, high)));
  }
  return _mm_movemask_ps(within) == 15;
}

void Projection::clip(size_t count, const Vec3f* points, Vec3f* out, uint8_t* codes) const {
  if (perspective) {
    for (size_t i = 0; i < count; ++i) codes[i] = clip(points[i], out[i]);
    return;
  }
  const Parallel onRaster(*this);
  for (size_t i = 0; i < count; ++i) store(out[i], onRaster(points[i])), codes[i] = clipParallel(out[i]);
}

Vec3f Projection::inView(const Vec3f& place) const {
  const float z = perspective ? -depthScale / place.z : (place.z - 1 + m_[14]) / m_[10];
  const float x = perspective ? (place.x - dx_ - ex_) * -z : place.x - dx_ + ex_ * z;
  const float y = perspective ? (place.y - dy_ - ey_) * -z : place.y - dy_ + ey_ * z;
  const float area = ax_ * by_ - bx_ * ay_;
  return {(x * by_ - y * bx_) / area, (y * ax_ - x * ay_) / area, z};
}

}  // namespace kelvor
