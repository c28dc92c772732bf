// Tells what of the lines of a page runs along behind nearer ones that came before, or ends there. It lies below all
// else that is seen, see draw/edge_rule.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/edge_rule.h"
#include "page/seen_faces.h"
#include "platform/os.h"

class LineRows {
 public:
  // All lines lie in this box. Points are pixels with their seenDepth.
  explicit LineRows(const PageBox& box);
  // The next segment. Numbers of lines tell which one comes first.
  void add(const Vec3f& a, const Vec3f& b, uint32_t line) { segments_.push_back({onRaster(a), onRaster(b), line}); }
  // When all are there.
  void find();

  // Pixels of a segment in a row that lie below another line. Places are shares of its way.
  struct Part {
    uint32_t segment, behind;
    float from, to;
    uint32_t pixels;
    bool hasEnd;  // of the segment
    bool isOpen;  // it may go on beside what was looked at
    bool goesBelow() const { return edgeRule::goesBelow(pixels, hasEnd); }
    bool goesOnIn(const Part& next) const {
      return segment == next.segment && behind == next.behind && next.from <= to;
    }
    void join(const Part& next) { to = next.to, pixels += next.pixels, hasEnd |= next.hasEnd, isOpen |= next.isOpen; }
  };
  std::span<const Part> of(size_t segment) const;
  // The line that covers a place on another one, which rises so much from pixel to pixel, and came before it.
  std::optional<uint32_t> nearerAt(const Vec3f& place, float perPixel, uint32_t line) const;

 private:
  Vec3f onRaster(const Vec3f& p) const { return {(p.x - start_.x) * scale_, (p.y - start_.y) * scale_, p.z}; }
  void addTo(const Rect& strip);
  void findIn(const Rect& strip, std::vector<Part>& found) const;

  struct Segment {
    Vec3f a, b;
    uint32_t line;
  };
  std::vector<Segment> segments_;
  std::vector<Part> parts_;
  struct Nearest {
    float depth;
    uint32_t line;
  };
  std::pmr::vector<Nearest> nearest_{largePages()};
  Rect raster_;
  Vec2f start_;
  float scale_;
};
