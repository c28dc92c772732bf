// Lines, points and text for a device, as Kelvor lays them on the raster.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "d3d/strokes.h"
#include "draw/rdfx.h"
#include "kelvor/line_receiver.h"

class PassState;
struct GlyphRun;
class RDKelvor;

namespace d3d {

// How a depth of Kelvor becomes one of the device.
struct DepthOfLines {
  float base = 0, scale = 1;
  float operator()(float z) const { return base + scale * z; }
};

// Kelvor's line code without a picture: it follows the view and the state of a back end, and makes strokes.
class LinePlanner final : kelvor::LineReceiver {
 public:
  LinePlanner();
  ~LinePlanner();

  RDKelvor& view() { return *kelvor_; }  // gets matrix and viewport, as every back end does
  // Strokes are to lie on this part of a page.
  void setPart(const Rect& part, int32_t pageWidth, int32_t pageHeight);
  // Of the part. What lies beside it may be missing; all else is as without it, for cut lines have other numbers.
  void setScissor(const std::optional<gpu::Area>& scissor) { scissor_ = scissor; }
  void lines(const PassState& state, const LineSet& set, bool transform, DepthOfLines depth, Strokes& out);
  // The same lines as those that follow, whose pattern begins alike.
  void linesAhead(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out);
  // The same lines as they look where faces hide them.
  void hiddenLines(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out);
  void points(const PassState& state, const PointArray& points, const uint8_t* colours, bool transform,
              DepthOfLines depth, Strokes& out);
  void glyphs(const PassState& state, const GlyphRun& run, DepthOfLines depth, Strokes& out);

 private:
  void begin(const PassState& state, DepthOfLines depth, Strokes& out);
  void draw(const LineSet& set, bool transform);
  void thin(const kelvor::KelvorDrawState& state, const kelvor::Steps& steps, const kelvor::Corner& from,
            const kelvor::Corner& to) override;
  void piece(const kelvor::KelvorDrawState& state, const Piece& piece) override;
  void point(const kelvor::KelvorDrawState& state, const kelvor::Corner& at, const kelvor::Disc& disc) override;
  void mask(const kelvor::KelvorDrawState& state, const kelvor::Mask& mask) override;
  void addMask(const kelvor::KelvorDrawState& state, const kelvor::Mask& mask);
  void addPart(const kelvor::KelvorDrawState& state, const kelvor::Mask& mask, const kelvor::ClipRect& part);
  bool isWanted(Vec2f low, Vec2f high) const;  // of what covers these pixels of the raster
  // The colour of the state, or its alpha with another one.
  uint32_t colourOf(const kelvor::KelvorDrawState& state, const float* rgb) const;

  std::unique_ptr<RDKelvor> kelvor_;
  DepthOfLines depth_;
  Strokes* out_ = nullptr;
  bool opaque_ = false, coloured_ = false;
  bool areLines_ = false, isEven_ = false;  // characters that are drawn, and their middles
  std::vector<Vec3f> widened_;
  std::vector<uint8_t> part_;  // of a mask
  std::optional<gpu::Area> scissor_;
  Vec2f shift_;  // from the raster of the page to the part, whole pixels
  Vec2<int32_t> size_;
};

}  // namespace d3d
