// Lines, points and text for a device, as Kelvor lays them on the raster.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "device/strokes.h"
#include "draw/rdfx.h"
#include "kelvor/glyph_layout.h"
#include "kelvor/line_layout.h"

class PassState;
struct GlyphRun;

namespace device {

// Follows the view of a back end, and makes strokes.
class LinePlanner final : kelvor::LineReceiver {
 public:
  // Strokes are to lie on this part of a page.
  void setPart(const Rect& part, int32_t pageWidth, int32_t pageHeight);
  // Of the part. What lies beside it may be missing; all else is as without it, for cut lines have other numbers.
  void setScissor(const std::optional<gpu::Area>& scissor) { scissor_ = scissor; }
  void beginFrame(RDDrawContext* context);
  void setMatrix(const float* m) { seen_.setMatrix(m); }
  void setViewport(int x, int y, int width, int height);

  void lines(const PassState& state, const LineSet& set, bool transform, DepthOfLines depth, Strokes& out);
  // The same lines as those that follow, whose pattern begins alike.
  void linesAhead(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out);
  // The same lines as they look where faces hide them.
  void hiddenLines(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out);
  void points(const PassState& state, const PointArray& points, const uint8_t* colours, bool transform,
              DepthOfLines depth, Strokes& out);
  void glyphs(const PassState& state, const GlyphRun& run, DepthOfLines depth, Strokes& out);

 private:
  // How much pixels on an edge count: as on dark paper, as on light paper, or each as a whole.
  enum class Weights { Early, Late, Whole };
  void draw(const PassState& state, const Look& look, const LineSet& set, bool transform, DepthOfLines depth,
            Strokes& out);
  void load(const PointArray& points, const Vec3f* colours, bool transform);
  // False when nothing of the loaded points can be seen.
  bool begin(const PassState& state, const Look& look, DepthOfLines depth, Strokes& out);
  void useWeights(const PassState& state, Weights weights);

  void lines(std::span<const Vec3f> places, bool strip, const kelvor::LineJoint& start) override;
  void wholeStrip(std::span<const Vec3f> places) override;
  void segment(const kelvor::Corner& from, const kelvor::Corner& to, bool strip,
               const kelvor::LinePattern& pattern) override;
  void wide(const kelvor::WideSegment& segment) override;
  void point(const kelvor::Corner& at) override;
  // The pixels of a thin segment, from one colour to the other.
  void add(const Vec3f& from, const Vec3f& to, const kelvor::Steps& steps, uint32_t first, uint32_t last);
  // Four corners of a wide line. `middle` is the part of the line's middle that it belongs to. That of a joint leads
  // from where two segments meet to the far end of that on whose side it lies; `before` is the place a pixel into the
  // other one.
  struct Quad {
    std::span<const kelvor::PieceCorner, 4> corners;
    Vec3f middle[2], before;
    const kelvor::Corner &from, &to;  // colours
    bool isLevel, isJoint;
  };
  void add(const Quad& quad);
  void add(const kelvor::Mask& mask);
  void addWhole(const kelvor::Mask& mask);
  void addPart(const kelvor::Mask& mask, const kelvor::ClipRect& part);
  bool isWanted(Vec2f low, Vec2f high) const;  // of what covers these pixels of the raster
  // Its own, or that of all.
  template <class Point>
  uint32_t colourOf(const Point& p) const;

  RDDrawContext* context_ = nullptr;
  kelvor::PageRaster page_;
  kelvor::RasterView seen_;
  bool onLightPaper_ = false;
  kelvor::Vertices vertices_;
  kelvor::LineLayout layout_{*this};
  kelvor::GlyphLayout glyphs_;
  std::unique_ptr<kelvor::GlyphPainter> glyphPainter_;  // made for the first text: it takes some room

  // Of the current draw.
  kelvor::KelvorDrawState state_;  // of which the planes are missing
  DepthOfLines depth_;
  Strokes* out_ = nullptr;
  uint32_t ramp_ = 0, colour_ = 0;
  bool coloured_ = false, piecesAreColoured_ = false;
  kelvor::Disc disc_;
  bool areLines_ = false, isEven_ = false;  // characters that are drawn, and their middles
  std::vector<Vec3f> widened_;
  std::vector<uint8_t> part_;  // of a mask
  std::optional<gpu::Area> scissor_;
  Vec2f shift_;  // from the raster of the page to the part, whole pixels
  Vec2<int32_t> size_;
};

}  // namespace device
