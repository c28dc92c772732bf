// How near faces come at most, place by place on the page. What of a line is nearer, none of them hides.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "base/vec.h"
#include "fx/seen_faces.h"

class FaceCeiling {
 public:
  struct Part {
    double from, to;  // 0 is the start of the line, 1 its end
    bool empty() const { return from > to; }
  };

  explicit FaceCeiling(std::span<const PageFace> faces);
  // That a face fills, about.
  static float cellsUnder(const PageFace& face);
  // Around all places where faces may be before the line by more than they rise over a pixel.
  Part below(const Vec3f& a, const Vec3f& b) const;

 private:
  void add(const PageFace& face);
  float& at(int column, int row) { return depths_[size_t(row) * size_t(columns_) + size_t(column)]; }
  float at(int column, int row) const { return depths_[size_t(row) * size_t(columns_) + size_t(column)]; }

  Vec2f low_;
  float size_ = 1;  // of a cell in pixels
  int columns_ = 0, rows_ = 0;
  // At the corners of cells; between them faces lie no higher. None where it would take too long.
  std::vector<float> depths_;
};
