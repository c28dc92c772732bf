// Takes lines and points as they lie on the raster: each back end makes of them what it paints.
#pragma once

#include <span>

#include "base/vec.h"
#include "kelvor/raster/draw_state.h"
#include "kelvor/raster/line_pattern.h"
#include "kelvor/wide_pieces.h"

namespace kelvor {

inline Vec3f placeOf(const Corner& c) { return {c.x, c.y, c.z}; }

// A segment of a wide line.
struct WideSegment {
  const Corner &from, &to;
  Vec3f next;    // where the strip goes on to, or the end of the segment
  bool isLevel;  // a lone one along a row or a column, whose sides stay sharp
  const WidePieces::Pieces& pieces;
  // What shows of it, and of the next one.
  std::span<const SegmentPart> parts, nextParts;
};

class LineReceiver {
 public:
  // Thin lines without a pattern, in one colour: a strip, or a single segment. A whole strip begins as its end tells.
  virtual void lines(std::span<const Vec3f> places, bool strip, const LineJoint& start) = 0;
  virtual void wholeStrip(std::span<const Vec3f> places) = 0;
  // A segment of any other thin line.
  virtual void segment(const Corner& from, const Corner& to, bool strip, const LinePattern& pattern) = 0;
  virtual void wide(const WideSegment& segment) = 0;
  // The same for a whole strip at once, or a lone segment; false when it must come by segments.
  virtual bool wideStrip(std::span<const Vec3f> /*places*/, bool /*closed*/, bool /*isLevel*/) { return false; }
  virtual void point(const Corner& at) = 0;

 protected:
  ~LineReceiver() = default;
};

}  // namespace kelvor
