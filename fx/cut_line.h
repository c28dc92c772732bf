// A line of edges of which a clip left parts. The pattern runs on over what it took away.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/point_array.h"
#include "base/vec.h"

// What is left of a segment, in its direction.
struct SeenPart {
  size_t segment;
  float start;  // the squared distance from that of the segment
  Vec3f ends[2];
};

class CutLine {
 public:
  void begin(const Vec3f& start) { points_.assign(1, start), runs_.clear(); }
  // Goes on along a segment, or against its direction when `turned`.
  void add(std::span<const SeenPart> parts, bool turned, const Vec3f& end) {
    for (size_t i = 0; i < parts.size(); ++i) {
      const SeenPart& part = parts[turned ? parts.size() - 1 - i : i];
      goTo(part.ends[turned], false), goTo(part.ends[!turned], true);
    }
    goTo(end, false);
  }
  // Calls f(flags, points) for each string of it, to be drawn one after the other.
  template <class F>
  void draw(bool closed, F f) const {
    const size_t n = runs_.size();
    if (n == 1 && runs_[0].seen) return f(closed ? LineFlag::SmoothOutline : LineFlag::Smooth, std::span(points_));
    for (size_t i = 0; i < n; ++i) {
      if (i + 1 == n && !runs_[i].seen) return;
      const size_t first = runs_[i].first, last = i + 1 < n ? runs_[i + 1].first : points_.size() - 1;
      uint32_t flags = LineFlag::Closed | LineFlag::Smooth;
      if (i > 0) flags |= LineFlag::GoesOn;
      if (!runs_[i].seen) flags |= LineFlag::Unseen;
      if (last == first + 1) flags |= LineFlag::LoneSegment;
      if (closed && i == 0) flags |= LineFlag::JoinStart;
      if (closed && i + 1 == n) flags |= LineFlag::JoinEnd;
      f(flags, std::span(points_).subspan(first, last - first + 1));
    }
  }

 private:
  struct Run {
    size_t first;
    bool seen;
  };
  void goTo(const Vec3f& point, bool seen) {
    if (point == points_.back()) return;
    if (runs_.empty() || runs_.back().seen != seen) runs_.push_back({points_.size() - 1, seen});
    points_.push_back(point);
  }

  std::vector<Vec3f> points_;
  std::vector<Run> runs_;
};
