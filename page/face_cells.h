// Cells of a page with the faces in each: what meets a face or a line is found among a few of them, however many there
// are.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "page/face_grid.h"

class FaceCells {
 public:
  // About so many cells. A face lies in those that it reaches, or comes so near to, in pixels.
  FaceCells(std::span<const PageFace> faces, size_t cells, float around);

  // Calls visit(faces) for each cell that a face reaches, with the numbers of those that lie there, in their order.
  template <class Visit>
  void under(const PageFace& face, Visit visit) const {
    grid_.forRowsUnder(face, 0, [&](int row, int first, int end) {
      for (size_t cell = grid_.at(first, row); first < end; ++first, ++cell)
        if (ends_[cell] < ends_[cell + 1]) visit(in(cell));
    });
  }
  // The same for each cell that a part of a line passes through, with what of it lies there: visit(faces, part).
  template <class Visit>
  void along(const Vec3f& a, const Vec3f& b, const FaceGrid::Part& part, Visit visit) const {
    const Vec3d start = grid_.inCells(a), way = grid_.inCells(b) - start;
    const FaceGrid::Part over = grid_.over(start, way);
    const double end = std::min(part.to, over.to);
    const double tiny = std::max(0x1p-20 / std::max({std::abs(way.x), std::abs(way.y), 1e-3}), 0x1p-50);
    for (double from = std::max(part.from, over.from), next; from <= end; from = next) {
      const Vec3d at = start + way * (from + tiny);
      const int column = int(numberWithin(at.x, 0.0, double(grid_.columns - 1)));
      const int row = int(numberWithin(at.y, 0.0, double(grid_.rows - 1)));
      const auto leaves = [&](int cell, double begin, double along) {
        return along == 0 ? 2 : ((along > 0 ? cell + 1 : cell) - begin) / along;
      };
      next = std::max(std::min(leaves(column, start.x, way.x), leaves(row, start.y, way.y)), from + tiny);
      visit(in(grid_.at(column, row)), FaceGrid::Part{from, std::min(next, end)});
    }
  }

 private:
  std::span<const uint32_t> in(size_t cell) const {
    return std::span(which_).subspan(ends_[cell], ends_[cell + 1] - ends_[cell]);
  }

  FaceGrid grid_;
  std::vector<uint32_t> ends_;   // of the cells, in `which_`; the first one is 0
  std::vector<uint32_t> which_;  // faces
};
