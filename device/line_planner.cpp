#include "device/line_planner.h"

#include <algorithm>
#include <cmath>

#include "draw/glyph_run.h"
#include "draw/guarded.h"
#include "draw/pass_state.h"
#include "kelvor/glyph_masks.h"
#include "kelvor/raster/line_plan.h"

namespace device {

using kelvor::Corner;

void LinePlanner::setPart(const Rect& part, int32_t pageWidth, int32_t pageHeight) {
  page_.layOut(part, part.x + part.w, pageWidth, pageHeight);
  const int32_t x = page_.x(), y = page_.y();
  state_.target = {.width = part.x - x + part.w, .height = part.y - y + part.h};
  shift_ = {float(x - part.x), float(y - part.y)}, size_ = {part.w, part.h};
}

void LinePlanner::beginFrame(RDDrawContext* context) {
  context_ = context;
  seen_.setMatrix(nullptr);
  onLightPaper_ = kelvor::hasLightPaper(*context);
  kelvor::GlyphMasks::ofProcess().beginFrame();
}

void LinePlanner::setViewport(int x, int y, int width, int height) {
  seen_.setViewport({x - page_.x(), y - page_.y(), width, height});
}

void LinePlanner::load(const PointArray& points, const Vec3f* colours, bool transform) {
  if (!context_ || points.empty()) return vertices_.load({});
  if (transform) return vertices_.load(points, nullptr, {.colours = colours}, *context_);
  const Vec3f* places = points.float3();
  if (!places) {
    widened_.clear();
    points.visit([&](const auto* p) {
      for (size_t i = 0; i < points.size(); ++i) widened_.push_back(to<float>(PointArray::widened(p[i])));
    });
    places = widened_.data();
  }
  vertices_.load({.count = points.size(), .positions = places, .colours = colours});
}

bool LinePlanner::begin(const PassState& state, const Look& look, DepthOfLines depth, Strokes& out) {
  if (!vertices_.count) return false;
  seen_.read(*context_);
  if (!vertices_.areOnRaster()) vertices_.project(seen_);
  if (!seen_.clip(state_, state_.target, page_)) return false;
  seen_.place(state_);
  depth_ = depth, out_ = &out;
  coloured_ = vertices_.colours && look.ownColours;
  colour_ = state.writesColour() ? packColor(look.light == Look::Light::Full ? look.material.diffuse : look.colour) : 0;
  if (!state.blends()) colour_ |= 0xFF000000;
  useWeights(state, look.smoothing == Look::WholePixels ? Weights::Whole
                    : onLightPaper_                     ? Weights::Late
                                                        : Weights::Early);
  return true;
}

void LinePlanner::useWeights(const PassState& state, Weights weights) {
  ramp_ = (weights == Weights::Late    ? uint32_t(Strokes::Late)
           : weights == Weights::Whole ? uint32_t(Strokes::Whole)
                                       : 0) |
          (state.multiplies() ? uint32_t(Strokes::Darkens) : 0);
}

void LinePlanner::draw(const PassState& state, const Look& look, const LineSet& set, bool transform, DepthOfLines depth,
                       Strokes& out) {
  guarded([&] {
    load(set.points, set.colours, transform);
    if (look.width <= 0 || !begin(state, look, depth, out)) return;
    kelvor::LineStyle style(look, seen_.view, set.flags);
    // Devices stretch dashes by any scale.
    const float scale = style.anchored ? seen_.view.edgePatternScale : seen_.view.patternScale;
    constexpr float least = 1.01f;
    style.patternScale = scale >= least ? scale : 1;
    state_.smoothed = style.smoothed, state_.useScaledPattern = style.anchored;
    // Pieces that fade or have a pattern take one colour where they filter what lies behind them.
    piecesAreColoured_ =
        coloured_ && state.writesColour() && !(state.multiplies() && (style.pattern || style.smoothed));
    if (set.flags & LineFlag::Unseen) state_.clip = {};
    layout_.begin(style, set.flags);
    layout_.use(vertices_, seen_.projection, coloured_ ? set.colours : nullptr,
                state.multiplies() ? &look.alpha : nullptr);
    if (set.indices)
      layout_.pairs({set.indices, set.indexCount});
    else
      layout_.strings(set.flags);
  });
}

void LinePlanner::lines(const PassState& state, const LineSet& set, bool transform, DepthOfLines depth, Strokes& out) {
  draw(state, state.look(), set, transform, depth, out);
}

void LinePlanner::linesAhead(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out) {
  const kelvor::LineLayout::PatternPlace place = layout_.patternPlace();
  constexpr uint32_t joins = LineFlag::JoinStart | LineFlag::JoinEnd;
  if ((set.flags & joins) == LineFlag::JoinEnd) set.flags &= ~joins;  // those that follow need the start
  lines(state, set, transform, depth, out);
  layout_.setPatternPlace(place);
}

void LinePlanner::hiddenLines(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out) {
  const kelvor::LineLayout::PatternPlace place = layout_.patternPlace();
  Look look = state.look();
  std::copy_n(state.hiddenLines.colour, 4, look.colour);
  look.width = state.hiddenLines.width, look.style = state.hiddenLines.style;
  set.flags |= LineFlag::ScaledPattern;
  draw(state, look, set, transform, depth, out);
  layout_.setPatternPlace(place);
}

void LinePlanner::points(const PassState& state, const PointArray& points, const uint8_t* colours, bool transform,
                         DepthOfLines depth, Strokes& out) {
  guarded([&] {
    const Look& look = state.look();
    const bool single = look.width == 1;
    load(points, vertices_.expand(points.size(), colours, state.byteToUnit), transform || !points.float3());
    if (look.width <= 0 || !begin(state, look, depth, out)) return;
    if (!single && state.pointShape != 0 && state.pointShape != 1) return;
    if (!single && look.width <= 32 && look.smoothing != Look::WholePixels) useWeights(state, Weights::Early);
    disc_ = {std::min(look.width, 1 << 29), state.pointShape == 1};
    layout_.use(vertices_, seen_.projection, coloured_ ? vertices_.colours : nullptr,
                state.multiplies() ? &look.alpha : nullptr);
    layout_.points(seen_, look.width);
  });
}

void LinePlanner::glyphs(const PassState& state, const GlyphRun& run, DepthOfLines depth, Strokes& out) {
  guarded([&] {
    load({run.places.size(), run.places.data()}, nullptr, false);
    if (!begin(state, state.look(), depth, out)) return;
    const LineMiddle& middle = run.shapes[0]->middle;
    areLines_ = middle.reach > 0, isEven_ = middle.isEven;
    if (!glyphs_.place(run, seen_.projection, state_.clip, true)) return;
    glyphs_.forEach(
        state.asksEqualDepth(),
        [&](std::span<const kelvor::Mask> masks) {
          for (const kelvor::Mask& m : masks) add(m);
        },
        [&](const kelvor::GlyphItem& item, const auto&) {
          if (!glyphPainter_) glyphPainter_ = std::make_unique<kelvor::GlyphPainter>();
          glyphPainter_->paint(state_, item, [&](const kelvor::Mask& m) { add(m); });
        });
  });
}

bool LinePlanner::isWanted(Vec2f low, Vec2f high) const {
  if (!scissor_) return true;
  const auto meets = [](float from, float to, int32_t at, int32_t size) {
    return to >= float(at) && from < float(at) + float(size);
  };
  low = low + shift_, high = high + shift_;
  return meets(low.x, high.x, scissor_->x, scissor_->width) && meets(low.y, high.y, scissor_->y, scissor_->height);
}

template <class Point>
uint32_t LinePlanner::colourOf(const Point& c) const {
  const float rgba[] = {c.diffuse[0], c.diffuse[1], c.diffuse[2], 1};
  return coloured_ ? (packColor(rgba) & 0xFFFFFF) | (colour_ & 0xFF000000) : colour_;
}

void LinePlanner::lines(std::span<const Vec3f> places, bool strip, const kelvor::LineJoint& start) {
  if (strip && state_.smoothed) {  // as most lines are: that takes less
    kelvor::LineJoint joint = start;
    for (size_t i = 1; i < places.size(); ++i) {
      const Vec3f &a = places[i - 1], &b = places[i];
      const kelvor::LineJoint::Share share = joint.pass({a.x, a.y}, {b.x, b.y}, true);
      const kelvor::Steps w = kelvor::laid<true>(a, b, state_, true, share, {});
      if (w.begin < w.end) add(a, b, w, colour_, colour_);
    }
    return;
  }
  kelvor::forEachSegment(
      places, start, state_.smoothed,
      [&](const Corner& from, const Corner& to, const kelvor::LinePattern& solid) { segment(from, to, strip, solid); });
}

void LinePlanner::wholeStrip(std::span<const Vec3f> places) {
  lines(places, true, kelvor::startOf(places, state_.smoothed));
}

void LinePlanner::segment(const Corner& a, const Corner& b, bool strip, const kelvor::LinePattern& pattern) {
  Corner from = a, to = b;
  const kelvor::Steps w = kelvor::plan(from, to, state_, strip, pattern);
  if (w.begin >= w.end) return;
  if (!coloured_) return add(placeOf(from), placeOf(to), w, colour_, colour_);
  const kelvor::Ramp colour(from, to, w);
  add(placeOf(from), placeOf(to), w, colourOf(colour(w.begin)), colourOf(colour(w.end - 1)));
}

void LinePlanner::add(const Vec3f& from, const Vec3f& to, const kelvor::Steps& w, uint32_t first, uint32_t last) {
  constexpr float beside = 2;
  const auto [left, right] = std::minmax(from.x, to.x);
  const auto [top, bottom] = std::minmax(from.y, to.y);
  if (!isWanted({left - beside, top - beside}, {right + beside, bottom + beside})) return;
  const int width = state_.target.width;
  const bool alongX = std::abs(w.along) == 1;
  Strokes::Thin t{};
  t.flags = (alongX ? uint32_t(Strokes::AlongX) : 0) | (w.along < 0 ? uint32_t(Strokes::Back) : 0) | ramp_ |
            uint32_t(w.end - w.begin) << 16;
  const int32_t x = w.at % width + int32_t(shift_.x), y = w.at / width + int32_t(shift_.y);
  t.along = alongX ? x : y;
  t.z = depth_(w.z + float(w.begin) * w.dz), t.dz = depth_.scale * w.dz, t.full = 1;
  if (w.smooth) {
    t.flags |= Strokes::Smooth, t.m = w.m + float(w.begin) * w.dm + (alongX ? shift_.y : shift_.x), t.dm = w.dm;
  } else {
    t.across = alongX ? y : x;
    if (w.across < 0) t.flags |= Strokes::Up;
    // All steps together stay within 32 bits.
    int shift = 0;
    while (uint64_t(w.full >> shift) * uint64_t(w.end - w.begin + 2) >> 31) ++shift;
    t.error = uint32_t(w.error) >> shift, t.slope = uint32_t(w.slope) >> shift;
    t.full = std::max(uint32_t(w.full) >> shift, 1u);
  }
  t.pattern = w.pattern.mask(), t.bits = uint32_t(w.pattern.length()), t.scale = uint32_t(w.pattern.bitLength());
  t.phase = uint32_t(w.pattern.position());
  t.from = first, t.to = last;
  out_->add(t);
}

void LinePlanner::wide(const kelvor::WideSegment& s) {
  if (state_.clip.left >= state_.clip.right) return;
  const Vec3f a = placeOf(s.from), b = placeOf(s.to);
  add({s.pieces.quad, {a, b}, a, s.from, s.to, s.isLevel, false});
  if (!s.pieces.joins) return;
  // Two triangles of the joint are a quad on the side of one segment. At a sharp angle it reaches far along that.
  const auto beside = [&b](const Vec3f& end) {
    const Vec3f way = end - b;
    return b + way * (1 / std::max({std::abs(way.x), std::abs(way.y), 1.0f}));
  };
  for (const size_t i : {0, 2}) {
    const auto &one = s.pieces.joint[i], &two = s.pieces.joint[i + 1];
    const kelvor::PieceCorner corners[] = {one[1], two[2], one[2], one[0]};  // both have the first and the third
    add({corners, {b, i ? s.next : a}, beside(i ? a : s.next), s.to, s.to, s.isLevel, true});
  }
}

void LinePlanner::add(const Quad& quad) {
  const auto place = [&quad](size_t i) -> const Vec3f& { return quad.corners[i].place; };
  const auto [left, right] = std::minmax({place(0).x, place(1).x, place(2).x, place(3).x});
  const auto [top, bottom] = std::minmax({place(0).y, place(1).y, place(2).y, place(3).y});
  const kelvor::ClipRect& clip = state_.clip;
  const bool isInside =
      right >= float(clip.left) && left < float(clip.right) && bottom >= float(clip.top) && top < float(clip.bottom);
  // Most joints lie between the middles of pixels, which are whole numbers.
  const auto hasMiddle = [](float from, float to) {
    constexpr float rounding = 1.0f / 128;
    return std::floor(to + rounding) >= from - rounding;
  };
  if (!isInside || !isWanted({left, top}, {right, bottom}) || !hasMiddle(left, right) || !hasMiddle(top, bottom))
    return;
  const bool smooth = state_.smoothed && !quad.isLevel;
  Strokes::Piece p;
  p.flags = ramp_ | (smooth ? uint32_t(Strokes::Smooth) : 0) | (quad.isJoint ? uint32_t(Strokes::Joint) : 0);
  for (size_t i = 0; i < 4; ++i) {
    const kelvor::PieceCorner& c = quad.corners[i];
    p.x[i] = c.place.x + shift_.x, p.y[i] = c.place.y + shift_.y, p.z[i] = depth_(c.place.z), p.u[i] = c.u;
    p.flags |= uint32_t(c.v > 0.5f) << (8 + i);
  }
  const Vec3f middle[] = {quad.middle[0], quad.middle[1], quad.before};
  for (size_t i = 0; i < 3; ++i) {
    const Vec3f& m = middle[i];
    p.middle[3 * i] = m.x + shift_.x, p.middle[3 * i + 1] = m.y + shift_.y, p.middle[3 * i + 2] = depth_(m.z);
  }
  p.width = float(layout_.style().width) + float(smooth);  // half of each fading side lies beside the line
  p.pattern = layout_.style().pattern ? kelvor::substituteVariant(layout_.style().pattern) : 0;
  p.from = piecesAreColoured_ ? colourOf(quad.from) : colour_, p.to = piecesAreColoured_ ? colourOf(quad.to) : colour_;
  out_->add(p, size_);
}

void LinePlanner::point(const Corner& p) {
  if (!(std::abs(p.x) < 0x1p30f && std::abs(p.y) < 0x1p30f)) return;
  const float size = float(std::max(disc_.size, 1)), half = size * 0.5f;
  const auto first = [&](float at) { return disc_.size > 1 ? std::floor(at - half) + 1 : std::floor(at + 0.5f); };
  out_->add(Strokes::Disc{first(p.x) + shift_.x, first(p.y) + shift_.y, depth_(p.z), size,
                          ramp_ | (disc_.hard ? uint32_t(Strokes::Hard) : 0), colourOf(p)});
}

// Most of what lies around a line on a slant is empty: a strip ends where it would hold more empty pixels than a record
// of its own takes.
void LinePlanner::add(const kelvor::Mask& m) {
  constexpr int record = sizeof(Strokes::Mask);
  const int pitch = int(kelvor::Mask::pitch(m.width));
  if (pitch * m.height <= record) return addWhole(m);
  if (m.middle && !isEven_) {
    // Lines with one middle on uneven ground are equally deep only where their parts are the same.
    constexpr int side = 8;
    for (int top = 0; top < m.height; top += side)
      for (int left = 0; left < pitch; left += side)
        addPart(m, {left, top, std::min(left + side, pitch), std::min(top + side, m.height)});
    return;
  }
  kelvor::Mask::Columns columns{pitch, 0};
  int top = 0, bottom = 0, covered = 0;
  const auto finish = [&] {
    if (covered) addPart(m, {columns.from, top, columns.end, bottom});
  };
  for (int y = 0; y < m.height; ++y) {
    const kelvor::Mask::Columns row = kelvor::Mask::coveredOf(m.rows + y * pitch, pitch);
    if (row.from >= row.end) continue;
    const kelvor::Mask::Columns both{std::min(columns.from, row.from), std::max(columns.end, row.end)};
    const int more = row.end - row.from, empty = (both.end - both.from) * (y + 1 - top) - covered - more;
    if (covered && empty <= record) {
      columns = both, covered += more;
    } else {
      finish();
      columns = row, covered = more, top = y;
    }
    bottom = y + 1;
  }
  finish();
}

void LinePlanner::addPart(const kelvor::Mask& m, const kelvor::ClipRect& part) {
  const size_t pitch = kelvor::Mask::pitch(m.width);
  part_.clear();
  for (int y = part.top; y < part.bottom; ++y) {
    const uint8_t* const row = m.rows + size_t(y) * pitch;
    part_.insert(part_.end(), row + part.left, row + part.right);
  }
  if (std::ranges::all_of(part_, [](uint8_t weight) { return weight == 0; })) return;
  addWhole({part_.data(), m.left + part.left, m.top + part.top, part.right - part.left, part.bottom - part.top,
            m.z + m.dzdx * float(part.left) + m.dzdy * float(part.top), m.dzdx, m.dzdy, m.middle});
}

void LinePlanner::addWhole(const kelvor::Mask& m) {
  const Vec3f from = m.middle ? m.middle[0] : Vec3f(), to = m.middle ? m.middle[1] : Vec3f();
  out_->add({m.left + int32_t(shift_.x),
             m.top + int32_t(shift_.y),
             m.width,
             m.height,
             depth_(m.z),
             depth_.scale * m.dzdx,
             depth_.scale * m.dzdy,
             ramp_ | (areLines_ ? uint32_t(Strokes::Line) : 0),
             colour_,
             uint32_t(kelvor::Mask::pitch(m.width) / 4),
             {from.x + shift_.x, from.y + shift_.y, depth_(from.z), to.x + shift_.x, to.y + shift_.y, depth_(to.z)}},
            m.rows);
}

}  // namespace device
