// The area of a stroke with edges as smooth as those of plain lines: each pixel gets as much as is covered of it.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/glyph_run.h"
#include "geometry/curves/covered_pixels.h"
#include "geometry/curves/stroke_style.h"

struct RDDrawContext;

class SoftArea {
 public:
  struct MiddleEnd : Vec3f {
    float width = 1;     // of the line there, as a part of its greatest
    float u = 0, q = 1;  // u / q counts the periods of its pattern
  };
  // Takes its memory there, and gives it back.
  SoftArea(RDDrawContext& context, std::pmr::memory_resource& memory);
  // Whether the view has smooth lines, and what draws them fills areas.
  static bool isWanted(const RDDrawContext& context);

  // Convex pieces in view coordinates, which lie side by side. Where joints leave nothing of a short segment, the one
  // between them is folded.
  void add(const Vec3f& p) { points_.push_back(p); }
  void endPiece();
  // Whether a convex piece would change nothing.
  bool hides(std::span<const Vec3f> piece) const;
  // A segment of the line, which tells how deep the pieces around it lie.
  void addMiddle(const MiddleEnd& a, const MiddleEnd& b) { middle_.insert(middle_.end(), {a, b}); }
  // All that was added, and forgets it.
  void draw(const StrokeStyle& style);

 private:
  struct Pieces : GlyphShape::Loops {  // in pixels
    std::pmr::vector<MiddleEnd> middle;
  };
  // How the pixels lie to the polygons, and where the view does.
  struct Raster {
    Vec3f origin;  // of the polygons
    Vec2f fraction, low, high;
  };
  // Of the area, in perspective.
  struct Plane {
    Vec3f normal, foot;  // a place on it
    float level;         // the distance from the eye along the normal
    // Where it is seen at a place on the picture.
    Vec3f at(const Vec3f& p) const { return p * (level / dot(normal, p)); }
  };
  Raster findRaster() const;
  // Where a point is seen in the plane of the picture, whose pixels are known, and how much larger all is there.
  Vec3f onPicture(const Vec3f& p) const;
  float growth(const Vec3f& p) const;
  std::optional<Plane> planeInPerspective(const Vec3f& eye) const;
  Vec2f inPixels(const Vec3f& p, const Vec3f& origin) const;
  // Steps in view coordinates as pixels of the picture, on which plots may turn the view, and back.
  Vec2f toPixels(Vec2f step) const;
  Vec2f fromPixels(Vec2f step) const;
  float mostPixels() const;        // that a unit is long
  void keepPiece(uint32_t first);  // what clips leave of it
  void keepPart(uint32_t first);
  void findCovered();
  std::span<const Vec2f> onCovered(std::span<const Vec3f> piece) const;
  // Whether its middle tells later which parts of it are seen: that wants the whole line.
  bool waits() const;
  void cutMiddle();  // in front of the eye
  // Leaves what lies in the clip of the element, or so close beside it that the area reaches in.
  void clipMiddle(float width, bool inSpace);
  bool findPlane(float width, const Vec3f& eye);  // of the middle
  bool turnsBack() const;
  void leaveGaps(const StrokeStyle& style);
  void joinSteps(float shortest);
  void unfold(uint32_t first);
  static void leaveCovers(Pieces& pieces, Vec2f low, Vec2f high);
  void drawParts(Pieces pieces, const Raster& raster) const;
  // Whether any of a box in pixels is.
  bool isPainted(Vec2f low, Vec2f high) const;
  void drawShape(Pieces& pieces, Vec2f low, Vec2f high) const;

  RDDrawContext& context_;
  std::pmr::vector<Vec3f> points_;
  std::pmr::vector<MiddleEnd> middle_;
  std::pmr::vector<uint32_t> ends_;
  Vec2f slope_;  // of the depth
  float width_ = 0;
  float nearest_ = 0;    // of a width in space that is seen in perspective: where it is that wide on the picture
  bool isEven_ = false;  // the middle has a plane
  std::optional<Plane> plane_;
  Vec2f scale_;  // pixels per unit

  std::optional<CoveredPixels> covered_;  // once there are many pieces
  Vec3f coveredOrigin_;
  Vec2f coveredCorner_;                     // of the polygons, in pixels
  mutable std::pmr::vector<Vec2f> pixels_;  // of one piece
};
