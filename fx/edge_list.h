// Segments in view coordinates, collected to be drawn together.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"

// Colours of the two ends of a segment; both null for the colour of the element.
struct EndColours {
  const Vec3f *a = nullptr, *b = nullptr;
};

class EdgeList {
 public:
  // Adds a segment. A list has a colour for every point or none: `elementColour()` stands in where there was none.
  // Without memory the segment, or the colours, are dropped with a line in the log.
  template <class ElementColour>
  void add(const Vec3f& a, const Vec3f& b, EndColours ends, ElementColour elementColour) {
    const bool fill = ends.a && colours_.empty() && !points_.empty();
    const Vec3f own = fill || (!ends.a && !colours_.empty()) ? elementColour() : Vec3f();
    const bool coloured = ends.a ? !fill || fillColours(own) : !colours_.empty();
    const Vec3f colours[2] = {ends.a ? *ends.a : own, ends.a ? *ends.b : own};
    append(a, b, coloured ? colours : nullptr);
  }
  // What was added so far is drawn elsewhere: dropDoubles leaves it out, and whatever lies on it.
  void markDrawn() { drawn_ = size(); }
  // Leaves out segments that are there already, as long as none has colours. They have the same ends in one order.
  void dropDoubles();
  // Empties the list and keeps its memory.
  void clear() { points_.clear(), colours_.clear(), drawn_ = 0; }

  bool empty() const { return points_.empty(); }
  size_t size() const { return points_.size() / 2; }  // segments
  const Vec3f* points() const { return points_.data(); }
  const Vec3f* colours() const { return colours_.empty() ? nullptr : colours_.data(); }

 private:
  bool fillColours(const Vec3f& colour);
  void append(const Vec3f& a, const Vec3f& b, const Vec3f* colours);

  std::vector<Vec3f> points_, colours_;
  size_t drawn_ = 0;
  std::vector<uint32_t> slots_;  // hash table of segments, counted from 1
};
