#include "d3d/line_planner.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "draw/glyph_run.h"
#include "draw/pass_state.h"
#include "kelvor/rdkelvor.h"

namespace d3d {

using kelvor::Corner;
using kelvor::KelvorDrawState;

LinePlanner::LinePlanner() : kelvor_(RDKelvor::create()) {}
LinePlanner::~LinePlanner() = default;

void LinePlanner::setPart(const Rect& part, int32_t pageWidth, int32_t pageHeight) {
  const Vec2<int32_t> raster = kelvor_->planLines(*this, part, pageWidth, pageHeight);
  shift_ = {float(raster.x - part.x), float(raster.y - part.y)}, size_ = {part.w, part.h};
}

void LinePlanner::begin(const PassState& state, DepthOfLines depth, Strokes& out) {
  static_cast<PassState&>(*kelvor_) = state;
  kelvor_->setConstantNormal(nullptr);
  depth_ = depth, out_ = &out;
  opaque_ = !state.blends();
}

void LinePlanner::lines(const PassState& state, const LineSet& set, bool transform, DepthOfLines depth, Strokes& out) {
  begin(state, depth, out);
  draw(set, transform);
}

void LinePlanner::linesAhead(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out) {
  const RDKelvor::PatternPlace place = kelvor_->patternPlace();
  constexpr uint32_t joins = LineFlag::JoinStart | LineFlag::JoinEnd;
  if ((set.flags & joins) == LineFlag::JoinEnd) set.flags &= ~joins;  // those that follow need the start
  lines(state, set, transform, depth, out);
  kelvor_->setPatternPlace(place);
}

void LinePlanner::hiddenLines(const PassState& state, LineSet set, bool transform, DepthOfLines depth, Strokes& out) {
  const RDKelvor::PatternPlace place = kelvor_->patternPlace();
  begin(state, depth, out);
  opaque_ = false;
  Look look = state.look();
  std::copy_n(state.hiddenLines.colour, 4, look.colour);
  look.width = state.hiddenLines.width, look.style = state.hiddenLines.style;
  kelvor_->setLook(look);
  set.flags |= LineFlag::ScaledPattern;
  draw(set, transform);
  kelvor_->setPatternPlace(place);
}

void LinePlanner::draw(const LineSet& set, bool transform) {
  coloured_ = set.colours && kelvor_->look().ownColours;
  if (transform) {
    kelvor_->loadLineVertices(set.points, set.colours);
  } else {
    const Vec3f* points = set.points.float3();
    if (!points) {
      widened_.clear();
      set.points.visit([&](const auto* p) {
        for (size_t i = 0; i < set.points.size(); ++i) widened_.push_back(to<float>(PointArray::widened(p[i])));
      });
      points = widened_.data();
    }
    kelvor_->setVertexArrays(set.points.size(), points, nullptr, set.colours);
  }
  if (set.indices)
    kelvor_->drawIndexedLines(set.flags, set.indexCount, set.indices);
  else
    kelvor_->drawLineStrings(set.flags);
}

void LinePlanner::points(const PassState& state, const PointArray& points, const uint8_t* colours, bool transform,
                         DepthOfLines depth, Strokes& out) {
  begin(state, depth, out);
  coloured_ = colours && state.look().ownColours;
  if (transform || !points.float3())
    kelvor_->loadPointVertices(points, colours);
  else
    kelvor_->setVerticesByteColours(points.size(), points.float3(), colours);
  kelvor_->drawPoints();
}

void LinePlanner::glyphs(const PassState& state, const GlyphRun& run, DepthOfLines depth, Strokes& out) {
  begin(state, depth, out);
  coloured_ = false;
  const LineMiddle middle = run.shapes.empty() ? LineMiddle() : run.shapes[0]->middle;
  areLines_ = middle.reach > 0, isEven_ = middle.isEven;
  kelvor_->drawGlyphs(run);
}

bool LinePlanner::isWanted(Vec2f low, Vec2f high) const {
  if (!scissor_) return true;
  const auto meets = [](float from, float to, int32_t at, int32_t size) {
    return to >= float(at) && from < float(at) + float(size);
  };
  low = low + shift_, high = high + shift_;
  return meets(low.x, high.x, scissor_->x, scissor_->width) && meets(low.y, high.y, scissor_->y, scissor_->height);
}

uint32_t LinePlanner::colourOf(const KelvorDrawState& s, const float* rgb) const {
  const uint32_t own = s.packedColour | (opaque_ ? 0xFF000000 : 0);
  if (!rgb || !coloured_) return own;
  const float rgba[] = {rgb[0], rgb[1], rgb[2], 1};
  return (packColor(rgba) & 0xFFFFFF) | (own & 0xFF000000);
}

static uint32_t rampOf(const KelvorDrawState& s) {
  const uint32_t rise = s.rise == kelvor::Rise::Late              ? Strokes::Late
                        : s.rise == kelvor::Rise::Table && s.ramp ? Strokes::Whole
                                                                  : 0u;
  return rise | (s.multiplyPass ? uint32_t(Strokes::Darkens) : 0);
}

void LinePlanner::thin(const KelvorDrawState& s, const kelvor::Steps& w, const Corner& from, const Corner& to) {
  constexpr float beside = 2;
  const auto [left, right] = std::minmax(from.x, to.x);
  const auto [top, bottom] = std::minmax(from.y, to.y);
  if (!isWanted({left - beside, top - beside}, {right + beside, bottom + beside})) return;
  const int width = s.target.width;
  const bool alongX = std::abs(w.along) == 1;
  Strokes::Thin t{};
  t.flags = (alongX ? uint32_t(Strokes::AlongX) : 0) | (w.along < 0 ? uint32_t(Strokes::Back) : 0) | rampOf(s) |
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
  t.from = t.to = colourOf(s, nullptr);
  if (coloured_) {
    const kelvor::Ramp colour(from, to, w.count);
    t.from = colourOf(s, colour(w.begin).diffuse), t.to = colourOf(s, colour(w.end - 1).diffuse);
  }
  out_->add(t);
}

void LinePlanner::piece(const KelvorDrawState& s, const Piece& piece) {
  Strokes::Piece p;
  p.flags = rampOf(s) | (s.smoothed ? uint32_t(Strokes::Smooth) : 0) | (piece.isJoint ? uint32_t(Strokes::Joint) : 0);
  for (size_t i = 0; i < 4; ++i) {
    const kelvor::PieceCorner& c = piece.corners[i];
    p.x[i] = c.place.x, p.y[i] = c.place.y, p.z[i] = depth_(c.place.z), p.u[i] = c.u;
    p.flags |= uint32_t(c.v > 0.5f) << (8 + i);
  }
  const auto [left, right] = std::minmax({p.x[0], p.x[1], p.x[2], p.x[3]});
  const auto [top, bottom] = std::minmax({p.y[0], p.y[1], p.y[2], p.y[3]});
  const kelvor::ClipRect& clip = s.clip;
  const bool isInside =
      right >= float(clip.left) && left < float(clip.right) && bottom >= float(clip.top) && top < float(clip.bottom);
  // Most joints lie between the middles of pixels, which are whole numbers.
  const auto hasMiddle = [](float from, float to) {
    constexpr float rounding = 1.0f / 128;
    return std::floor(to + rounding) >= from - rounding;
  };
  if (!isInside || !isWanted({left, top}, {right, bottom}) || !hasMiddle(left, right) || !hasMiddle(top, bottom))
    return;
  for (size_t i = 0; i < 4; ++i) p.x[i] += shift_.x, p.y[i] += shift_.y;
  const Vec3f middle[] = {piece.middle[0], piece.middle[1], piece.before};
  for (size_t i = 0; i < 3; ++i) {
    const Vec3f& m = middle[i];
    p.middle[3 * i] = m.x + shift_.x, p.middle[3 * i + 1] = m.y + shift_.y, p.middle[3 * i + 2] = depth_(m.z);
  }
  p.width = s.lineWidth, p.pattern = s.pattern;
  p.from = colourOf(s, piece.from), p.to = colourOf(s, piece.to);
  out_->add(p, size_);
}

void LinePlanner::point(const KelvorDrawState& s, const Corner& p, const kelvor::Disc& disc) {
  if (!(std::abs(p.x) < 0x1p30f && std::abs(p.y) < 0x1p30f)) return;
  const float size = float(std::max(disc.size, 1)), half = size * 0.5f;
  const auto first = [&](float at) { return disc.size > 1 ? std::floor(at - half) + 1 : std::floor(at + 0.5f); };
  out_->add(Strokes::Disc{first(p.x) + shift_.x, first(p.y) + shift_.y, depth_(p.z), size,
                          rampOf(s) | (disc.hard ? uint32_t(Strokes::Hard) : 0), colourOf(s, p.diffuse)});
}

// Most of what lies around a line on a slant is empty: a strip ends where it would hold more empty pixels than a record
// of its own takes.
void LinePlanner::mask(const KelvorDrawState& s, const kelvor::Mask& m) {
  constexpr int record = sizeof(Strokes::Mask);
  const int pitch = int(kelvor::Mask::pitch(m.width));
  if (pitch * m.height <= record) return addMask(s, m);
  if (m.middle && !isEven_) {
    // Lines with one middle on uneven ground are equally deep only where their parts are the same.
    constexpr int side = 8;
    for (int top = 0; top < m.height; top += side)
      for (int left = 0; left < pitch; left += side)
        addPart(s, m, {left, top, std::min(left + side, pitch), std::min(top + side, m.height)});
    return;
  }
  kelvor::Mask::Columns columns{pitch, 0};
  int top = 0, bottom = 0, covered = 0;
  const auto finish = [&] {
    if (covered) addPart(s, m, {columns.from, top, columns.end, bottom});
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

void LinePlanner::addPart(const KelvorDrawState& s, const kelvor::Mask& m, const kelvor::ClipRect& part) {
  const size_t pitch = kelvor::Mask::pitch(m.width);
  part_.clear();
  for (int y = part.top; y < part.bottom; ++y) {
    const uint8_t* const row = m.rows + size_t(y) * pitch;
    part_.insert(part_.end(), row + part.left, row + part.right);
  }
  if (std::ranges::all_of(part_, [](uint8_t weight) { return weight == 0; })) return;
  addMask(s, {part_.data(), m.left + part.left, m.top + part.top, part.right - part.left, part.bottom - part.top,
              m.z + m.dzdx * float(part.left) + m.dzdy * float(part.top), m.dzdx, m.dzdy, m.middle});
}

void LinePlanner::addMask(const KelvorDrawState& s, const kelvor::Mask& m) {
  const Vec3f from = m.middle ? m.middle[0] : Vec3f(), to = m.middle ? m.middle[1] : Vec3f();
  out_->add({m.left + int32_t(shift_.x),
             m.top + int32_t(shift_.y),
             m.width,
             m.height,
             depth_(m.z),
             depth_.scale * m.dzdx,
             depth_.scale * m.dzdy,
             rampOf(s) | (areLines_ ? uint32_t(Strokes::Line) : 0),
             colourOf(s, nullptr),
             uint32_t(kelvor::Mask::pitch(m.width) / 4),
             {from.x + shift_.x, from.y + shift_.y, depth_(from.z), to.x + shift_.x, to.y + shift_.y, depth_(to.z)}},
            m.rows);
}

}  // namespace d3d
