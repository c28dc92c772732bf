// Draws points and lines.
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/clip_params.h"
#include "base/point_array.h"
#include "draw/tess_lists.h"
#include "kelvor/raster/line.h"
#include "kelvor/raster/point.h"
#include "kelvor/raster/selection.h"
#include "kelvor/rdkelvor.h"

using kelvor::Corner;
using kelvor::ClipCode::Far;
using kelvor::ClipCode::Near;
using kelvor::ClipCode::NotFinite;
using kelvor::ClipCode::Sides;
namespace Ask = kelvor::Ask;

Vec2<int32_t> RDKelvor::planLines(kelvor::LineReceiver& receiver, const Rect& part, int32_t pageWidth,
                                  int32_t pageHeight) {
  static float depth = 0;  // nobody reads them
  static uint32_t word = 0;
  bands_.handLinesTo(receiver);
  page_.layOut(part, part.x + part.w, pageWidth, pageHeight);
  const Vec2<int32_t> begin{page_.x(), page_.y()};
  target_ = {.width = part.x - begin.x + part.w, .height = part.y - begin.y + part.h, .depth = &depth, .word = &word};
  plans_ = true;
  return begin;
}

// What a line or point needs of a loaded vertex; in perspective, with clip codes, still undivided.
Corner RDKelvor::lineCorner(size_t vertex) const {
  const Vec3f& p = projected_[vertex];
  Corner c{p.x, p.y, p.z, {}, {}, {}};
  if (colours_) {
    const Vec3f own = multiplyPass_ ? filterOf(colours_[vertex], look_.alpha) : colours_[vertex];
    c.diffuse[0] = own.x, c.diffuse[1] = own.y, c.diffuse[2] = own.z;
  }
  return c;
}

void RDKelvor::divide(Corner& c) const {
  const Vec3f p = projection_.divide({c.x, c.y, c.z});
  c.x = p.x, c.y = p.y, c.z = p.z;
}

void RDKelvor::prepareLines(uint32_t flags) {
  if (flags & LineFlag::Unseen) draw_.state.clip = {};
  if (isWide()) {
    if (!(flags & LineFlag::GoesOn)) wideLine_.restartPattern();
    return prepareWideLines();
  }
  const uint32_t look = featureWord_ << 1 | uint32_t(colours_ != nullptr);
  if (look == lineLook_ && lineDraw_->state == draw_.state) return;
  lineLook_ = look;
  const auto features = [this](bool soft) { return kelvor::lineFeatures(featureWord_, colours_ != nullptr, soft); };
  draw_.step = kelvor::lineStep(features(false)), draw_.pairs = kelvor::linePairs(features(true));
  draw_.strip = kelvor::lineStrip(features(draw_.state.smoothed), target_);
  lineDraw_.set(draw_);
}

