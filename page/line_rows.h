// Tells what of the lines of a page runs along behind nearer ones that came before, or ends there. It lies below all
// else that is seen, see draw/edge_rule.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "draw/edge_rule.h"
#include "page/seen_faces.h"
#include "platform/os.h"

class LineRows {
 public:
  // All lines lie in this box. Points are pixels with their seenDepth.
  explicit LineRows(const PageBox& box);
  // First all are added, in the order of their numbers.
  void add(const Vec3f& a, const Vec3f& b, uint32_t line);

  // Of a line that is measured in pixels.
  struct Part {
    double from, to;
    uint32_t behind;  // this line
    size_t pixels;    // of the raster
    bool hasEnd;      // of what was looked at
    bool goesBelow() const { return edgeRule::goesBelow(pixels, hasEnd); }
  };
  // Adds what a straight part of it has behind earlier ones, or lets the last part go on.
  void find(const Vec3f& a, const Vec3f& b, double from, double to, uint32_t line, std::vector<Part>& parts) const;

 private:
  Vec3f onRaster(const Vec3f& p) const { return {(p.x - start_.x) * scale_, (p.y - start_.y) * scale_, p.z}; }

  struct Nearest {
    float depth;
    uint32_t line;
  };
  std::pmr::vector<Nearest> nearest_{largePages()};
  Rect raster_;
  Vec2f start_;
  float scale_;
};
