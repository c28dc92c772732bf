// What a wide line consists of: a quad for each segment, and triangles that fill the joints of a strip.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "base/vec.h"
#include "kelvor/raster/line_pieces.h"

namespace kelvor {

// What is painted of a segment: from one share of the way to another. Where it goes on in the segment beside, it keeps
// the joint with that.
struct SegmentPart {
  float from = 0, to = 1;
  bool joinsStart = true, joinsEnd = true;
};

// Where a segment lies in space.
struct SegmentEnds {
  Vec3f from, to;
};

class WidePieces {
 public:
  struct Pieces {
    std::array<PieceCorner, 4> quad;
    bool joins;  // it has a joint
    std::array<std::array<PieceCorner, 3>, 4> joint;
  };

  // Half the width, and the pixels of each of the 32 bits of a pattern, which runs along the line or is anchored to the
  // screen.
  void setStyle(float half, float scale = 1, bool anchored = false) {
    half_ = half, period_ = 32 * scale, anchored_ = anchored;
  }
  void restartPattern(float distance = 0) { distance_ = distance, end_.reset(); }
  float patternPlace() const { return distance_; }  // in periods
  // Begins a strip, whose segments are joined, or separate segments.
  void reset(bool strip) { strip_ = strip, carried_ = false, seam_.reset(); }
  // Begins a closed strip at its joint: the last segment leads from a to b, the first one from b to next.
  void resetClosed(Vec3f a, Vec3f b, const Vec3f& next);
  // Begins a strip that leads from a to b. Where the last one ended there, the pattern runs on as if both were joined.
  void goOn(const Vec3f& a, const Vec3f& b);
  // The segment from a to b, with half a width of its own; a strip goes on to `next`, unless that is null.
  void add(Vec3f a, Vec3f b, const Vec3f* next, float half, Pieces& out);
  // What of a piece lies beside a part of the way from a to b: a polygon, and how far on the way its corners are.
  struct Cut {
    size_t count = 0;
    PieceCorner corner[6];
    float share[6];
  };
  static Cut cut(const SegmentPart& part, std::span<const PieceCorner> piece, const Vec3f& a, const Vec3f& b);
  // Whether a segment lies along a row or a column.
  static bool isLevel(const Vec3f& a, const Vec3f& b);

 private:
  // Where a segment meets the next one.
  struct Joint {
    Vec3f start[2];     // of the next segment
    int side = -1;      // on which the gap is filled, or -1
    Vec3f inner;        // where the inner edges cross
    Vec3f outer, next;  // the outer corners of both segments before they were moved
  };
  struct Segment {
    Vec3f corner[4];  // two at the start, two at the end, around the quad
    bool isShort;     // less than a pixel
    Vec2f along;
  };

  static Segment quad(Vec3f& a, Vec3f& b, float half);
  Joint join(Segment& s, const Vec3f& b, const Vec3f& next) const;
  Vec2f advance(const Segment& s, const Vec3f& a, const Vec3f& b);
  void fillJoint(const Segment& s, const Vec3f& b, const Joint& joint, Pieces& out);

  float half_ = 0, period_ = 32;
  bool anchored_ = false;
  float distance_ = 0;  // in the pattern, in periods
  bool strip_ = false;
  bool carried_ = false;  // the next segment starts from these corners
  Vec3f carry_[2];
  // The joint that a closed strip began with: its last segment, which may have become shorter meanwhile, ends there.
  struct Seam {
    Vec3f a, b, next;
    Joint joint;
    Vec3f end[2];  // corners of the last segment
  };
  std::optional<Seam> seam_;
  // The last segment of a strip, and where the pattern was at its start.
  struct End {
    Vec3f a, b, corner[2];
    float distance;
  };
  std::optional<End> end_;
};

}  // namespace kelvor
