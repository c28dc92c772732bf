// Cells over the part of a page where faces lie: as small as a pixel where it takes no longer to fill them.
#pragma once

#include <span>

#include "base/vec.h"
#include "page/seen_faces.h"

struct FaceGrid {
  // 0 is the start of a line, 1 its end.
  struct Part {
    double from, to;
    bool empty() const { return from > to; }
  };

  FaceGrid() = default;
  explicit FaceGrid(std::span<const PageFace> faces);
  // That a face fills, about.
  static float cellsUnder(const PageFace& face);

  size_t at(int column, int row) const { return size_t(row) * size_t(columns) + size_t(column); }
  size_t count() const { return size_t(columns) * size_t(rows); }
  Vec3d inCells(const Vec3f& p) const { return {(p.x - low.x) / size, (p.y - low.y) / size, p.z}; }
  // What of a line in cells lies over them.
  Part over(const Vec3d& start, const Vec3d& way) const;

  Vec2f low;
  float size = 1;  // of a cell in pixels
  int columns = 0, rows = 0;
};
