// Around what is seen of fills that look alike, although others lie before or over them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/vec.h"
#include "kernel/regions/region_tessellator.h"
#include "page/seen_faces.h"

class SeenOutline {
 public:
  struct Other {
    PageFace face;
    bool wins;  // where both lie in one plane
  };
  // As a host takes it.
  struct Path {
    std::vector<uint8_t> ops;
    std::vector<Vec2f> points;
  };

  // What the others leave of the fill in this box. No two fills may be seen in one place.
  void add(const PageFace& fill, const PageBox& box, std::span<const Other> others);
  // All of this box is seen.
  void add(const PageBox& box);
  // An empty path when nothing is seen, none when the others cross each other too often to tell. Then it is empty, and
  // keeps its memory. Very narrow parts are left out, unless the fills are.
  std::optional<Path> take(bool areNarrow = false);

 private:
  struct Side {
    Vec2f from, to;  // the way to the right, or up
    bool operator==(const Side&) const = default;
  };
  using Polygon = std::vector<Vec3f>;
  // Polygons that leave their memory to the next ones.
  class Polygons {
   public:
    Polygon& add() {
      if (count_ == all_.size()) all_.emplace_back();
      all_[count_].clear();
      return all_[count_++];
    }
    void resize(size_t count) { count_ = count; }
    size_t size() const { return count_; }
    std::span<Polygon> get() { return std::span(all_).first(count_); }

   private:
    std::vector<Polygon> all_;
    size_t count_ = 0;
  };

  template <class Distance>
  void cut(Polygon& polygon, Distance distance);
  bool isCovered(const Polygon& whole, float least);
  void addSides(std::span<const Vec3f> corners);
  void addBoxSides();
  void joinSides();

  std::vector<Side> sides_;  // of loops: an odd number of them lies around what is seen
  std::vector<Vec2f> boxCorners_;
  RegionTessellator loops_;  // the same without the sides that two of them share
  bool isTangled_ = false;   // what the others leave of a fill is not known
  Polygons hidden_;          // parts of the fill that is added
  RegionTessellator hiddenLoops_;
  Polygons parts_, left_;  // scratch
  Polygon part_, common_, cut_;
};
