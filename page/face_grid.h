// Cells over the part of a page where faces lie: as small as a pixel where it takes no longer to fill them.
#pragma once

#include <algorithm>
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
  // Larger cells, about so many. Large faces reach a few times as many at most.
  FaceGrid(std::span<const PageFace> faces, size_t cells);
  // That a face fills, about.
  static float cellsUnder(const PageFace& face);

  size_t at(int column, int row) const { return size_t(row) * size_t(columns) + size_t(column); }
  size_t count() const { return size_t(columns) * size_t(rows); }
  Vec3d inCells(const Vec3f& p) const { return {(p.x - low.x) / size, (p.y - low.y) / size, p.z}; }
  // What of a line in cells lies over them.
  Part over(const Vec3d& start, const Vec3d& way) const;
  // Calls visit(row, first, end) for the cells that a face reaches, or comes so near to, in pixels.
  template <class Visit>
  void forRowsUnder(const PageFace& face, float around, Visit visit) const {
    Vec2f corners[3];
    for (size_t i = 0; i < 3; ++i) corners[i] = (Vec2f{face.corners[i].x, face.corners[i].y} - low) * (1 / size);
    const auto [bottom, top] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
    const float wide = around / size;
    const auto within = [](float at, int count) { return int(numberWithin(at, -1.0f, float(count))); };
    const int lastRow = std::min(within(top + wide, rows), rows - 1);
    for (int row = std::max(within(bottom - wide, rows), 0); row <= lastRow; ++row) {
      float left = float(columns), right = -1;
      for (size_t i = 0; i < 3; ++i) {
        const Vec2f a = corners[i], b = corners[(i + 1) % 3];
        const float from = float(row) - wide, to = float(row + 1) + wide;
        if (std::max(a.y, b.y) < from || std::min(a.y, b.y) > to) continue;
        const auto place = [&](float y) {
          const float there = std::clamp(y, from, to);
          return there == y ? (y == a.y ? a.x : b.x) : a.x + (there - a.y) / (b.y - a.y) * (b.x - a.x);
        };
        const auto [first, last] = std::minmax({place(a.y), place(b.y)});
        left = std::min(left, first), right = std::max(right, last);
      }
      const int first = std::max(within(left - wide, columns), 0),
                end = std::min(within(right + wide, columns) + 1, columns);
      if (first < end) visit(row, first, end);
    }
  }

  Vec2f low;
  float size = 1;  // of a cell in pixels
  int columns = 0, rows = 0;

 private:
  void place(const PageBox& all);
};
