// The lines of a picture that wait for its faces, and how they are painted when their time has come.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "kelvor/late_lines.h"
#include "kelvor/line_layout.h"
#include "kelvor/line_painter.h"

namespace kelvor {

class WaitingLines {
 public:
  // Gets ready for what looks so.
  class Painting {
   public:
    virtual void use(const LineLook& look, bool coloured) = 0;
    virtual void paint(const LineLook& look, const GlyphItem& stroke) = 0;
    virtual void paint(LateTexts::Look& look, const GlyphItem& character) = 0;
    virtual void paint(LateTexts::Look& look, std::span<const Mask> characters) = 0;

   protected:
    ~Painting() = default;
  };

  WaitingLines(LineLayout& layout, LinePainter& painter) : layout_(layout), painter_(painter) {}

  // Looks are numbers in `lines`. What the layout was given waits: strings, or the pairs that indices tell.
  void keep(const Vertices& vertices, bool coloured, uint32_t flags, uint32_t look, uint32_t hidden);
  void keepPairs(std::span<const uint16_t> indices, bool coloured, uint32_t look, uint32_t hidden);
  void keepStroke(const GlyphItem& stroke, uint32_t look, uint32_t hidden);

  // Forgets those that nobody will see in a picture with these depths.
  void thinOut(const ClipRect& area);
  // Paints all, or those that the picture has not shown yet.
  void paint(bool onlyNew, const ClipRect& area, Painting& painting);

  // Between pictures.
  void releaseMemory() { lines = {}, painted = {}, depths_ = {}, paintedDepths_ = {}, parts_ = {}; }

  LateLines lines;
  LateLines painted;  // those that waited before, for the edges of glass
  Pass pass = Pass::Solid;

 private:
  using Place = LineParts::Place;
  using PartsOfLine = std::span<const LineParts::Part>;
  void keepSegment(size_t a, size_t b, bool coloured, uint32_t look, uint32_t hidden, uint8_t kind);
  std::span<const LineParts> find(size_t first, const ClipRect& area);
  void paint(PartsOfLine parts, Place place, uint32_t& look, Painting& painting);
  void paintStroke(PartsOfLine parts, Place place, uint32_t look, Painting& painting);
  void paintThinPart(const LateLines::Line& line, const LineParts::Part& part, const LineJoint& start);
  void paintPart(const LateLines::Line& line, const LineParts::Part& part, const LineJoint& start);
  void paintBySegments(const LateLines::Line& line, PartsOfLine parts, Place place);

  LineLayout& layout_;
  LinePainter& painter_;
  std::optional<Vec3f> begun_;  // of an outline that a clip has cut: where its first segment leads
  std::array<LineParts, 32> parts_;
  LineDepths depths_, paintedDepths_;
  std::vector<SegmentPart> segmentParts_, nextParts_;  // that show, of a segment and of the next one
  std::vector<Vec3f> places_, colours_;
  std::vector<uint8_t> shown_;  // of the segments between places
  std::vector<float> widths_;   // at their ends
  std::vector<SegmentEnds> ends_;
};

}  // namespace kelvor
