// Where lines run on a page. A second dashed line on the same way would fill the gaps between the dashes of the first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"

class LineMarks {
 public:
  static constexpr double apart = 1.5;  // pixels at most, along a line
  struct Mark {
    Vec2f at, along;  // the direction has the length 1
    size_t looks;
  };

  // Whether a line that looks alike runs there in this direction, or in the opposite one. Where hundreds in a row did,
  // the next ones do.
  bool hasLike(const Mark& mark);
  void add(const Mark& mark);
  size_t size() const { return marks_.size(); }
  void clear() { marks_.clear(), next_.clear(), cells_.clear(); }

 private:
  static constexpr uint32_t none = ~0u;
  static constexpr float pitch = 4;  // pixels, of cells

  struct Cell {
    uint32_t first = none;  // of its marks
    uint32_t alike = 0;     // that came since the last one
  };

  static int64_t placeOf(float x);
  Cell& cellAt(int64_t column, int64_t row, size_t looks);
  void link(uint32_t i);

  std::vector<Mark> marks_;
  std::vector<uint32_t> next_;  // by mark
  std::vector<Cell> cells_;     // by the hash of their place and looks
};
