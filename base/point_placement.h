// Takes points from one space to another, in doubles: corners that elements share come out as the same floats, though
// each element has them from an origin of its own.
#pragma once

#include <cstddef>

#include "base/sse.h"
#include "base/vec.h"

class PointPlacement {
 public:
  PointPlacement(const Mat3d& turn, const Vec3d& origin) : turn_(turn), origin_(origin) {}

  template <class T>
  Vec3f operator()(const Vec3<T>& p) const {
    return to<float>(turn_ * to<double>(p) + origin_);
  }
  template <class T>
  Vec3f operator()(const Vec2<T>& p) const {
    const auto turned = [&](const Vec3d& row) { return row.x * p.x + row.y * p.y; };
    return to<float>(Vec3d{turned(turn_[0]), turned(turn_[1]), turned(turn_[2])} + origin_);
  }

  // Many points, two at a time: that takes less than floats do. All sums run as above.
  void operator()(size_t n, const Vec3f* points, Vec3f* out) const {
    const Row rows[] = {{turn_[0], origin_.x}, {turn_[1], origin_.y}, {turn_[2], origin_.z}};
    size_t i = 0;
    for (; i + 2 <= n; i += 2) {
      const Vec3f &p = points[i], &q = points[i + 1];
      const __m128d first = pairAt(&p.x), second = pairAt(&q.x);
      const __m128d x = _mm_unpacklo_pd(first, second), y = _mm_unpackhi_pd(first, second);
      const __m128d z = _mm_cvtps_pd(_mm_unpacklo_ps(_mm_load_ss(&p.z), _mm_load_ss(&q.z)));
      const auto along = [&](const Row& r) { return _mm_cvtpd_ps(r.x * x + r.y * y + r.z * z + r.origin); };
      const __m128 xy = _mm_unpacklo_ps(along(rows[0]), along(rows[1])), depths = along(rows[2]);
      _mm_storel_pi(reinterpret_cast<__m64*>(&out[i].x), xy), _mm_store_ss(&out[i].z, depths);
      _mm_storeh_pi(reinterpret_cast<__m64*>(&out[i + 1].x), xy);
      _mm_store_ss(&out[i + 1].z, _mm_shuffle_ps(depths, depths, 1));
    }
    if (i < n) out[i] = (*this)(points[i]);
  }

 private:
  struct Row {
    __m128d x, y, z, origin;
    Row(const Vec3d& row, double o)
        : x(_mm_set1_pd(row.x)), y(_mm_set1_pd(row.y)), z(_mm_set1_pd(row.z)), origin(_mm_set1_pd(o)) {}
  };
  static __m128d pairAt(const float* p) {
    return _mm_cvtps_pd(_mm_loadl_pi(__m128{}, reinterpret_cast<const __m64*>(p)));
  }

  Mat3d turn_;
  Vec3d origin_;
};
