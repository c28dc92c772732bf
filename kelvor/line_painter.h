// Paints lines and points that lie on the raster.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"
#include "kelvor/bands.h"
#include "kelvor/line_receiver.h"
#include "kelvor/raster/features.h"
#include "kelvor/raster/line_pattern.h"

namespace kelvor {

class LinePainter final : public LineReceiver {
 public:
  explicit LinePainter(Bands& bands) : bands_(bands) {}

  // Each begins a draw with what was prepared for it. Thin lines, perhaps with colours of their own,
  void beginThin(Draw& draw, uint32_t features, bool coloured);
  // wide ones with a pattern or 0 for solid ones,
  void beginWide(const KelvorDrawState& state, const Features& features, bool textured, uint32_t pattern);
  // and points, with the weights of their discs unless they are single pixels.
  void beginPoints(Draw& draw, uint32_t features, bool coloured, Disc disc);

  void lines(std::span<const Vec3f> places, bool strip, const LineJoint& start) override {
    bands_.lines(thin_, places, strip, start);
  }
  void wholeStrip(std::span<const Vec3f> places) override { bands_.wholeStrip(thin_, places); }
  void segment(const Corner& from, const Corner& to, bool strip, const LinePattern& pattern) override {
    segment(from, to, strip, pattern, clip());
  }
  // What an area has of it. Whole strips of sharp opaque lines have both pixels where segments meet, and so have these.
  void segment(const Corner& from, const Corner& to, bool strip, const LinePattern& pattern, const ClipRect& area) {
    const bool overlaps = paintsTwice_ && pattern.mask() == ~0u;
    bands_.segment(thin_, from, to, strip && !overlaps, pattern, area);
  }
  void wide(const WideSegment& segment) override;
  bool wideStrip(std::span<const Vec3f> places, bool closed, bool isLevel) override;
  void point(const Corner& at) override { bands_.point(points_, at); }

  const ClipRect& clip() const { return thin_->state.clip; }  // of thin lines

 private:
  Bands::Kept& hard();
  void paint(Bands::Kept& draw, std::span<const PieceCorner> corners, const std::array<const Corner*, 4>& colours,
             const ClipRect& area);
  void paint(Bands::Kept& draw, const WidePieces::Cut& cut, const Corner& from, const Corner& to, const ClipRect& area);
  void paintPart(Bands::Kept& draw, const SegmentPart& part, const WideSegment& segment);

  Bands& bands_;
  Bands::Kept thin_, points_;
  uint32_t thinLook_ = ~0u;   // what the first was made of, beside the state
  bool paintsTwice_ = false;  // what its segments share, for that looks the same

  // What the last wide lines began with: most begin as they did.
  struct Style {
    Features features;
    uint32_t pattern = 0;
    bool textured = false;
    bool operator==(const Style&) const = default;
  };
  KelvorDrawState state_;
  Style style_;
  Bands::Kept soft_, hard_;  // the second one without smoothed sides and dashes: use hard()
  bool hasHard_ = false;
  bool textured_ = false, shaped_ = false, coloured_ = false;
  const float* ramp_ = nullptr;  // of the second steps
  float hardSteps_[patternSteps], softSteps_[patternSteps];

  std::vector<float> discWeights_;
  Disc disc_;  // that they are of
  const float* discRamp_ = nullptr;
};

}  // namespace kelvor
