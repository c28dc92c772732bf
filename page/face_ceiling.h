// How near faces come at most, place by place on the page. What of a line is nearer, none of them hides.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "base/vec.h"
#include "page/face_grid.h"

class FaceCeiling {
 public:
  explicit FaceCeiling(std::span<const PageFace> faces);
  // Around all places where faces may be before the line by more than they rise over a pixel.
  FaceGrid::Part below(const Vec3f& a, const Vec3f& b) const;

 private:
  void add(const PageFace& face);
  float at(int column, int row) const { return depths_[grid_.at(column, row)]; }

  FaceGrid grid_;
  // At the corners of cells; between them faces lie no higher. None where it would take too long.
  std::vector<float> depths_;
};
