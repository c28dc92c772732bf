// What adders, glyphs and trims give a RegionTessellator.

#include <algorithm>
#include <utility>

#include "kernel/regions/region_tessellator.h"

void RegionTessellator::add(ContourRecord& contour) {
  contour.flags = std::exchange(pendingFlags, uint16_t(0));
  contour.arcMark = pendingArcMark_;
  contours.append(contour);
}

void RegionTessellator::addPolylineContours(size_t degree, const PointArray& points, const float* weights) {
  if (degree > maxSplineDegree) degree = 1;
  const size_t n = points.size(), step = degree < 2 ? n - 1 : degree;
  if (n > 1 || (n == 1 && degree < 2))
    for (size_t first = 0; first + step < n; first += std::max(step, size_t(1))) {
      ContourRecord contour = newContour(step + 1, std::max(degree, size_t(1)), weights);
      points.visit([&](const auto* from) {
        std::transform(from + first, from + first + contour.count, contour.points,
                       [](auto p) { return to<float>(PointArray::widened(p)); });
      });
      if (weights) std::copy_n(weights + first, contour.count, contour.weights);
      add(contour);
    }
  if (pendingArcMark_) lastArcEnd_ = contours.size();
  pendingArcMark_ = false;
}

void RegionTessellator::addClosedContour(const PointArray& points) {
  const size_t n = points.size();
  if (!n) return;
  ContourRecord contour = newContour(n + 1, 1, false);
  for (size_t i = 0; i <= n; ++i) contour.points[i] = to<float>(points[i % n]);
  add(contour);
}
