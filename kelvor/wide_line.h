// Wide lines: a quad of the line's width for each segment, and triangles that fill the joints of a strip.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/vec.h"
#include "kelvor/bands.h"
#include "kelvor/raster/features.h"
#include "kelvor/raster/line_pattern.h"

namespace kelvor {

class WideLineBuilder {
 public:
  explicit WideLineBuilder(Bands& bands) : bands_(bands) {}
  // Begins a draw. Of the mask, 0 for a solid line, each bit covers `patternScale` pixels when the pattern is anchored
  // to the screen.
  void begin(const KelvorDrawState& state, const Features& features, bool textured, uint32_t mask, int patternScale);
  // Begins a strip, whose segments are joined, or separate segments.
  void reset(bool strip);
  // Begins a closed strip at its joint: the last segment leads from a to b, the first one from b to next.
  void resetClosed(const Corner& a, const Corner& b, const Corner& next);
  void restartPattern() { patternDistance_ = 0; }
  // Draws the segment from a to b; a strip goes on to `next`, unless that is null. Corners lie on the raster.
  void addSegment(const Corner& a, const Corner& b, const Corner* next);

 private:
  // Where a segment meets the next one.
  struct Joint {
    Corner start[2];     // of the next segment
    int side = -1;       // on which the gap is filled, or -1
    Corner inner;        // where the inner edges cross
    Corner outer, next;  // the outer corners of both segments before they were moved
  };
  struct Segment {
    Corner corner[4];  // two at the start, two at the end, around the quad
    bool isShort;      // less than a pixel
    Vec2f along;
  };

  static Segment quad(Corner& a, Corner& b, float half);
  Joint join(Segment& s, const Corner& b, const Corner& next) const;
  void setPatternCoords(Segment& s, const Corner& a, const Corner& b);
  void fillJoin(Bands::Kept& draw, const Segment& s, const Corner& b, const Joint& joint);
  void paint(Bands::Kept& draw, const Corner* corners, int n);

  Bands& bands_;
  Bands::Kept soft_, hard_;  // the second one without smoothed sides and dashes
  bool textured_ = false, shaped_ = false, coloured_ = false, scaled_ = false, strip_ = false;
  float halfWidth_ = 0, hardHalf_ = 0, period_ = 32;
  const float* ramp_ = nullptr;  // of the second steps
  float hardSteps_[patternSteps], softSteps_[patternSteps];
  float patternDistance_ = 0;  // in periods
  bool carried_ = false;       // the next segment starts from these corners
  Corner carry_[2];
};

}  // namespace kelvor
