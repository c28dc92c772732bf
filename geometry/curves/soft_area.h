// The area of a stroke with edges as smooth as those of plain lines: each pixel gets as much as is covered of it.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/glyph_run.h"

struct RDDrawContext;

class SoftArea {
 public:
  // Takes its memory there, and gives it back.
  explicit SoftArea(std::pmr::memory_resource& memory) : points_(&memory), ends_(&memory) {}
  // Whether the view has smooth lines, and what draws them fills areas.
  static bool isWanted(const RDDrawContext& context);

  // Convex pieces in view coordinates, which lie side by side. Where joints leave nothing of a short segment, the one
  // between them is folded.
  void add(const Vec3f& p) { points_.push_back(p); }
  void endPiece();
  // All that was added, and forgets it. False, and nothing else, when it lies in no plane, but for `width`.
  bool draw(RDDrawContext& context, float width);
  template <class F>
  void forEachPiece(F visit) const {
    uint32_t first = 0;
    for (const uint32_t end : ends_) visit(std::span(points_).subspan(first, end - first)), first = end;
  }

 private:
  using Pieces = GlyphShape::Loops;  // in pixels
  // How the pixels lie to the polygons, and where the view does.
  struct Raster {
    Vec2f fraction, low, high;
  };
  bool findPlane(float width);
  void unfold(uint32_t first);
  static void leaveCovers(Pieces& pieces, Vec2f low, Vec2f high);
  void drawParts(RDDrawContext& context, Pieces pieces, const Raster& raster) const;
  // Whether any of a box in pixels is.
  bool isPainted(const RDDrawContext& context, Vec2f low, Vec2f high) const;
  void drawShape(RDDrawContext& context, Pieces& pieces, Vec2f low, Vec2f high) const;

  std::pmr::vector<Vec3f> points_;
  std::pmr::vector<uint32_t> ends_;
  Vec2f slope_;  // of the depth
};
