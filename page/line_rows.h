// Tells what of the lines of a page runs along behind nearer ones that came before: in parallel views outlines of what
// stands in a row do. It lies below all else that is seen, see draw/edge_rule.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "draw/line_depths.h"
#include "page/seen_faces.h"

class LineRows {
 public:
  // All lines lie in this box. Points are pixels with their seenDepth.
  explicit LineRows(const PageBox& box);
  // First all are added, then they are numbered as they come.
  void add(const Vec3f& a, const Vec3f& b) { nearest_.add(onRaster(a), onRaster(b)); }
  void beginNumbers() { nearest_.beginNumbers(); }
  void number(const Vec3f& a, const Vec3f& b, uint32_t line) { nearest_.number(onRaster(a), onRaster(b), line); }

  // Of a line that is measured in pixels.
  struct Part {
    double from, to;
    uint32_t behind;  // this line
  };
  // Adds what a straight part of it has behind earlier ones, or lets the last part go on.
  void find(const Vec3f& a, const Vec3f& b, double from, double to, uint32_t line, std::vector<Part>& parts) const;
  // Where lines only cross it is shorter.
  double least() const { return double(2 * LineDepths::reach + 1) / double(scale_); }

 private:
  Vec3f onRaster(const Vec3f& p) const { return {(p.x - start_.x) * scale_, (p.y - start_.y) * scale_, p.z}; }

  LineDepths nearest_;
  Vec2f start_;
  float scale_;
};
