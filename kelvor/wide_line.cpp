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
                            int patternScale) {
  const Look look{state, features, mask, textured, patternScale};
  if (look == look_) return;
  const bool alike = features == look_.features && state.target == look_.state.target;
  look_ = look;
  textured_ = textured, coloured_ = features.colour == Colour::Vertex, shaped_ = textured || coloured_;
  Draw soft = *soft_;
  soft.state = state;
  if (!alike) soft.setFills(features);
  if (state.smoothed) soft.state.lineWidth += 1;  // half of each fading side lies beside the line
  pieces_.setStyle(soft.state.lineWidth * 0.5f, state.useScaledPattern ? 32 * float(patternScale) : 0);
  if (mask) {
    if (state.ramp != ramp_) {
      ramp_ = state.ramp;
      setPatternSteps(nullptr, hardSteps_), setPatternSteps(ramp_, softSteps_);
      bands_.forgetDraws();
    }
    soft.state.pattern = substituteVariant(mask);
    soft.state.patternSteps = state.smoothed ? softSteps_ : hardSteps_;
  }
  soft_.set(soft), hasHard_ = false;
}

// Few draws have level segments.
Bands::Kept& WideLineBuilder::hard() {
  if (std::exchange(hasHard_, true)) return hard_;
  Draw draw = *soft_;
  draw.state.smoothed = false, draw.state.lineWidth = look_.state.lineWidth;
  if (draw.state.pattern) draw.state.patternSteps = hardSteps_;
  hard_.set(draw);
  return hard_;
}

void WideLineBuilder::resetClosed(const Corner& a, const Corner& b, const Corner& next) {
  pieces_.resetClosed(placeOf(a), placeOf(b), placeOf(next));
}

void WideLineBuilder::reset(bool strip) { strip_ = strip, pieces_.reset(strip); }

bool WideLineBuilder::addStrip(std::span<const Vec3f> places, bool closed) {
  if (shaped_ || soft_->state.useScaledPattern ||
      !std::ranges::all_of(places, [](const Vec3f& p) { return isFinite(p); }))
    return false;
  return bands_.strip(!strip_ && WidePieces::isLevel(places[0], places[1]) ? hard() : soft_, places, closed);
}

void WideLineBuilder::addAlone(const Corner& from, const Corner& to) {
  restartPattern();
  if (const Vec3f ends[] = {placeOf(from), placeOf(to)}; !addStrip(ends, false)) addSegment(from, to, nullptr);
}

void WideLineBuilder::addSegment(const Corner& from, const Corner& to, const Corner* next,
                                 std::span<const SegmentPart> parts, float nextShows) {
  const Vec3f a = placeOf(from), b = placeOf(to), after = next ? placeOf(*next) : b;
  const bool level = !strip_ && WidePieces::isLevel(a, b);
  Bands::Kept& draw = level ? hard() : soft_;
  WidePieces::Pieces pieces;
  pieces_.add(a, b, next ? &after : nullptr, draw->state.lineWidth * 0.5f, pieces);
  const bool own = coloured_;
  if (bands_.hand(draw, pieces, a, b, after, own ? from.diffuse : nullptr, own ? to.diffuse : nullptr)) return;
  for (const SegmentPart& part : parts) {
    if (part.joinsStart && part.joinsEnd) {
      paint(draw, pieces.quad, {&from, &from, &to, &to});
      continue;
    }
    paint(draw, WidePieces::cut(part, pieces.quad, a, b), from, to);
  }
  if (!pieces.joins || parts.empty() || !parts.back().joinsEnd) return;
  // The joint reaches far into both segments when they meet at a sharp angle.
  const SegmentPart &last = parts.back(), first{0, nextShows, true, nextShows == 1};
  for (size_t i = 0; i < pieces.joint.size(); ++i) {
    const auto& triangle = pieces.joint[i];
    const bool here = i < 2;
    if (here ? last.joinsStart : first.joinsEnd)
      paint(draw, triangle, {&to, &to, &to, &to});
    else
      paint(draw, here ? WidePieces::cut(last, triangle, a, b) : WidePieces::cut(first, triangle, b, after), to, to);
  }
}

// A polygon of up to six corners.
void WideLineBuilder::paint(Bands::Kept& draw, const WidePieces::Cut& cut, const Corner& from, const Corner& to) {
  Corner colours[std::size(cut.share)];
  for (size_t i = 0; coloured_ && i < cut.count; ++i)
    colours[i] = between(from, to, std::clamp(cut.share[i], 0.0f, 1.0f));
  for (size_t i = 1; i + 1 < cut.count; i += 2) {
    const size_t last = std::min(i + 2, cut.count - 1);
    const PieceCorner corners[] = {cut.corner[0], cut.corner[i], cut.corner[i + 1], cut.corner[last]};
    paint(draw, {corners, last - i + 2}, {colours, colours + i, colours + i + 1, colours + last});
  }
}

// Each corner has a colour of its own.
void WideLineBuilder::paint(Bands::Kept& draw, std::span<const PieceCorner> corners,
                            const std::array<const Corner*, 4>& colours) {
  const KelvorDrawState& state = draw->state;
  const int n = int(corners.size());
  const ClipRect area = reach(corners, state.clip);
  if (area.left >= area.right || area.top >= area.bottom) return;
  if (!shaped_) return bands_.piece(draw, corners, area);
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
