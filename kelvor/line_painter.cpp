#include "kelvor/line_painter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/selection.h"
#include "kelvor/raster/shape.h"

namespace kelvor {
namespace {

// The rows and columns from the first corner to the last one.
ClipRect reach(std::span<const PieceCorner> corners, const ClipRect& clip) {
  Vec3f low = corners[0].place, high = low;
  for (const PieceCorner& c : corners) {
    low.x = std::min(low.x, c.place.x), high.x = std::max(high.x, c.place.x);
    low.y = std::min(low.y, c.place.y), high.y = std::max(high.y, c.place.y);
  }
  // Sides are rounded, so a column more may be touched.
  return {snap(low.x - 1, clip.left, clip.right), snap(low.y, clip.top, clip.bottom),
          snap(high.x + 1, clip.left, clip.right), snap(high.y, clip.top, clip.bottom)};
}

}  // namespace

void LinePainter::beginThin(Draw& draw, uint32_t features, bool coloured) {
  const uint32_t look = features << 1 | uint32_t(coloured);
  if (look == thinLook_ && areAlike(thin_->state, draw.state)) return;
  thinLook_ = look;
  const auto with = [=](bool soft) { return lineFeatures(features, coloured, soft); };
  draw.step = lineStep(with(false)), draw.pairs = linePairs(with(true));
  draw.strip = lineStrip(with(draw.state.smoothed), draw.state.target);
  paintsTwice_ = draw.strip && !draw.state.smoothed && !with(false).blend;
  thin_.set(draw);
}

void LinePainter::beginWide(const KelvorDrawState& state, const Features& features, bool textured, uint32_t pattern) {
  const Style style{features, pattern, textured};
  if (style == style_ && areAlike(state, state_)) return;
  const bool alike = features == style_.features && state.target == state_.target;
  state_ = state, style_ = style;
  textured_ = textured, coloured_ = features.colour == Colour::Vertex, shaped_ = textured || coloured_;
  Draw& soft = soft_.change();
  soft.state = state;
  if (!alike) soft.setFills(features);
  if (state.smoothed) soft.state.lineWidth += 1;  // half of each fading side lies beside the line
  if (pattern) {
    if (state.ramp != ramp_) {
      ramp_ = state.ramp;
      setPatternSteps(nullptr, hardSteps_), setPatternSteps(ramp_, softSteps_);
      bands_.forgetDraws();
    }
    soft.state.pattern = substituteVariant(pattern);
    soft.state.patternSteps = state.smoothed ? softSteps_ : hardSteps_;
  }
  hasHard_ = false;
}

void LinePainter::beginPoints(Draw& draw, uint32_t features, bool coloured, Disc disc) {
  const bool single = disc.size == 1;
  const Features own = lineFeatures(features, coloured, !single);
  if (!single) {
    const size_t room = disc.room();
    if (discWeights_.size() < room) discWeights_.resize(room), disc_ = {};
    disc.weights = room ? discWeights_.data() : nullptr;
    if (room && (!(disc == disc_) || discRamp_ != draw.state.ramp)) {
      disc_ = disc, discRamp_ = draw.state.ramp;
      bands_.forgetDraws();
      for (int row = 0; row < disc.size; ++row)
        discRow(disc.size, row, 0, disc.size, disc.hard, draw.state.ramp, disc.weights + row * disc.size);
    }
    if (!room && !coloured) {
      Features whole = own;
      whole.soft = false;
      disc.middle = faceFill(Road::Screen, whole, draw.state.target, Lanes::Most);
    }
  }
  draw.disc = disc;
  draw.point = (single ? pixelPoints : discPoints)[number(own)];
  points_.set(draw);
}

// Few draws have level segments.
Bands::Kept& LinePainter::hard() {
  if (std::exchange(hasHard_, true)) return hard_;
  Draw& draw = hard_.change() = *soft_;
  draw.state.smoothed = false, draw.state.lineWidth = state_.lineWidth;
  if (draw.state.pattern) draw.state.patternSteps = hardSteps_;
  return hard_;
}

bool LinePainter::wideStrip(std::span<const Vec3f> places, bool closed, bool isLevel) {
  return !shaped_ && bands_.strip(isLevel ? hard() : soft_, places, closed);
}

void LinePainter::wide(const WideSegment& s) {
  const Corner &from = s.from, &to = s.to;
  Bands::Kept& draw = s.isLevel ? hard() : soft_;
  const ClipRect& clip = draw->state.clip;
  for (const SegmentPart& part : s.parts) {
    if (part.joinsStart && part.joinsEnd)
      paint(draw, s.pieces.quad, {&from, &from, &to, &to}, clip);
    else
      paintPart(draw, part, s);
  }
  if (!s.pieces.joins) return;
  // The joint reaches far into both segments when they meet at a sharp angle. Its tip belongs half to each of them.
  for (size_t i = 0; i < s.pieces.joint.size(); ++i) {
    const auto& triangle = s.pieces.joint[i];
    const bool here = i < 2;
    for (SegmentPart part : here ? s.parts : s.nextParts) {
      here ? part.joinsEnd |= part.to == 1 : part.joinsStart |= part.from == 0;
      if (part.joinsStart && part.joinsEnd)
        paint(draw, triangle, {&to, &to, &to, &to}, clip);
      else
        paint(draw, WidePieces::cut(part, triangle, placeOf(here ? from : to), here ? placeOf(to) : s.next), to, to,
              clip);
    }
  }
}

// A few pixels from its ends a part is painted as the whole segment would be: no rounding tells there where it ends,
// which may lie beyond the part of a picture that is painted.
void LinePainter::paintPart(Bands::Kept& draw, const SegmentPart& part, const WideSegment& segment) {
  const Corner &from = segment.from, &to = segment.to;
  const std::span<const PieceCorner> quad = segment.pieces.quad;
  const Vec3f a = placeOf(from), b = placeOf(to), way = b - a;
  const ClipRect& clip = draw->state.clip;
  const bool flat = std::abs(way.x) >= std::abs(way.y);
  const auto first = flat ? &ClipRect::left : &ClipRect::top, end = flat ? &ClipRect::right : &ClipRect::bottom;
  const float start = flat ? a.x : a.y, run = flat ? way.x : way.y, side = flat ? way.y : way.x;
  const float beside = draw->state.lineWidth * 0.5f * std::abs(side) / std::hypot(run, side) + 2;

  SegmentPart low{part.from, 1, part.joinsStart, true}, high{0, part.to, true, part.joinsEnd};  // each with one end
  bool hasLow = !part.joinsStart, hasHigh = !part.joinsEnd;
  float lowest = start + run * part.from, highest = start + run * part.to;
  if (run < 0) std::swap(low, high), std::swap(hasLow, hasHigh), std::swap(lowest, highest);
  ClipRect middle = clip;
  if (hasLow) middle.*first = snap(lowest + beside, clip.*first, clip.*end);
  if (hasHigh) middle.*end = snap(highest - beside, clip.*first, clip.*end);
  if (shaped_ || !(middle.*first < middle.*end)) return paint(draw, WidePieces::cut(part, quad, a, b), from, to, clip);

  paint(draw, quad, {&from, &from, &to, &to}, middle);
  ClipRect rest = clip;
  rest.*end = middle.*first;
  if (hasLow) paint(draw, WidePieces::cut(low, quad, a, b), from, to, rest);
  rest.*first = middle.*end, rest.*end = clip.*end;
  if (hasHigh) paint(draw, WidePieces::cut(high, quad, a, b), from, to, rest);
}

// A polygon of up to six corners.
void LinePainter::paint(Bands::Kept& draw, const WidePieces::Cut& cut, const Corner& from, const Corner& to,
                        const ClipRect& area) {
  Corner colours[std::size(cut.share)];
  for (size_t i = 0; coloured_ && i < cut.count; ++i)
    colours[i] = between(from, to, std::clamp(cut.share[i], 0.0f, 1.0f));
  for (size_t i = 1; i + 1 < cut.count; i += 2) {
    const size_t last = std::min(i + 2, cut.count - 1);
    const PieceCorner corners[] = {cut.corner[0], cut.corner[i], cut.corner[i + 1], cut.corner[last]};
    paint(draw, {corners, last - i + 2}, {colours, colours + i, colours + i + 1, colours + last}, area);
  }
}

// Each corner has a colour of its own.
void LinePainter::paint(Bands::Kept& draw, std::span<const PieceCorner> corners,
                        const std::array<const Corner*, 4>& colours, const ClipRect& area) {
  const KelvorDrawState& state = draw->state;
  const int n = int(corners.size());
  const ClipRect reached = reach(corners, area);
  if (reached.left >= reached.right || reached.top >= reached.bottom) return;
  if (!shaped_) return bands_.piece(draw, corners, reached, area);
  Shape shape;
  for (int i = 0; i < n; ++i) {
    Corner& c = shape.corner[size_t(i)] = *colours[size_t(i)];
    place(c, corners[size_t(i)]);
  }
  findBands(shape, n, state.clip);
  if (!shape.bands) return;
  if (textured_) shape.footprint = footprintOf(state, shape.corner.data(), n, CornerKind::Parallel);
  bands_.shape(draw, Road::Screen, shape, n, true, coloured_);
}

}  // namespace kelvor
