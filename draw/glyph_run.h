// Characters on their way to a back end: the areas of their glyphs, and where each of them stands.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <span>
#include <vector>

#include "base/vec.h"

// Tells how deep a line is that lies in no plane, or of which faces may hide a part: beside it as much as there, but
// for the slope of its place.
struct LineMiddle {
  std::span<const Vec3f> ends;  // of its segments, in view coordinates
  float reach = 0;              // pixels from the middle to the sides; tips of joints lie farther out
  float above = 0;              // from such a distance on it lies over itself; in perspective a part of that to the eye
  float nearest = 0;            // the depth at which it is so wide, if it is seen thinner behind that
  bool perspective = false;
  bool isEven = false;             // it lies in the plane of the area, which tells depths as well
  std::span<const uint8_t> shown;  // 0 for each segment beside which nothing shows; empty: all is seen
  std::span<const float> widths;   // at each end, as a part of the greatest; empty: the same everywhere
};

// The area of a glyph, in units of the character's size.
class GlyphShape {
 public:
  // Loops of straight lines: one way around the area, the other way around its holes.
  struct Loops {
    std::pmr::vector<Vec2f> points;
    std::pmr::vector<uint32_t> ends;  // of each loop, in points
  };

  GlyphShape(const GlyphShape&) = delete;
  GlyphShape& operator=(const GlyphShape&) = delete;

  // Never given twice, so that back ends can keep what they make of it. 0: it is gone after the call that draws it.
  const uint32_t id;
  Vec2f low, high;
  std::span<const Vec2f> hull;  // around what was cut: corners of its box may lie behind the eye
  bool outline = false;         // not the area counts, but lines a pixel wide along the loops
  LineMiddle middle;            // of a line for which it counts
  // With corners that nobody sees while a unit takes so many pixels. Made when first asked for, on the host's thread.
  // Whoever needs them longer than the shape keeps the pointer; those of one without an owner are gone after the call
  // that draws them.
  const std::shared_ptr<const Loops>& loops(float pixels) const;
  // Calls f(corner) for places around the area.
  template <class F>
  void forEachCorner(F f) const {
    if (hull.empty()) return f(low), f(Vec2f{high.x, low.y}), f(high), f(Vec2f{low.x, high.y});
    for (const Vec2f& corner : hull) f(corner);
  }

 protected:
  explicit GlyphShape(bool stays) : id(stays ? ++last_ : 0) {}
  // Gone after the call that draws it, and until then with these loops, whatever its size.
  explicit GlyphShape(const Loops& loops) : id(0), areGiven_(true), loops_{{{std::shared_ptr<void>(), &loops}}} {}
  ~GlyphShape() = default;

 private:
  virtual void makeLoops(float, Loops&) const {}  // not called when they are given

  static constexpr std::array<float, 8> sizes{12, 24, 48, 96, 256, 1024, 8192, 65536};  // in pixels
  static inline uint32_t last_ = 0;
  const bool areGiven_ = false;
  mutable std::array<std::shared_ptr<const Loops>, sizes.size()> loops_;
};

// Characters of one string. All is in view coordinates.
struct GlyphRun {
  std::span<const GlyphShape* const> shapes;
  std::span<const Vec3f> places;  // of their origins
  std::span<const Vec3f> x, y;    // how their units run: one for all characters, or one for each

  size_t frameOf(size_t i) const { return x.size() > 1 ? i : 0; }
  // Of a line with places of its own in depth.
  bool isLine() const { return !shapes.empty() && !shapes[0]->middle.ends.empty(); }
  // Whether characters, or the area of a line, lie deeper at one place than at another.
  bool slopes() const {
    const auto leadsAway = [](const Vec3f& way) { return way.z != 0; };
    const std::span<const Vec3f> ends = shapes[0]->middle.ends;
    return std::ranges::any_of(x, leadsAway) || std::ranges::any_of(y, leadsAway) ||
           std::ranges::any_of(ends, [&](const Vec3f& p) { return p.z != ends[0].z; });
  }
};
