#include "kelvor/line_layout.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/clip_params.h"

namespace kelvor {

using ClipCode::Far;
using ClipCode::Near;
using ClipCode::NotFinite;
using ClipCode::Sides;

namespace {

bool areWithin(float pixels, const Vec3f& a, const Vec3f& b) {
  return std::abs(a.x - b.x) < pixels && std::abs(a.y - b.y) < pixels;
}
bool inOnePixel(const Vec3f& a, const Vec3f& b) { return areWithin(1, a, b); }

// Whether a strip has many segments that are hardly longer than `dot` in a row.
constexpr float dot = 0.125f;
bool hasDots(std::span<const Vec3f> places) {
  constexpr size_t many = size_t(1 / dot);
  for (size_t i = many; i < places.size(); i += many)
    if (inOnePixel(places[i - many], places[i])) return true;
  return false;
}

}  // namespace

void LineLayout::begin(const LineStyle& style, uint32_t flags) {
  style_ = style;
  const bool goesOn = flags & LineFlag::GoesOn;
  goesOn ? pattern_.goOn() : pattern_.init(style.pattern, style.patternScale);
  if (!isWide()) return;
  if (!goesOn) restartWide();
  const float fading = style.smoothed;  // half of each fading side lies beside the line
  pieces_.setStyle((float(style.width) + fading) * 0.5f, pattern_.scale(), style.anchored);
  beginWide(false);
}

void LineLayout::use(const Vertices& vertices, const Projection& projection, const Vec3f* colours,
                     const float* filterAlpha) {
  vertices_ = &vertices, projection_ = &projection, colours_ = colours;
  filterAlpha_ = filterAlpha ? std::optional(*filterAlpha) : std::nullopt;
}

// What a line or point needs of a loaded vertex; in perspective, with clip codes, still undivided.
Corner LineLayout::corner(size_t vertex) const {
  const Vec3f& p = vertices_->places()[vertex];
  Corner c{p.x, p.y, p.z, {}, {}, {}};
  if (colours_) {
    const Vec3f own = filterAlpha_ ? filterOf(colours_[vertex], *filterAlpha_) : colours_[vertex];
    c.diffuse[0] = own.x, c.diffuse[1] = own.y, c.diffuse[2] = own.z;
  }
  return c;
}

void LineLayout::divide(Corner& c) const {
  const Vec3f p = projection_->divide(placeOf(c));
  c.x = p.x, c.y = p.y, c.z = p.z;
}

void LineLayout::strings(uint32_t flags) {
  const size_t count = vertices_->count;
  // A clip may leave a single segment of a string, or of where an outline joins.
  const uint32_t joins = flags & (LineFlag::JoinStart | LineFlag::JoinEnd);
  const bool joined = joins == LineFlag::JoinStart || joins == LineFlag::JoinEnd;
  const bool part = flags & LineFlag::LoneSegment || (isWide() && joined);
  if ((count > 2 || (count == 2 && part)) && !(flags & LineFlag::Segments))
    return isWide() ? wideStrip(flags) : thinStrip();
  if (!(style_.pattern && flags & LineFlag::Closed && count == 2)) {
    for (size_t i = 0; i + 1 < count; i += 2) pair(i, i + 1);
    return;
  }
  // The pattern may run on from the piece before, and in the next one.
  if (!isWide()) return thinSegment(0, 1, false);
  if (const Segment s = segment(0, 1); s.drawn) add(s.from, s.to, nullptr);
}

void LineLayout::pairs(std::span<const uint16_t> indices) {
  for (size_t i = 0; i + 1 < indices.size(); i += 2) pair(indices[i], indices[i + 1]);
}

void LineLayout::pair(size_t a, size_t b) {
  if (a >= vertices_->count || b >= vertices_->count) return;
  if (!isWide()) return pattern_.restart(), thinSegment(a, b, false);
  const auto addWhole = [this](const Vec3f& from, const Vec3f& to) {
    restartWide();
    const Vec3f ends[] = {from, to};
    return addStrip(ends, false);
  };
  const bool isInView = !vertices_->codes;
  if (isInView && addWhole(vertices_->places()[a], vertices_->places()[b])) return;
  const Segment s = segment(a, b);
  if (s.drawn && (isInView || !addWhole(placeOf(s.from), placeOf(s.to)))) add(s.from, s.to, nullptr);
}

void LineLayout::thinSegment(size_t a, size_t b, bool strip) {
  const uint8_t* const vertexCodes = vertices_->codes;
  const Projection& p = *projection_;
  Corner from = corner(a), to = corner(b);
  const uint32_t codes = vertexCodes ? vertexCodes[a] | vertexCodes[b] : 0;
  bool undivided = vertexCodes && p.perspective;
  // Dashes run on over what lies outside the view, but not behind the eye.
  const bool dashed = style_.pattern && !style_.anchored && !(undivided && codes & (Near | NotFinite));
  if (dashed && undivided) divide(from), divide(to), undivided = false;
  const auto pass = [&] { pattern_.pass({from.x, from.y}, {to.x, to.y}, style_.smoothed); };
  LinePattern pattern = pattern_;
  if (dashed)
    pass();
  else
    pattern_.setJoint({});  // unless its end is drawn
  if (vertexCodes) {
    if (codes & NotFinite) return;
    if (vertexCodes[a] & vertexCodes[b] & ~Sides) return;
    if (codes & Sides && !dashed) {
      const bool deep = p.perspective;
      const float wA = deep ? from.z : 1, wB = deep ? to.z : 1, sx = deep ? p.halfWidth : 1,
                  sy = deep ? p.halfHeight : 1;
      const bool steep = std::fabs(to.y * wA - from.y * wB) * sy > std::fabs(to.x * wA - from.x * wB) * sx;
      // A line that lies up to half a pixel beside the view covers the pixels along its border, a smoothed one up to
      // one.
      const float beside = style_.smoothed ? 1 : 0.5f, besideX = steep ? beside : 0, besideY = steep ? 0 : beside;
      const auto outcode = [&](const Corner& c, float* d) {
        if (deep) {
          const float x = c.z + c.z * besideX / sx, y = c.z + c.z * besideY / sy;
          d[0] = x + c.x, d[1] = x - c.x, d[2] = y + c.y, d[3] = y - c.y;
        } else {
          d[0] = c.x - (p.left - besideX), d[1] = p.right + besideX - c.x;
          d[2] = c.y - (p.top - besideY), d[3] = p.bottom + besideY - c.y;
        }
        uint32_t code = 0;
        for (uint32_t k = 0; k < 4; ++k) code |= uint32_t(d[k] < 0) << k;
        return code;
      };
      float da[4], db[4];
      const uint32_t sidesA = outcode(from, da), sidesB = outcode(to, db);
      if (sidesA & sidesB) return;
      const SegmentCut cut = cutSegment(sidesA, da, sidesB, db);
      if (!cut) return;
      const Corner start = from;
      if (sidesA) from = between(to, from, cut.a), pattern.setJoint({});
      if (sidesB) to = between(start, to, cut.b);
    }
    if (undivided) divide(from), divide(to);
  }
  if (!dashed && strip) pattern_ = pattern, pass();
  if (!style_.pattern && !colours_) {
    const Vec3f ends[] = {placeOf(from), placeOf(to)};
    return receiver_.lines(ends, strip, pattern.joint());
  }
  receiver_.segment(from, to, strip, pattern);
}

// The places of a thin strip on the raster, without dots: places are rounded, so that thousands of them would climb
// stairs, of which each step looks like pixels of its own. One before a longer segment stays: it may lead far into the
// depth.
std::span<const Vec3f> LineLayout::thinPlaces() {
  kept_.clear();
  std::span<const Vec3f> places = vertices_->places();
  if (vertices_->codes && projection_->perspective) {
    places_.resize(places.size());
    for (size_t v = 0; v < places.size(); ++v) places_[v] = stripPlace(v);
    places = places_;
  }
  if (!hasDots(places)) return places;
  places_.resize(places.size());  // they may be the same
  Vec3f last = places[0];
  for (size_t v = 0; v < places.size(); ++v) {
    const Vec3f p = places[v];
    const bool isWithin = v > 0 && v + 1 < places.size();
    if (isWithin && areWithin(dot, last, p) && areWithin(dot, p, places[v + 1])) continue;
    places_[kept_.size()] = last = p, kept_.push_back(v);
  }
  places_.resize(kept_.size());
  return places_;
}

// It goes on whole, unless dashes, colours or sides of the view make its segments differ.
void LineLayout::thinStrip() {
  const std::span codes(vertices_->codes, vertices_->codes ? vertices_->count : 0);
  const std::span<const Vec3f> places = thinPlaces();
  const bool isCut = std::ranges::any_of(codes, [](uint8_t code) { return code != 0; });
  if (!style_.pattern && !colours_ && !isCut) return receiver_.wholeStrip(places);
  // Dashes begin with a whole one. Else a closed strip begins alike wherever the view cuts it.
  const bool endsBehind = std::ranges::any_of(codes.last(std::min(codes.size(), placesOfEnd)),
                                              [](uint8_t code) { return (code & (Near | NotFinite)) != 0; });
  if (!style_.pattern) pattern_.setJoint(endsBehind ? LineJoint() : startOf(places, style_.smoothed));
  const auto vertex = [this](size_t i) { return kept_.empty() ? i : kept_[i]; };
  for (size_t i = 0; i + 1 < places.size(); ++i) thinSegment(vertex(i), vertex(i + 1), true);
}

// Its sides are not cut: what it becomes keeps to the viewport.
LineLayout::Segment LineLayout::segment(size_t a, size_t b) const {
  if (a >= vertices_->count || b >= vertices_->count) return {};
  Segment s{corner(a), corner(b), true, true};
  if (!vertices_->codes) return s;
  const uint8_t codeA = vertices_->codes[a], codeB = vertices_->codes[b];
  if (codeA & codeB & (Near | Far) || (codeA | codeB) & NotFinite) return {};
  if (!projection_->perspective) return s;
  const float eye = projection_->depthScale, inFrontA = s.from.z - eye, inFrontB = s.to.z - eye;
  if (codeA & Near) s.from = between(s.to, s.from, inFrontB / (inFrontB - inFrontA)), s.from.z = eye;
  if (codeB & Near) s.to = between(s.from, s.to, inFrontA / (inFrontA - inFrontB)), s.to.z = eye;
  s.whole = !((codeA | codeB) & Near), s.endIsCut = codeB & Near;
  divide(s.from), divide(s.to);
  return s;
}

// No number before the eye: near to nothing.
Vec3f LineLayout::stripPlace(size_t vertex) const {
  const Vec3f& p = vertices_->places()[vertex];
  if (!projection_->perspective || !vertices_->codes) return p;
  return p.z >= projection_->depthScale ? projection_->divide(p) : Vec3f{NAN, NAN, NAN};
}

std::span<const Vec3f> LineLayout::layStrip() {
  ends_.clear();
  if (isWide()) return thinOut(), findEnds(), places_;
  return thinPlaces();
}

// The vertices of a strip that are a pixel apart, and its last one: shorter segments would cover one another.
void LineLayout::thinOut() {
  const size_t all = vertices_->count;
  kept_.resize(all), places_.resize(all);
  Vec3f last;
  size_t count = 0;
  const auto keep = [&](size_t v, const Vec3f& p) { kept_[count] = v, places_[count] = last = p, ++count; };
  keep(0, stripPlace(0));
  // Where the strip turns back within the pixel, its tip takes the place of the vertex before.
  const auto isTip = [&](size_t v, const Vec3f& p) {
    if (count < 2 || v + 1 == all) return false;
    const Vec3f way = last - places_[count - 2], on = p - last, back = stripPlace(v + 1) - p;
    return way.x * on.x + way.y * on.y > 0 && way.x * back.x + way.y * back.y < 0;
  };
  for (size_t v = 1; v < all; ++v) {
    const Vec3f p = stripPlace(v);
    const bool isNear = inOnePixel(p, last);
    if (isNear && !isTip(v, p)) continue;
    count -= isNear;
    keep(v, p);
  }
  if (count > 1) --count;
  keep(all - 1, stripPlace(all - 1));
  if (count == 3 && all > 4 && places_[0] == last) {  // a small ring does not lead there and back, with two blunt ends
    const size_t quarters[] = {0, (all - 1) / 4, (all - 1) / 2, (all - 1) * 3 / 4, all - 1};
    const auto areNear = [this](size_t a, size_t b) { return inOnePixel(stripPlace(a), stripPlace(b)); };
    if (std::ranges::adjacent_find(quarters, areNear) == std::end(quarters)) {
      count = 0;
      for (const size_t v : quarters) keep(v, stripPlace(v));
    }
  }
  kept_.resize(count), places_.resize(count);
}

// An edge that leads towards the eye ends far from where it began, but in the same pixel.
void LineLayout::findEnds() {
  ends_.clear();
  if (kept_.size() == vertices_->count) return;  // none was left out
  bool turns = false;
  for (size_t i = 0; i + 1 < kept_.size(); ++i) {
    const Vec3f &a = places_[i], &b = places_[i + 1];
    size_t end = kept_[i + 1];
    // The last vertex and tips took the place of others.
    if (i + 2 == kept_.size() || !inOnePixel(stripPlace(end - 1), a))
      for (size_t v = kept_[i] + 1; v < end; ++v)
        if (!inOnePixel(stripPlace(v), a)) end = v;
    const Vec3f from = end - 1 == kept_[i] ? a : stripPlace(end - 1), to = stripPlace(end), way = to - from;
    const float rise = std::abs(way.z) / std::max(std::abs(way.x), std::abs(way.y));
    const float level = 2 * rise + std::abs(a.z) * 0x1p-20f;  // curves rise little more within a pixel
    const bool differs = std::abs(from.z - a.z) > level || std::abs(to.z - b.z) > level;
    ends_.push_back(differs ? SegmentEnds{from, to} : SegmentEnds{a, b});
    turns |= differs;
  }
  if (!turns) ends_.clear();
}

// Draws the strip at once when nothing of it lies before the eye, and no other string goes on with it.
bool LineLayout::wholeWideStrip(uint32_t flags) {
  constexpr uint32_t joins = LineFlag::JoinStart | LineFlag::JoinEnd;
  const bool closed = (flags & joins) == joins;
  // The pattern of a piece may go on in the next one.
  const bool open = !(flags & joins) && !(flags & LineFlag::Closed && style_.pattern);
  if (flags & LineFlag::GoesOn || !(closed || open)) return false;
  const auto isCut = [this](size_t v) { return vertices_->codes[v] & ~Sides; };
  if (vertices_->codes && std::ranges::any_of(kept_, isCut)) return false;
  if (closed) closing_ = {};
  return addStrip(places_, closed);
}

void LineLayout::wideStrip(uint32_t flags) {
  thinOut(), findEnds();
  beginWide(true);
  if (ends_.empty() && wholeWideStrip(flags)) return;
  const size_t count = kept_.size();
  const auto segmentAt = [&](size_t i) {
    Segment s = segment(kept_[i], kept_[i + 1]);
    if (s.whole && !ends_.empty()) s.from.z = ends_[i].from.z, s.to.z = ends_[i].to.z;
    return s;
  };
  if (flags & LineFlag::JoinStart) closing_ = {};

  Segment now = segmentAt(0);
  if (flags & LineFlag::GoesOn && now.drawn) goOn(now.from, now.to);
  if (flags & LineFlag::JoinStart) closing_ = now;
  const Segment closing = flags & LineFlag::JoinEnd ? std::exchange(closing_, {}) : Segment{};
  if (flags & LineFlag::JoinStart && closing.whole)
    if (const Segment s = segmentAt(count - 2); s.whole) beginClosed(s.from, s.to, closing.to);
  for (size_t i = 1; i < count; ++i) {
    const Segment next = i + 1 < count ? segmentAt(i) : closing;
    if (now.drawn) add(now.from, now.to, next.whole && !now.endIsCut ? &next.to : nullptr);
    now = next;
  }
}

void LineLayout::beginClosed(const Corner& a, const Corner& b, const Corner& next) {
  pieces_.resetClosed(placeOf(a), placeOf(b), placeOf(next));
}
void LineLayout::goOn(const Corner& from, const Corner& to) { pieces_.goOn(placeOf(from), placeOf(to)); }

void LineLayout::add(const Corner& from, const Corner& to, const Corner* next, std::span<const SegmentPart> parts,
                     std::span<const SegmentPart> nextParts) {
  const Vec3f a = placeOf(from), b = placeOf(to), after = next ? placeOf(*next) : b;
  const bool isLevel = !strip_ && WidePieces::isLevel(a, b);
  const float fading = style_.smoothed && !isLevel;
  WidePieces::Pieces pieces;
  pieces_.add(a, b, next ? &after : nullptr, (float(style_.width) + fading) * 0.5f, pieces);
  receiver_.wide({from, to, after, isLevel, pieces, parts, nextParts});
}

bool LineLayout::addStrip(std::span<const Vec3f> places, bool closed) {
  const bool scaled = style_.pattern && (pattern_.scale() > 1 || style_.anchored);
  if (scaled || !std::ranges::all_of(places, [](const Vec3f& p) { return isFinite(p); })) return false;
  return receiver_.wideStrip(places, closed, !strip_ && WidePieces::isLevel(places[0], places[1]));
}

void LineLayout::points(const RasterView& seen, int width) {
  const Vertices& v = *vertices_;
  const KelvorView& view = seen.view;
  // A disc may reach into the view from outside.
  const float reach = float(width) * 0.5f * view.pixelSize;
  const auto hidden = [&](size_t i) {
    const uint8_t code = v.codes[i];
    if (!code || width == 1 || !(code & Sides) || code & NotFinite) return code != 0;
    float distances[6];
    const ViewMargin margin = view.perspective ? ViewMargin{0, reach / view.distance} : ViewMargin{reach};
    return viewBoxOutcode(view.planes, v.positions[i], distances, margin) != 0;
  };
  for (size_t i = 0; i < v.count; ++i) {
    if (v.codes && hidden(i)) continue;
    Corner c = corner(i);
    if (v.codes && projection_->perspective) divide(c);
    receiver_.point(c);
  }
}

}  // namespace kelvor
