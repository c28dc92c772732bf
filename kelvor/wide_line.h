// Wide lines: how their pieces are painted.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/vec.h"
#include "kelvor/bands.h"
#include "kelvor/raster/features.h"
#include "kelvor/raster/line_pattern.h"
#include "kelvor/wide_pieces.h"

namespace kelvor {

class WideLineBuilder {
 public:
  explicit WideLineBuilder(Bands& bands) : bands_(bands) {}
  // Begins a draw. Of the mask, 0 for a solid line, each bit covers `patternScale` pixels.
  void begin(const KelvorDrawState& state, const Features& features, bool textured, uint32_t mask, float patternScale);
  // Begins a strip, whose segments are joined, or separate segments.
  void reset(bool strip);
  // Begins a closed strip at its joint: the last segment leads from a to b, the first one from b to next.
  void resetClosed(const Corner& a, const Corner& b, const Corner& next);
  void restartPattern(float distance = 0) { pieces_.restartPattern(distance); }
  float patternPlace() const { return pieces_.patternPlace(); }
  // After reset: the pattern runs on from a strip that ended in `from`, where the next one begins.
  void goOn(const Corner& from, const Corner& to) { pieces_.goOn({from.x, from.y, from.z}, {to.x, to.y, to.z}); }
  // Draws the segment from a to b, or parts of it; a strip goes on to `next`, unless that is null, and shows those
  // parts of the way there. Corners lie on the raster.
  void addSegment(const Corner& a, const Corner& b, const Corner* next, std::span<const SegmentPart> parts = whole,
                  std::span<const SegmentPart> nextParts = whole);
  // Draws a segment whose pattern begins with it.
  void addAlone(const Corner& a, const Corner& b);
  // Draws all at once: a whole strip, whose last point repeats the first when it is closed, or a separate segment.
  // False when it must come by segments.
  bool addStrip(std::span<const Vec3f> places, bool closed);

 private:
  static constexpr SegmentPart whole[] = {{}};
  Bands::Kept& hard();
  void paint(Bands::Kept& draw, std::span<const PieceCorner> corners, const std::array<const Corner*, 4>& colours,
             const ClipRect& area);
  void paint(Bands::Kept& draw, const WidePieces::Cut& cut, const Corner& from, const Corner& to, const ClipRect& area);
  void paintPart(Bands::Kept& draw, const SegmentPart& part, std::span<const PieceCorner> quad, const Corner& from,
                 const Corner& to);

  struct Style {
    Features features;
    uint32_t mask = 0;
    bool textured = false;
    float patternScale = 0;
    bool operator==(const Style&) const = default;
  };

  Bands& bands_;
  // What the last draw began with: most begin as it did.
  KelvorDrawState state_;
  Style style_;
  Bands::Kept soft_, hard_;  // the second one without smoothed sides and dashes: use hard()
  bool hasHard_ = false;
  bool textured_ = false, shaped_ = false, coloured_ = false, strip_ = false;
  const float* ramp_ = nullptr;  // of the second steps
  float hardSteps_[patternSteps], softSteps_[patternSteps];
  WidePieces pieces_;
};

}  // namespace kelvor
