// Lays lines on the raster: cuts them at the view, and tells where their dashes begin and how their segments meet.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/point_array.h"
#include "base/vec.h"
#include "draw/look.h"
#include "kelvor/line_receiver.h"
#include "kelvor/raster/line_pattern.h"
#include "kelvor/raster_view.h"
#include "kelvor/vertices.h"
#include "kelvor/wide_pieces.h"

namespace kelvor {

struct LineStyle {
  int width = 1;
  uint32_t pattern = 0;    // 0: solid
  float patternScale = 1;  // pixels of each bit
  bool anchored = false;   // the pattern follows the screen
  bool smoothed = false;

  LineStyle() = default;
  // Of lines that are drawn with these flags; without the scale.
  LineStyle(const Look& look, const KelvorView& view, uint32_t flags)
      : width(look.width),
        pattern(look.style),
        anchored(look.style && (view.anchorPatterns || flags & LineFlag::ScaledPattern)),
        smoothed(look.smoothing) {}
};

class LineLayout {
 public:
  explicit LineLayout(LineReceiver& receiver) : receiver_(receiver) {}

  // Begins a draw; flags are those of LineFlag.
  void begin(const LineStyle& style, uint32_t flags = 0);
  // Where its points lie. Colours, one for each or none, become filters in the multiply pass.
  void use(const Vertices& vertices, const Projection& projection, const Vec3f* colours, const float* filterAlpha);
  void strings(uint32_t flags);
  void pairs(std::span<const uint16_t> indices);
  void pair(size_t a, size_t b);  // a segment whose pattern begins with it
  void points(const RasterView& seen, int width);

  // Where patterns go on in the next lines of an element.
  struct PatternPlace {
    LinePattern thin;
    float wide;
  };
  PatternPlace patternPlace() const { return {pattern_, pieces_.patternPlace()}; }
  void setPatternPlace(const PatternPlace& p) { pattern_ = p.thin, pieces_.restartPattern(p.wide); }

  bool isWide() const { return style_.width != 1; }
  const LineStyle& style() const { return style_; }
  LinePattern& pattern() { return pattern_; }
  const LinePattern& pattern() const { return pattern_; }

  // For lines that are painted later. A segment as far as it lies before the eye; `whole` when neither end was cut.
  struct Segment {
    Corner from, to;
    bool drawn = false, whole = false, endIsCut = false;
  };
  Segment segment(size_t a, size_t b) const;
  // The strip of all points; of a wide one those that are a pixel apart.
  std::span<const Vec3f> layStrip();
  // Afterwards: where its segments lie in space, if that tells more than their places.
  std::span<const SegmentEnds> stripEnds() const { return ends_; }

  // Wide lines by segments, on the raster. Begins a strip, whose segments are joined, or separate segments,
  void beginWide(bool strip) { strip_ = strip, pieces_.reset(strip); }
  // a closed one at its joint: the last segment leads from a to b, the first one from b to next,
  void beginClosed(const Corner& a, const Corner& b, const Corner& next);
  // or one in which the pattern runs on from a strip that ended in `from`.
  void goOn(const Corner& from, const Corner& to);
  void restartWide() { pieces_.restartPattern(); }
  // The segment from a to b, or parts of it; a strip goes on to `next`, unless that is null, and shows those parts of
  // the way there.
  void add(const Corner& a, const Corner& b, const Corner* next, std::span<const SegmentPart> parts = whole,
           std::span<const SegmentPart> nextParts = whole);
  // All at once: a whole strip, whose last point repeats the first when it is closed, or a separate segment. False when
  // it must come by segments.
  bool addStrip(std::span<const Vec3f> places, bool closed);

 private:
  static constexpr SegmentPart whole[] = {{}};

  Corner corner(size_t vertex) const;
  void divide(Corner& corner) const;
  void thinSegment(size_t a, size_t b, bool strip);
  void thinStrip();
  std::span<const Vec3f> thinPlaces();
  void wideStrip(uint32_t flags);
  bool wholeWideStrip(uint32_t flags);
  Vec3f stripPlace(size_t vertex) const;
  void thinOut();
  void findEnds();

  LineReceiver& receiver_;
  LineStyle style_;
  LinePattern pattern_;
  WidePieces pieces_;
  bool strip_ = false;

  const Vertices* vertices_ = nullptr;
  const Projection* projection_ = nullptr;
  const Vec3f* colours_ = nullptr;
  std::optional<float> filterAlpha_;

  std::vector<size_t> kept_;   // vertices of a strip; none: all of a thin one
  std::vector<Vec3f> places_;  // theirs on the raster
  std::vector<SegmentEnds> ends_;
  Segment closing_;  // the first segment of a closed outline, kept for its last piece
};

}  // namespace kelvor
