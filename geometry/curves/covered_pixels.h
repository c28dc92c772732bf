// Which pixels a long line covers already: what lies on them alone changes nothing, and most lines of thousands of
// points lie over themselves again and again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "base/vec.h"

class CoveredPixels {
 public:
  // Of a picture so many pixels wide and high. Pixel x reaches from x to x + 1.
  CoveredPixels(size_t width, size_t height, std::pmr::memory_resource& memory);

  // Convex polygons, of which what lies beside the picture is hidden as well.
  void add(std::span<const Vec2f> polygon);
  bool hide(std::span<const Vec2f> polygon) const;

  // Outlines whose holes run the other way round: side by side, a curve as its control points, then what they enclose.
  void addSide(std::span<const Vec2f> side);
  void fillSides();

 private:
  void mark(size_t row, size_t from, size_t end);
  static bool reaches(std::span<const Vec2f> polygon, float slack, size_t row, size_t column, uint64_t pixels);

  // What a side reaches within a row of pixels, and whether it passes it upwards or downwards.
  struct Passing {
    size_t row;
    float from, to;
    int turns;
  };
  std::vector<Passing> passing_;

  static constexpr size_t side = 8;  // of a cell, which has a bit for each pixel
  size_t columns_, rows_;            // of cells
  std::pmr::vector<uint64_t> cells_;
};
