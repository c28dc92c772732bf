#include "kelvor/wide_line.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kelvor/raster/convert.h"
#include "kelvor/raster/selection.h"
#include "kelvor/raster/shape.h"

namespace kelvor {
namespace {

Vec3f placeOf(const Corner& c) { return {c.x, c.y, c.z}; }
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

void WideLineBuilder::begin(const KelvorDrawState& state, const Features& features, bool textured, uint32_t mask,
                            float patternScale) {
  const Style style{features, mask, textured, patternScale};
  if (state == state_ && style == style_) return;
  const bool alike = features == style_.features && state.target == state_.target;
  state_ = state, style_ = style;
  textured_ = textured, coloured_ = features.colour == Colour::Vertex, shaped_ = textured || coloured_;
  Draw& soft = soft_.change();
  soft.state = state;
  if (!alike) soft.setFills(features);
  if (state.smoothed) soft.state.lineWidth += 1;  // half of each fading side lies beside the line
  pieces_.setStyle(soft.state.lineWidth * 0.5f, patternScale, state.useScaledPattern);
  if (mask) {
    if (state.ramp != ramp_) {
      ramp_ = state.ramp;
      setPatternSteps(nullptr, hardSteps_), setPatternSteps(ramp_, softSteps_);
      bands_.forgetDraws();
    }
    soft.state.pattern = substituteVariant(mask);
    soft.state.patternSteps = state.smoothed ? softSteps_ : hardSteps_;
  }
  hasHard_ = false;
}

// Few draws have level segments.
Bands::Kept& WideLineBuilder::hard() {
  if (std::exchange(hasHard_, true)) return hard_;
  Draw& draw = hard_.change() = *soft_;
  draw.state.smoothed = false, draw.state.lineWidth = state_.lineWidth;
  if (draw.state.pattern) draw.state.patternSteps = hardSteps_;
  return hard_;
}

void WideLineBuilder::resetClosed(const Corner& a, const Corner& b, const Corner& next) {
  pieces_.resetClosed(placeOf(a), placeOf(b), placeOf(next));
}

void WideLineBuilder::reset(bool strip) { strip_ = strip, pieces_.reset(strip); }

bool WideLineBuilder::addStrip(std::span<const Vec3f> places, bool closed) {
  const bool scaled = style_.mask && (style_.patternScale > 1 || soft_->state.useScaledPattern);
  if (shaped_ || scaled || !std::ranges::all_of(places, [](const Vec3f& p) { return isFinite(p); })) return false;
  return bands_.strip(!strip_ && WidePieces::isLevel(places[0], places[1]) ? hard() : soft_, places, closed);
}

void WideLineBuilder::addAlone(const Corner& from, const Corner& to) {
  restartPattern();
  if (const Vec3f ends[] = {placeOf(from), placeOf(to)}; !addStrip(ends, false)) addSegment(from, to, nullptr);
}

void WideLineBuilder::addSegment(const Corner& from, const Corner& to, const Corner* next,
                                 std::span<const SegmentPart> parts, std::span<const SegmentPart> nextParts) {
  const Vec3f a = placeOf(from), b = placeOf(to), after = next ? placeOf(*next) : b;
  const bool level = !strip_ && WidePieces::isLevel(a, b);
  Bands::Kept& draw = level ? hard() : soft_;
  WidePieces::Pieces pieces;
  pieces_.add(a, b, next ? &after : nullptr, draw->state.lineWidth * 0.5f, pieces);
  const bool own = coloured_;
  const ClipRect& clip = draw->state.clip;
  if (bands_.hand(draw, pieces, a, b, after, own ? from.diffuse : nullptr, own ? to.diffuse : nullptr)) return;
  for (const SegmentPart& part : parts) {
    if (part.joinsStart && part.joinsEnd) {
      paint(draw, pieces.quad, {&from, &from, &to, &to}, clip);
      continue;
    }
    paintPart(draw, part, pieces.quad, from, to);
  }
  if (!pieces.joins) return;
  // The joint reaches far into both segments when they meet at a sharp angle. Its tip belongs half to each of them.
  for (size_t i = 0; i < pieces.joint.size(); ++i) {
    const auto& triangle = pieces.joint[i];
    const bool here = i < 2;
    for (SegmentPart part : here ? parts : nextParts) {
      here ? part.joinsEnd |= part.to == 1 : part.joinsStart |= part.from == 0;
      if (part.joinsStart && part.joinsEnd)
        paint(draw, triangle, {&to, &to, &to, &to}, clip);
      else
        paint(draw, WidePieces::cut(part, triangle, here ? a : b, here ? b : after), to, to, clip);
    }
  }
}

// A few pixels from its ends a part is painted as the whole segment would be: no rounding tells there where it ends,
// which may lie beyond the part of a picture that is painted.
void WideLineBuilder::paintPart(Bands::Kept& draw, const SegmentPart& part, std::span<const PieceCorner> quad,
                                const Corner& from, const Corner& to) {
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
void WideLineBuilder::paint(Bands::Kept& draw, const WidePieces::Cut& cut, const Corner& from, const Corner& to,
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
void WideLineBuilder::paint(Bands::Kept& draw, std::span<const PieceCorner> corners,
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
