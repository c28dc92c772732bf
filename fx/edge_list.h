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

// Each segment comes once: a second one with the same ends in the same order is left out.
class EdgeList {
 public:
  // Adds a segment. A list has a colour for every point or none: `elementColour()` stands in where there was none.
  // Without memory the segment, or the colours, are dropped with a line in the log.
  template <class ElementColour>
  void add(const Vec3f& a, const Vec3f& b, EndColours ends, ElementColour elementColour) {
    if (has(a, b)) return;
    const bool fill = ends.a && colours_.empty() && !points_.empty();
    const Vec3f own = fill || (!ends.a && !colours_.empty()) ? elementColour() : Vec3f();
    const bool coloured = ends.a ? !fill || fillColours(own) : !colours_.empty();
    const Vec3f colours[2] = {ends.a ? *ends.a : own, ends.a ? *ends.b : own};
    append(a, b, coloured ? colours : nullptr);
  }
  bool has(const Vec3f& a, const Vec3f& b) const { return !slots_.empty() && slots_[slotOf(a, b)]; }
  // What was added so far is drawn elsewhere: it stays in the list, but not among those to draw.
  void markDrawn() { drawn_ = points_.size(); }
  // Empties the list and keeps its memory.
  void clear() { points_.clear(), colours_.clear(), slots_.clear(), drawn_ = 0; }

  // Those to draw.
  bool empty() const { return size() == 0; }
  size_t size() const { return (points_.size() - drawn_) / 2; }  // segments
  const Vec3f* points() const { return points_.data() + drawn_; }
  const Vec3f* colours() const { return colours_.empty() ? nullptr : colours_.data() + drawn_; }

 private:
  bool fillColours(const Vec3f& colour);
  void append(const Vec3f& a, const Vec3f& b, const Vec3f* colours);
  // The slot that a segment has, or gets.
  size_t slotOf(const Vec3f& a, const Vec3f& b) const;

  std::vector<Vec3f> points_, colours_;
  std::vector<uint32_t> slots_;  // hash table of segments, counted from 1
  size_t drawn_ = 0;             // points
};
