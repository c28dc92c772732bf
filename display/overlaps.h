// Finds boxes that overlap, without asking each about all others.
#pragma once

#include <algorithm>
#include <cstddef>
#include <numeric>
#include <vector>

#include "draw/project.h"

// Keeps its memory from one search to the next.
class OverlapFinder {
 public:
  std::vector<FloatBox> boxes;

  // Calls f(i, j) with j < i for each two boxes that meet.
  template <class F>
  void visit(F f) {
    if (boxes.size() < 2) return;
    const size_t axis = bestAxis();
    order_.resize(boxes.size()), open_.clear();
    std::iota(order_.begin(), order_.end(), size_t(0));
    std::ranges::sort(order_, {}, [&](size_t i) { return boxes[i].min[axis]; });
    for (const size_t i : order_) {
      std::erase_if(open_, [&](size_t j) { return boxes[j].max[axis] < boxes[i].min[axis]; });
      for (const size_t j : open_)
        if (boxes[i].overlaps(boxes[j])) f(std::max(i, j), std::min(i, j));
      open_.push_back(i);
    }
  }

 private:
  // On which they lie apart most.
  size_t bestAxis() const {
    FloatBox all = boxes[0];
    double sizes[3] = {};
    for (const FloatBox& box : boxes) {
      all.add(box);
      for (size_t k = 0; k < 3; ++k) sizes[k] += double(box.max[k]) - box.min[k];
    }
    const auto crowd = [&](size_t k) {
      const double spread = double(all.max[k]) - all.min[k];
      return spread > 0 ? sizes[k] / spread : double(boxes.size());
    };
    return std::ranges::min({size_t(0), size_t(1), size_t(2)}, {}, crowd);
  }

  std::vector<size_t> order_, open_;
};
