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

  // Whether a line that looks alike runs there in this direction, or in the opposite one.
  bool hasLike(const Mark& mark) const;
  void add(const Mark& mark);
  size_t size() const { return marks_.size(); }
  void clear() { marks_.clear(), next_.clear(), first_.clear(); }

 private:
  static constexpr uint32_t none = ~0u;
  static constexpr float cell = 4;  // pixels

  size_t slotOf(int64_t column, int64_t row) const;
  void link(uint32_t i);

  std::vector<Mark> marks_;
  std::vector<uint32_t> next_, first_;  // by mark, and by the hash of a cell
};
