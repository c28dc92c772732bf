// Long line strips are carried into view coordinates and thinned to half-pixel steps in one pass.
#pragma once

#include <cfloat>
#include <cmath>
#include <cstddef>
#include <type_traits>

#include "base/point_placement.h"
#include "draw/draw_context.h"

namespace thinning {

// Takes points of any kind into the view.
template <class Point>
class ToView {
 public:
  using T = decltype(Point::x);

  explicit ToView(const Placement& placement)
      : place_(placement.rotationD, std::is_same_v<T, double> ? placement.translation : placement.originView) {}

  Vec3f operator()(const Point& p) const {
    if constexpr (std::is_same_v<T, double>) {
      if (p.x == DBL_MAX) return {FLT_MAX, FLT_MAX, FLT_MAX};
    }
    return place_(p);
  }

 private:
  PointPlacement place_;  // a copy: the output cannot alias it
};

inline float squared(float x) { return x * x; }

// Whether a point is within half a pixel of the last kept one, in a parallel view.
class ParallelNear {
 public:
  explicit ParallelNear(const RDRenderState& view)
      : x2_(squared(0.5f / view.pixelsPerUnit[0])),
        y2_(squared(0.5f / view.pixelsPerUnit[1])),
        z2_(squared(view.depthEpsilon)) {}
  void look(Vec3f) {}
  void keep(Vec3f) {}
  bool operator()(Vec3f kept, Vec3f p) const {
    return squared(p.x - kept.x) < x2_ && squared(p.y - kept.y) < y2_ && squared(p.z - kept.z) < z2_;
  }
  bool atEnd(Vec3f kept, Vec3f p) const { return (*this)(kept, p); }

 private:
  float x2_, y2_, z2_;
};

// The same in a perspective view, where half a pixel grows with the depth.
class PerspectiveNear {
 public:
  explicit PerspectiveNear(const RDRenderState& view)
      : halfX_(0.5f / view.pixelsPerUnit[0]),
        halfY_(0.5f / view.pixelsPerUnit[1]),
        distance_(view.def.distance),
        depthScale_(view.depthScale) {}
  // A point at the eye's depth cannot be compared: from then on all are kept.
  void look(Vec3f p) { atEye_ |= std::fabs(p.z) < 1e-12f; }
  void keep(Vec3f kept) {
    const float k = -kept.z / distance_;
    x2_ = kept.x == FLT_MAX ? -1 : squared(halfX_ * k);  // nothing is near a break
    y2_ = squared(halfY_ * k);
    // The depth that moves the stored depth by one step.
    z2_ = squared(static_cast<float>(depthScale_ / (depthScale_ / kept.z - 0x1p-24) - kept.z));
  }
  bool operator()(Vec3f kept, Vec3f p) const {
    if (atEye_) return false;
    const float r = kept.z / p.z;
    return squared(r * p.x - kept.x) < x2_ && squared(r * p.y - kept.y) < y2_ && !(squared(p.z - kept.z) > z2_);
  }
  bool atEnd(Vec3f kept, Vec3f p) const {
    return !atEye_ && squared(p.x - kept.x) < x2_ && squared(p.y - kept.y) < y2_ && squared(p.z - kept.z) < z2_;
  }

 private:
  float halfX_, halfY_, distance_;
  double depthScale_;
  float x2_ = 0, y2_ = 0, z2_ = 0;
  bool atEye_ = false;
};

template <class Point, class Near>
size_t walk(const ToView<Point>& toView, Near near, size_t n, const Point* points, Vec3f* out) {
  size_t count = 0;
  Vec3f kept, candidate;
  bool pending = false;
  const auto keep = [&](Vec3f p) {
    out[count++] = kept = p;
    near.keep(p);
  };
  const auto take = [&](size_t i) {
    const Vec3f p = toView(points[i]);
    near.look(p);
    return p;
  };

  keep(take(0));
  Vec3f p = take(1);
  for (size_t i = 1; i + 1 < n;) {
    if (near(kept, p)) {
      candidate = p;
      pending = true;
    } else if (pending) {  // the turning point stays, and the far point is compared with it
      keep(candidate);
      pending = false;
      continue;
    } else {
      keep(p);
    }
    p = take(++i);
  }
  if (pending && !near.atEnd(kept, p)) out[count++] = candidate;
  out[count++] = p;
  return count;
}

// At least 2 points, room for as many in `out`; returns how many it wrote. A double point with x = DBL_MAX breaks the
// strip and comes out as FLT_MAX in all three coordinates.
template <class Point>
size_t thin(const RDDrawContext& context, size_t n, const Point* points, Vec3f* out) {
  const ToView<Point> toView(context.placement);
  const RDRenderState& view = *context.renderState;
  return view.def.perspective ? walk(toView, PerspectiveNear(view), n, points, out)
                              : walk(toView, ParallelNear(view), n, points, out);
}

}  // namespace thinning
