// How near faces are in each pixel of a page: tells what they hide of lines where hundreds share a pixel.
#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "page/face_grid.h"

class FacePixels {
 public:
  explicit FacePixels(std::span<const PageFace> faces);
  // Calls visit(from, to) for each part of the line that lies behind faces.
  template <class Visit>
  void forHidden(const Vec3f& a, const Vec3f& b, Visit visit) const {
    const Vec3d start = grid_.inCells(a), way = grid_.inCells(b) - start;
    const FaceGrid::Part over = grid_.over(start, way);
    if (over.empty()) return;
    const double cells = (over.to - over.from) * std::max(std::abs(way.x), std::abs(way.y));
    const int n = std::max(int(std::ceil(cells)), 1);
    const double step = (over.to - over.from) / n;
    const auto isHidden = [&](int i) {
      const Vec3d at = start + way * (over.from + (i + 0.5) * step);
      return depths_[grid_.at(int(at.x), int(at.y))] > at.z;
    };
    for (int i = 0; i < n; ++i) {
      const int first = i;
      while (i < n && isHidden(i)) ++i;
      if (i > first) visit(over.from + first * step, over.from + i * step);
    }
  }

 private:
  FaceGrid grid_;
  std::vector<float> depths_;  // less what lines on the faces may seem to lie behind them
};