void RDKelvor::drawSegment(size_t a, size_t b, bool strip) {
  if (a >= set_.count || b >= set_.count) return;
  Corner from = lineCorner(a), to = lineCorner(b);
  const uint32_t codes = set_.clipCodesValid ? clipCodes_[a] | clipCodes_[b] : 0;
  bool undivided = set_.clipCodesValid && projection_.perspective;
  // Dashes run on over what lies outside the view, but not behind the eye.
  const bool dashed = look_.style && !draw_.state.useScaledPattern && !(undivided && codes & (Near | NotFinite));
  if (dashed && undivided) divide(from), divide(to), undivided = false;
  const auto pass = [&] { pattern_.pass({from.x, from.y}, {to.x, to.y}, draw_.state.smoothed); };
  kelvor::LinePattern pattern = pattern_;
  if (dashed)
    pass();
  else
    pattern_.setJoint({});  // unless its end is drawn
  if (set_.clipCodesValid) {
    const uint8_t codeA = clipCodes_[a], codeB = clipCodes_[b];
    if (codes & NotFinite) return;
    if (codeA & codeB & ~Sides) return;
    if (codes & Sides && !dashed) {
      const kelvor::Projection& p = projection_;
      const bool deep = p.perspective;
      const float wA = deep ? from.z : 1, wB = deep ? to.z : 1, sx = deep ? p.halfWidth : 1,
                  sy = deep ? p.halfHeight : 1;
      const bool steep = std::fabs(to.y * wA - from.y * wB) * sy > std::fabs(to.x * wA - from.x * wB) * sx;
      // A line that lies up to half a pixel beside the view covers the pixels along its border, a smoothed one up to
      // one.
      const float beside = draw_.state.smoothed ? 1 : 0.5f, besideX = steep ? beside : 0, besideY = steep ? 0 : beside;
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
  if (!look_.style && !colours_) {
    const Vec3f ends[] = {{from.x, from.y, from.z}, {to.x, to.y, to.z}};
    return bands_.lines(lineDraw_, ends, strip, pattern.joint());
  }
  bands_.segment(lineDraw_, from, to, strip, pattern);
}

// A thin strip goes on whole, unless dashes, colours or sides of the view make its segments differ.
void RDKelvor::drawStrip() {
  const std::span codes(clipCodes_.data(), set_.clipCodesValid ? set_.count : 0);
  std::span<const Vec3f> places(projected_.data(), set_.count);
  if (!look_.style && set_.clipCodesValid && projection_.perspective) {
    stripPlaces_.clear();
    for (const Vec3f& p : places) stripPlaces_.push_back(projection_.divide(p));
    places = stripPlaces_;
  }
  const bool isCut = std::ranges::any_of(codes, [](uint8_t code) { return code != 0; });
  if (!look_.style && !colours_ && !isCut) return bands_.wholeStrip(lineDraw_, places);
  // Dashes begin with a whole one. Else a closed strip begins alike wherever the view cuts it.
  const bool endsBehind = std::ranges::any_of(codes.last(std::min(codes.size(), kelvor::placesOfEnd)),
                                              [](uint8_t code) { return (code & (Near | NotFinite)) != 0; });
  if (!look_.style) pattern_.setJoint(endsBehind ? kelvor::LineJoint() : kelvor::startOf(places, draw_.state.smoothed));
  for (size_t i = 0; i + 1 < set_.count; ++i) drawSegment(i, i + 1, true);
}

void RDKelvor::prepareWideLines() {
  // Solid ones in one colour are painted many pieces at once as well, as lines that cover all.
  constexpr uint32_t asked = Ask::Words | Ask::Blend | Ask::DepthWrite;
  const bool plain = texel_ == kelvor::Texel::None && !colours_ && !lit_ && !multiplyPass_ && !equalDepthPass_ &&
                     (featureWord_ & asked) == (Ask::Words | Ask::DepthWrite);
  const bool patterned = look_.style || draw_.state.smoothed || plain;
  const uint32_t word = featureWord_ | (patterned && !equalDepthPass_ ? Ask::PatternCutout : 0);
  const kelvor::Features f = kelvor::wideLineFeatures(word, texel_, patterned, colours_ != nullptr, multiplyPass_);
  kelvor::KelvorDrawState& s = draw_.state;
  s.lineWidth = float(look_.width);
  const bool covers = kelvor::weighs(f.texel);
  if (covers)
    s.alphaTestScale = 1,
    s.alphaTestRef = word & (Ask::TextureCutout | Ask::PatternCutout) ? 0 : -std::numeric_limits<float>::infinity();
  wideLine_.begin(s, f, f.texel != kelvor::Texel::None && !covers, look_.style, pattern_.scale());
  wideLine_.reset(false);
}

// Its sides are not cut: the faces that it becomes keep to the viewport.
RDKelvor::WideSegment RDKelvor::wideSegment(size_t a, size_t b) const {
  WideSegment s{lineCorner(a), lineCorner(b), true, true};
  if (!set_.clipCodesValid) return s;
  const uint8_t codeA = clipCodes_[a], codeB = clipCodes_[b];
  if (codeA & codeB & (Near | Far) || (codeA | codeB) & NotFinite) return {};
  if (!projection_.perspective) return s;
  const float inFrontA = s.from.z - draw_.state.depthScale, inFrontB = s.to.z - draw_.state.depthScale;
  if (codeA & Near) s.from = between(s.to, s.from, inFrontB / (inFrontB - inFrontA)), s.from.z = draw_.state.depthScale;
  if (codeB & Near) s.to = between(s.from, s.to, inFrontA / (inFrontA - inFrontB)), s.to.z = draw_.state.depthScale;
  s.whole = !((codeA | codeB) & Near), s.endIsCut = codeB & Near;
  divide(s.from), divide(s.to);
  return s;
}

// No number before the eye: near to nothing.
Vec3f RDKelvor::stripPlace(size_t vertex) const {
  const Vec3f& p = projected_[vertex];
  if (!projection_.perspective || !set_.clipCodesValid) return p;
  return p.z >= draw_.state.depthScale ? projection_.divide(p) : Vec3f{NAN, NAN, NAN};
}

static bool inOnePixel(const Vec3f& a, const Vec3f& b) { return std::abs(a.x - b.x) < 1 && std::abs(a.y - b.y) < 1; }

// The vertices of a strip that are a pixel apart, and its last one: shorter segments would cover one another.
void RDKelvor::thinWideStrip() {
  wideStrip_.resize(set_.count), stripPlaces_.resize(set_.count);
  Vec3f last;
  size_t count = 0;
  const auto keep = [&](size_t v, const Vec3f& p) { wideStrip_[count] = v, stripPlaces_[count] = last = p, ++count; };
  keep(0, stripPlace(0));
  // Where the strip turns back within the pixel, its tip takes the place of the vertex before.
  const auto isTip = [&](size_t v, const Vec3f& p) {
    if (count < 2 || v + 1 == set_.count) return false;
    const Vec3f way = last - stripPlaces_[count - 2], on = p - last, back = stripPlace(v + 1) - p;
    return way.x * on.x + way.y * on.y > 0 && way.x * back.x + way.y * back.y < 0;
  };
  for (size_t v = 1; v < set_.count; ++v) {
    const Vec3f p = stripPlace(v);
    const bool isNear = inOnePixel(p, last);
    if (isNear && !isTip(v, p)) continue;
    count -= isNear;
    keep(v, p);
  }
  if (count > 1) --count;
  keep(set_.count - 1, stripPlace(set_.count - 1));
  wideStrip_.resize(count), stripPlaces_.resize(count);
}

// Where the segments of the thinned strip lie in space, if that tells more than their places: an edge that leads
// towards the eye ends far from where it began, but in the same pixel.
void RDKelvor::findStripEnds() {
  stripEnds_.clear();
  if (wideStrip_.size() == set_.count) return;  // none was left out
  bool turns = false;
  for (size_t i = 0; i + 1 < wideStrip_.size(); ++i) {
    const Vec3f &a = stripPlaces_[i], &b = stripPlaces_[i + 1];
    size_t end = wideStrip_[i + 1];
    // The last vertex and tips took the place of others.
    if (i + 2 == wideStrip_.size() || !inOnePixel(stripPlace(end - 1), a))
      for (size_t v = wideStrip_[i] + 1; v < end; ++v)
        if (!inOnePixel(stripPlace(v), a)) end = v;
    const Vec3f from = end - 1 == wideStrip_[i] ? a : stripPlace(end - 1), to = stripPlace(end), way = to - from;
    const float rise = std::abs(way.z) / std::max(std::abs(way.x), std::abs(way.y));
    const float level = 2 * rise + std::abs(a.z) * 0x1p-20f;  // curves rise little more within a pixel
    const bool differs = std::abs(from.z - a.z) > level || std::abs(to.z - b.z) > level;
    stripEnds_.push_back(differs ? kelvor::LateLines::Ends{from, to} : kelvor::LateLines::Ends{a, b});
    turns |= differs;
  }
  if (!turns) stripEnds_.clear();
}

// Draws the strip at once when nothing of it lies before the eye, and no other string goes on with it.
bool RDKelvor::drawWholeWideStrip(uint32_t flags) {
  constexpr uint32_t joins = LineFlag::JoinStart | LineFlag::JoinEnd;
  const bool closed = (flags & joins) == joins;
  // The pattern of a piece may go on in the next one.
  const bool open = !(flags & joins) && !(flags & LineFlag::Closed && look_.style);
  if (flags & LineFlag::GoesOn || !(closed || open)) return false;
  const auto isCut = [this](size_t v) { return clipCodes_[v] & ~Sides; };
  if (set_.clipCodesValid && std::any_of(wideStrip_.begin(), wideStrip_.end(), isCut)) return false;
  if (closed) closing_ = {};
  return wideLine_.addStrip(stripPlaces_, closed);
}

void RDKelvor::drawWideStrip(uint32_t flags) {
  thinWideStrip(), findStripEnds();
  wideLine_.reset(true);
  if (stripEnds_.empty() && drawWholeWideStrip(flags)) return;
  const std::vector<size_t>& vertices = wideStrip_;
  const size_t count = vertices.size();
  const auto segmentAt = [&](size_t i) {
    WideSegment s = wideSegment(vertices[i], vertices[i + 1]);
    if (s.whole && !stripEnds_.empty()) s.from.z = stripEnds_[i].from.z, s.to.z = stripEnds_[i].to.z;
    return s;
  };
  if (flags & LineFlag::JoinStart) closing_ = {};

  WideSegment segment = segmentAt(0);
  if (flags & LineFlag::GoesOn && segment.drawn) wideLine_.goOn(segment.from, segment.to);
  if (flags & LineFlag::JoinStart) closing_ = segment;
  const WideSegment closing = flags & LineFlag::JoinEnd ? std::exchange(closing_, {}) : WideSegment{};
  if (flags & LineFlag::JoinStart && closing.whole)
    if (const WideSegment s = segmentAt(count - 2); s.whole) wideLine_.resetClosed(s.from, s.to, closing.to);
  for (size_t i = 1; i < count; ++i) {
    const WideSegment next = i + 1 < count ? segmentAt(i) : closing;
    if (segment.drawn)
      wideLine_.addSegment(segment.from, segment.to, next.whole && !segment.endIsCut ? &next.to : nullptr);
    segment = next;
  }
}

void RDKelvor::drawSeparateSegment(size_t a, size_t b) {
  if (isWide()) {
    if (a >= set_.count || b >= set_.count) return;
    if (const WideSegment s = wideSegment(a, b); s.drawn) wideLine_.addAlone(s.from, s.to);
    return;
  }
  pattern_.restart();
  drawSegment(a, b, false);
}

// The pattern may run on from the piece before, and in the next one.
void RDKelvor::drawPiece() {
  if (!isWide()) return drawSegment(0, 1, false);
  if (const WideSegment s = wideSegment(0, 1); s.drawn) wideLine_.addSegment(s.from, s.to, nullptr);
}

void RDKelvor::noteLine(size_t a, size_t b) {
  if (a >= set_.count || b >= set_.count) return;
  if (!set_.clipCodesValid || !(clipCodes_[a] & clipCodes_[b])) detail_->addLine(projected_[a], projected_[b]);
}

void RDKelvor::drawLineStrings(uint32_t flags) {
  guarded([&] {
    if (look_.width <= 0 || !prepareDraw(flags, nullptr, kindOfLines())) return;
    for (size_t i = 1; detail_ && i < set_.count; i += flags & LineFlag::Segments ? 2 : 1) noteLine(i - 1, i);
    if (keepsLines()) return keepLines(flags, 0, nullptr);
    prepareLines(flags);
    // A clip may leave a single segment of a string, or of where an outline joins.
    const uint32_t joins = flags & (LineFlag::JoinStart | LineFlag::JoinEnd);
    const bool joined = joins == LineFlag::JoinStart || joins == LineFlag::JoinEnd;
    const bool part = flags & LineFlag::LoneSegment || (isWide() && joined);
    const bool strip = (set_.count > 2 || (set_.count == 2 && part)) && !(flags & LineFlag::Segments);
    if (strip && isWide())
      drawWideStrip(flags);
    else if (strip)
      drawStrip();
    else if (look_.style && flags & LineFlag::Closed && set_.count == 2)
      drawPiece();
    else
      for (size_t i = 0; i + 1 < set_.count; i += 2) drawSeparateSegment(i, i + 1);
  });
}

void RDKelvor::drawIndexedLines(uint32_t flags, size_t indexCount, const uint16_t* indices) {
  guarded([&] {
    if (look_.width <= 0 || !prepareDraw(flags, nullptr, kindOfLines())) return;
    for (size_t i = 1; detail_ && i < indexCount; i += 2) noteLine(indices[i - 1], indices[i]);
    if (keepsLines()) return keepLines(flags, indexCount, indices);
    prepareLines(flags);
    for (size_t i = 0; i + 1 < indexCount; i += 2) drawSeparateSegment(indices[i], indices[i + 1]);
  });
}

// Works out the weights of a disc, unless it is that of the last draw.
void RDKelvor::useDisc(kelvor::Disc& disc) {
  const size_t room = disc.room(draw_.state.clip);
  if (discWeights_.size() < room) discWeights_.resize(room), disc_ = {};
  disc.weights = discWeights_.data();
  if (disc == disc_ && discRamp_ == draw_.state.ramp) return;
  disc_ = disc, discRamp_ = draw_.state.ramp;
  bands_.forgetDraws();
  for (int row = 0; disc.size <= kelvor::Disc::kept && row < disc.size; ++row)
    kelvor::discRow(disc.size, row, 0, disc.size, disc.hard, draw_.state.ramp, disc.weights + row * disc.size);
}

void RDKelvor::drawPoints() {
  guarded([&] {
    const bool single = look_.width == 1;
    if (look_.width <= 0 || !prepareDraw(0, nullptr, single || pointShape ? HardPoints : Soft)) return;
    kelvor::Disc disc{std::min(look_.width, 1 << 29), pointShape == 1, nullptr};
    if (!single) {
      if (pointShape != 0 && pointShape != 1) return;
      if (look_.width <= 32) setRamp(discCoverage());
      // A disc that is not kept has weights for one row at a time.
      if (disc.size > kelvor::Disc::kept) bands_.paintAtOnce();
      useDisc(disc);
    }
    const kelvor::Features features = kelvor::lineFeatures(featureWord_, colours_, !single);
    if (disc.size > kelvor::Disc::kept && !colours_) {
      kelvor::Features whole = features;
      whole.soft = false;
      disc.middle = kelvor::faceFill(kelvor::Road::Screen, whole, target_, kelvor::Lanes::Most);
    }
    draw_.disc = disc;
    draw_.point = (single ? kelvor::pixelPoints : kelvor::discPoints)[kelvor::number(features)];
    pointDraw_.set(draw_);
    // A disc may reach into the view from outside.
    const float reach = float(look_.width) * 0.5f * view_.pixelSize;
    const auto hidden = [&](size_t i) {
      const uint8_t code = clipCodes_[i];
      if (!code || single || !(code & Sides) || code & NotFinite) return code != 0;
      const Vec3f& p = set_.positions[i];
      float distances[6];
      const ViewMargin margin = view_.perspective ? ViewMargin{0, reach / view_.distance} : ViewMargin{reach};
      return viewBoxOutcode(view_.planes, p, distances, margin) != 0;
    };
    for (size_t i = 0; i < set_.count; ++i) {
      if (set_.clipCodesValid && hidden(i)) continue;
      Corner c = lineCorner(i);
      if (set_.clipCodesValid && projection_.perspective) divide(c);
      bands_.point(pointDraw_, c);
    }
  });
}
