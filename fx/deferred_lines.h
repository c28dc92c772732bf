// Line strings held back until an outline is complete, then drawn as few long strings whose joins are known.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"

class DeferredLines {
 public:
  struct Record {
    uint32_t flags;
    size_t first, count;  // of the points
  };

  // Adds a strip in view coordinates. Ends meet that lie within `tolerance`.
  void add(uint32_t flags, size_t count, const Vec3f* points, const Vec3f* colours, float tolerance);

  // Joins ends that meet, hands each record to `draw(flags, count, points, colours)` and empties the list. A pattern
  // begins where the first strip does.
  template <class Draw>
  void replay(bool patterned, Draw draw) {
    if (isClosed_ && !records_.empty()) patterned ? markJoins() : close();
    for (const Record& r : records_)
      draw(r.flags, r.count, &points_[r.first], colours_.empty() ? nullptr : &colours_[r.first]);
    clear();
  }
  void clear() { records_.clear(), points_.clear(), colours_.clear(); }

 private:
  void close();
  void markJoins();

  std::vector<Record> records_;
  std::vector<Vec3f> points_;
  std::vector<Vec3f> colours_;  // one a point, as long as every strip had colours
  bool isClosed_ = false;       // the last strip ends where the first one starts
};
