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

// The ends of the edge that a segment is a part of; both null for one that is none.
struct WholeEdge {
  const Vec3f *a = nullptr, *b = nullptr;
};

// Each segment comes once: a second one with the same ends in the same order is left out.
class EdgeList {
 public:
  // Adds a segment. A list has a colour for every point or none: `elementColour()` stands in where there was none.
  // Without memory the segment, or the colours, are dropped with a line in the log.
  template <class ElementColour>
  void add(const Vec3f& a, const Vec3f& b, EndColours ends, ElementColour elementColour, WholeEdge whole = {}) {
    const bool cut = whole.a && !(*whole.a == a && *whole.b == b);
    if (cut && a == b ? has(*whole.b, *whole.a) : has(a, b)) return;
    const bool fill = ends.a && colours_.empty() && !points_.empty();
    const Vec3f own = fill || (!ends.a && !colours_.empty()) ? elementColour() : Vec3f();
    const bool coloured = ends.a ? !fill || fillColours(own) : !colours_.empty();
    const Vec3f colours[2] = {ends.a ? *ends.a : own, ends.a ? *ends.b : own};
    append(a, b, coloured ? colours : nullptr, cut ? whole : WholeEdge());
  }
  bool has(const Vec3f& a, const Vec3f& b) const { return !slots_.empty() && slots_[slotOf(a, b)]; }
  // What was added so far is drawn elsewhere: it stays in the list, but not among those to draw.
  void markDrawn() { drawn_ = points_.size(); }
  // Empties the list and keeps its memory.
  void clear() { points_.clear(), colours_.clear(), wholes_.clear(), slots_.clear(), drawn_ = 0; }

  // Those to draw.
  bool empty() const { return size() == 0; }
  size_t size() const { return (points_.size() - drawn_) / 2; }  // segments
  const Vec3f* points() const { return points_.data() + drawn_; }
  const Vec3f* colours() const { return colours_.empty() ? nullptr : colours_.data() + drawn_; }
  // The ends of the edges to which they belong; null when all are whole.
  const Vec3f* wholes() const { return wholes_.empty() ? nullptr : wholes_.data() + drawn_; }

 private:
  bool fillColours(const Vec3f& colour);
  void append(const Vec3f& a, const Vec3f& b, const Vec3f* colours, WholeEdge whole);
  // The slot that a segment has, or gets.
  size_t slotOf(const Vec3f& a, const Vec3f& b) const;

  // By what a segment is known. One that is not seen has no length, and must not stand for one that is.
  WholeEdge keyOf(size_t segment) const {
    const Vec3f* const p = &points_[2 * segment];
    if (p[0] != p[1] || wholes_.empty()) return {p, p + 1};
    return {&wholes_[2 * segment + 1], &wholes_[2 * segment]};
  }

  std::vector<Vec3f> points_, colours_, wholes_;
  std::vector<uint32_t> slots_;  // hash table of segments, counted from 1
  size_t drawn_ = 0;             // points
};
