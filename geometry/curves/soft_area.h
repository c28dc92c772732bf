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
  explicit SoftArea(std::pmr::memory_resource& memory) : points_(&memory), middle_(&memory), ends_(&memory) {}
  // Whether the view has smooth lines, and what draws them fills areas.
  static bool isWanted(const RDDrawContext& context);

  // Convex pieces in view coordinates, which lie side by side. Where joints leave nothing of a short segment, the one
  // between them is folded.
  void add(const Vec3f& p) { points_.push_back(p); }
  void endPiece();
  // A segment of the line, which tells how deep the pieces around it lie.
  void addMiddle(const Vec3f& a, const Vec3f& b) { middle_.insert(middle_.end(), {a, b}); }
  // All that was added, and forgets it: a ribbon so wide, which faces there.
  void draw(RDDrawContext& context, float width, const Vec3f& eye);

 private:
  struct Pieces : GlyphShape::Loops {  // in pixels
    std::pmr::vector<Vec3f> middle;    // as in a GlyphShape
  };
  // How the pixels lie to the polygons, and where the view does.
  struct Raster {
    Vec2f fraction, low, high;
  };
  bool findPlane(float width, const Vec3f& eye);  // of the middle
  void joinSteps(float shortest);
  void unfold(uint32_t first);
  static void leaveCovers(Pieces& pieces, Vec2f low, Vec2f high);
  void drawParts(RDDrawContext& context, Pieces pieces, const Raster& raster) const;
  // Whether any of a box in pixels is.
  bool isPainted(const RDDrawContext& context, Vec2f low, Vec2f high) const;
  void drawShape(RDDrawContext& context, Pieces& pieces, Vec2f low, Vec2f high) const;

  std::pmr::vector<Vec3f> points_, middle_;
  std::pmr::vector<uint32_t> ends_;
  Vec2f slope_;  // of the depth
  float width_ = 0;
};
