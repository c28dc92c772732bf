#include "fx/sink.h"

#include <algorithm>

#include "draw/thinning.h"

void toView(const RDDrawContext& context, const PointArray& points, bool transform, std::vector<Vec3f>& out) {
  out.resize(points.size());
  points.visit([&]<class Point>(const Point* p) {
    if (transform) {
      const thinning::ToView<Point> toViewOf(context.placement);
      std::transform(p, p + out.size(), out.begin(), toViewOf);
    } else {
      std::transform(p, p + out.size(), out.begin(), [](const Point& q) { return to<float>(PointArray::widened(q)); });
    }
  });
}

const Vec3f* Sink::inView(const PointArray& points, std::vector<Vec3f>& store) const {
  const bool transform = transforms(points);
  if (!transform && points.float3()) return points.float3();
  toView(*context_, points, transform, store);
  return store.data();
}

bool ConvexFace::clip(const Plane* planes) {
  for (size_t i = 0; i < count; ++i)
    if (!isFinite(corners[i])) return false;
  for (size_t k = 0; k < 6 && count > 0; ++k) {
    float distances[Capacity];
    bool outside = false;
    for (size_t i = 0; i < count; ++i) {
      distances[i] = distance(planes[k], corners[i]);
      outside |= distances[i] < 0;
    }
    if (!outside) continue;
    ConvexFace cut;
    size_t previous = count - 1;
    for (size_t i = 0; i < count; previous = i++) {
      const float here = distances[i], before = distances[previous];
      if ((here < 0) != (before < 0))
        cut.corners[cut.count++] = corners[i] + (corners[previous] - corners[i]) * (here / (here - before));
      if (!(here < 0)) cut.corners[cut.count++] = corners[i];
    }
    *this = cut;
  }
  return count >= 3;
}
