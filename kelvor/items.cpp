#include "kelvor/items.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <cwchar>
#include <limits>
#include <type_traits>
#include <utility>

#include "base/packed.h"
#include "base/restore.h"
#include "draw/paint_mode.h"
#include "kelvor/raster/flat_rows.h"
#include "kelvor/raster/line.h"

namespace kelvor {

void Draw::setFills(const Features& features) {
  for (const Road road : {Road::Screen, Road::Perspective, Road::Clipped}) {
    fills[int(road)] = faceFill(road, features, state.target, Lanes::Narrow);
    wideFills[int(road)] = faceFill(road, features, state.target, Lanes::Most);
  }
  little = littleRoutines(features), patch = patchOf(features, state.target);
  pieces = linePieces(features, state.target);
  pixelCost = kelvor::pixelCost(features, state.target);
  opaque = features.target == Target::Word && features.stencil == Stencil::None && features.texel == Texel::Image &&
           !features.blend && state.alphaTestRef == -std::numeric_limits<float>::infinity();
  even = features.target != Target::Float && features.stencil == Stencil::None && features.texel != Texel::Image &&
         features.colour == Colour::Flat;
  keepsDepth = !features.depthWrite;
}

void Draw::setFills(const Draw& like) {
  std::copy_n(like.fills, 3, fills), std::copy_n(like.wideFills, 3, wideFills);
  little = like.little, patch = like.patch, pieces = like.pieces, pixelCost = like.pixelCost, opaque = like.opaque,
  even = like.even, keepsDepth = like.keepsDepth;
}

void paintFace(const Draw& draw, const KelvorDrawState& state, Road road, Shape& shape, int corners) {
  shape.bands = 0;
  findBands(shape, corners, state.clip);
  if (!shape.bands) return;
  draw.fill(state, road, shape);
}

// The depth by which faces of a draw differ in what they change.
static float depthOf(const Draw& draw, float z) { return draw.keepsDepth ? 0 : z; }

// Calls `paint` with a state that leaves out what lies beside the area.
template <class Paint>
static void paintWithin(const ClipRect& area, const KelvorDrawState& state, Paint paint) {
  const ClipRect clip = intersection(area, state.clip);
  if (clip == state.clip) return paint(state);
  if (clip.left >= clip.right || clip.top >= clip.bottom) return;
  KelvorDrawState part = state;
  part.clip = clip;
  paint(part);
}

void PiecePainter::paintWaiting(const Draw& draw, const KelvorDrawState& state) {
  if (!waiting_.count) return;
  if (settled_.floor() > state.farthest) {
    KelvorDrawState seen = state;
    seen.farthest = settled_.floor();
    draw.pieces(seen, waiting_);
  } else {
    draw.pieces(state, waiting_);
  }
  waiting_.count = 0;
}

void PiecePainter::add(const Draw& draw, const KelvorDrawState& state, std::span<const PieceCorner> corners,
                       const ClipRect& area) {
  const auto placeOf = [&](int i) {
    const Vec3f& p = corners[size_t(i)].place;
    return Vec3f{p.x, p.y, depthOf(draw, p.z)};
  };
  const auto paint = [&](const ClipRect& part) {
    const ClipRect rest = intersection(area, part);
    if (draw.pieces) {
      if (waiting_.count == LinePieces::most) paintWaiting(draw, state);
      return waiting_.add(corners, rest);
    }
    Shape shape;
    for (size_t i = 0; i < corners.size(); ++i) place(shape.corner[i], corners[i]);
    paintWithin(rest, state,
                [&](const KelvorDrawState& s) { paintFace(draw, s, Road::Screen, shape, int(corners.size())); });
  };
  if (draw.even)
    settled_.add(draw, state, int(corners.size()), placeOf, paint);
  else
    paint(state.clip);
}

// Whether no pixel lies inside the corners: so it is with most triangles of gentle bends.
static bool liesBetweenPixels(const std::array<PieceCorner, 3>& c) {
  constexpr float most = 0x1p20f, rounding = 1 / 64.0f, toFloor = -0.5f;  // conversions round to the nearest
  const auto place = [](const PieceCorner& of) { return Packed{of.place.x, of.place.y, 0, 0}; };
  const Packed a = place(c[0]), b = place(c[1]), d = place(c[2]);
  const Packed low = _mm_min_ps(_mm_min_ps(a, b), d), high = _mm_max_ps(_mm_max_ps(a, b), d);
  // Far ones, and what is no number, count as large.
  const Packed from = _mm_max_ps(low, _mm_set1_ps(-most)), to = _mm_min_ps(high, _mm_set1_ps(most));
  const __m128i same =
      _mm_cmpeq_epi32(_mm_cvtps_epi32(from + (toFloor - rounding)), _mm_cvtps_epi32(to + (toFloor + rounding)));
  return _mm_movemask_epi8(same) & 0xFF;
}

void PiecePainter::addStrip(const Draw& draw, const KelvorDrawState& state, std::span<const Vec3f> places,
                            bool closed) {
  const float half = state.lineWidth * 0.5f, reach = half + 2;
  const size_t n = places.size();
  line_.setStyle(half);
  line_.restartPattern();
  line_.reset(true);
  if (closed) line_.resetClosed(places[n - 2], places[n - 1], places[1]);
  for (size_t i = 1; i < n; ++i) {
    const Vec3f &a = places[i - 1], &b = places[i], *const next = i + 1 < n ? &b + 1 : closed ? &places[1] : nullptr;
    line_.add(a, b, next, half, pieces_);
    const auto [low, high] = std::minmax({a.y, b.y, next ? next->y : b.y});  // joints reach into the next segment
    if (high + reach < float(state.clip.top) || low - reach > float(state.clip.bottom)) continue;
    add(draw, state, pieces_.quad, state.clip);
    if (!pieces_.joins) continue;
    for (const auto& triangle : pieces_.joint)
      if (!liesBetweenPixels(triangle)) add(draw, state, triangle, state.clip);
  }
}

void paintLine(const Draw& draw, const KelvorDrawState& state, Corner from, Corner to, bool strip,
               const LinePattern& pattern, const ClipRect& area) {
  paintWithin(area, state, [&](const KelvorDrawState& s) {
    const Steps steps = plan(from, to, s, strip, pattern);
    if (steps.begin < steps.end) (steps.smooth ? draw.pairs : draw.step)(s, from, to, steps);
  });
}

void paintLines(const Draw& draw, const KelvorDrawState& state, std::span<const Vec3f> places, bool strip,
                const LineJoint& start) {
  if (draw.strip && (strip || !state.smoothed)) return draw.strip(state, places, start);
  forEachSegment(places, start, state.smoothed, [&](const Corner& from, const Corner& to, const LinePattern& solid) {
    paintLine(draw, state, from, to, strip, solid, state.clip);
  });
}

// Compilers make single stores of a plain loop; the C library knows what the processor can do.
template <class T>
static void fill(T* to, size_t pixels, T value) {
  if constexpr (sizeof value == sizeof(wchar_t))
    std::wmemset(reinterpret_cast<wchar_t*>(to), std::bit_cast<wchar_t>(value), pixels);
  else
    std::fill_n(to, pixels, value);
}
// Several values for each pixel, 64 bytes at once.
template <class... T>
static void fill(std::common_type_t<T...>* to, size_t pixels, T... values) {
  using Value = std::common_type_t<T...>;
  constexpr size_t channels = sizeof...(T), most = 64 / sizeof(Value);
  const Value pixel[] = {values...};
  std::array<Value, most * channels> block;
  for (size_t i = 0; i < block.size(); ++i) block[i] = pixel[i % channels];
  for (; pixels >= most; pixels -= most, to += block.size()) std::memcpy(to, block.data(), sizeof block);
  std::copy_n(block.data(), pixels * channels, to);
}

static void recolour(const RasterTarget& t, const Clearing& c, size_t at, size_t width) {
  const float* const depth = t.depth + at;
  if (t.word) {
    const auto change = [from = c.oldWord, to = c.word, empty = c.emptyDepth](uint32_t& word, float z) {
      word = (((word ^ from) & 0xFFFFFF) == 0) & (z == empty) ? to : word;
    };
    uint32_t* const word = t.word + at;
    size_t x = 0;
    for (; x + 16 <= width; x += 16)  // a fixed count becomes wide instructions
      for (size_t i = x; i < x + 16; ++i) change(word[i], depth[i]);
    for (; x < width; ++x) change(word[x], depth[x]);
  }
  for (size_t x = 0; t.colour && x < width; ++x) {
    float* const rgb = t.colour + 3 * (at + x);
    if (depth[x] != c.emptyDepth || !std::equal(rgb, rgb + 3, c.oldRgb)) continue;
    std::copy_n(c.rgb, 3, rgb);
    if (t.alpha) t.alpha[at + x] = c.alpha;
  }
}

static void bringBack(float* depth, const float* aside, size_t width, float empty) {
  for (size_t x = 0; x < width; ++x) depth[x] = aside[x] != empty || depth[x] == empty ? aside[x] : 0;
}

// All bits of those of four pixels that a light reaches.
static __m128i reached(const uint8_t* marks) {
  int32_t four;
  std::memcpy(&four, marks, sizeof four);
  __m128i reaches = _mm_cvtsi32_si128(four);
  reaches = _mm_unpacklo_epi8(reaches, reaches), reaches = _mm_unpacklo_epi16(reaches, reaches);
  const __m128i lit = _mm_set1_epi32(StencilBit::Lit);
  return _mm_cmpeq_epi32(_mm_and_si128(reaches, lit), lit);
}

// Adds colours in one light to a row, where it reaches. What lies beyond white keeps its hue.
static void addLight(uint32_t* to, const uint32_t* light, const uint8_t* marks, size_t width) {
  constexpr int rgb = 0xFFFFFF, lit = StencilBit::Lit;
  const auto add = [&](size_t x) {
    if (marks[x] & lit) to[x] = pack(unpack(to[x]) + unpack(light[x] & rgb));
  };
  size_t x = 0;
  for (; x + 4 <= width; x += 4) {
    auto* const at = reinterpret_cast<__m128i*>(to + x);
    const __m128i old = _mm_loadu_si128(at), all = _mm_loadu_si128(reinterpret_cast<const __m128i*>(light + x));
    const __m128i more = _mm_and_si128(_mm_and_si128(all, _mm_set1_epi32(rgb)), reached(marks + x));
    const __m128i sum = _mm_adds_epu8(old, more);
    if (_mm_movemask_epi8(_mm_cmpeq_epi8(sum, _mm_add_epi8(old, more))) == 0xFFFF)
      _mm_storeu_si128(at, sum);
    else
      for (size_t i = x; i < x + 4; ++i) add(i);
  }
  for (; x < width; ++x) add(x);
}
// The same for a light that was painted doubled.
static void addWeakLight(uint32_t* to, uint32_t* rests, const uint32_t* light, const uint8_t* marks, size_t width,
                         int doublings) {
  const __m128i none = _mm_setzero_si128(), low = _mm_set1_epi16(0xFF), shift = _mm_cvtsi32_si128(doublings);
  const auto addToFour = [&](uint32_t* word, uint32_t* rest, const uint32_t* more, const uint8_t* mark) {
    const auto load = [](const uint32_t* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); };
    const auto store = [](uint32_t* out, __m128i v) { _mm_storeu_si128(reinterpret_cast<__m128i*>(out), v); };
    const __m128i old = load(word), part = load(rest);
    const __m128i added = _mm_and_si128(_mm_and_si128(load(more), _mm_set1_epi32(0xFFFFFF)), reached(mark));
    const __m128i from[] = {_mm_unpacklo_epi8(part, old), _mm_unpackhi_epi8(part, old)};
    const __m128i by[] = {_mm_srl_epi16(_mm_unpacklo_epi8(none, added), shift),
                          _mm_srl_epi16(_mm_unpackhi_epi8(none, added), shift)};
    const __m128i sum[] = {_mm_add_epi16(from[0], by[0]), _mm_add_epi16(from[1], by[1])};
    const __m128i fits = _mm_and_si128(_mm_cmpeq_epi16(sum[0], _mm_adds_epu16(from[0], by[0])),
                                       _mm_cmpeq_epi16(sum[1], _mm_adds_epu16(from[1], by[1])));
    if (_mm_movemask_epi8(fits) == 0xFFFF) {
      store(word, _mm_packus_epi16(_mm_srli_epi16(sum[0], 8), _mm_srli_epi16(sum[1], 8)));
      store(rest, _mm_packus_epi16(_mm_and_si128(sum[0], low), _mm_and_si128(sum[1], low)));
      return;
    }
    uint32_t each[4];
    store(each, added);
    for (size_t i = 0; i < 4; ++i)
      if (each[i]) word[i] = pack(unpack(word[i]) + unpack(each[i]) * (1 / float(1 << doublings)));
  };
  size_t x = 0;
  for (; x + 4 <= width; x += 4) addToFour(to + x, rests + x, light + x, marks + x);
  if (x == width) return;
  uint32_t last[3][4] = {};
  uint8_t lastMarks[4] = {};
  const size_t n = width - x;
  std::copy_n(to + x, n, last[0]), std::copy_n(rests + x, n, last[1]), std::copy_n(light + x, n, last[2]);
  std::copy_n(marks + x, n, lastMarks);
  addToFour(last[0], last[1], last[2], lastMarks);
  std::copy_n(last[0], n, to + x), std::copy_n(last[1], n, rests + x);
}
static void addLight(float* to, const float* light, const uint8_t* marks, size_t width) {
  for (size_t i = 0; i < 3 * width; ++i)
    if (marks[i / 3] & StencilBit::Lit) to[i] += light[i];
}

// Takes light away that falls on what other things hide: lines, which are in no light.
static void darkenHidden(const RasterTarget& light, const float* depth, size_t at, size_t width) {
  for (size_t i = at; i < at + width; ++i) {
    if (light.depth[i] == depth[i]) continue;
    if (light.word) light.word[i] = 0;
    if (light.colour) std::fill_n(light.colour + 3 * i, 3, 0.0f);
  }
}

// Rows of one depth are written, but not where all of them gets others.
static void needDepths(const RasterTarget& t, const ClipRect& covered, int top, int end) {
  if (!t.flat || top >= end) return;
  if (covered.left <= t.left && covered.right >= t.right())
    t.flat->drop(top, end);
  else
    t.flat->write(t.depth, top, end);
}

void clear(const RasterTarget& t, const Clearing& c, int top, int end) {
  if (c.area.right <= c.area.left) return;
  if (c.ground == Ground::Shown)
    return (*c.show)({c.area.left, std::max(c.area.top, top), c.area.right, std::min(c.area.bottom, end)});
  const auto width = size_t(c.area.right - c.area.left);
  top = std::max(c.area.top, top), end = std::min(c.area.bottom, end);
  const bool hasOwnDepths = c.light.depth && c.light.depth != t.depth;
  if (c.depth || c.ground > Ground::Lit || hasOwnDepths)
    needDepths(t, c.ground == Ground::Stays ? c.area : ClipRect(), top, end);
  // Of a large page that is mostly empty nobody may ever need the depths.
  const bool flat = c.depth && t.flat && c.area.left <= t.left && c.area.right >= t.right();
  for (int y = top; y < end; ++y) {
    const size_t at = size_t(y) * size_t(t.width) + size_t(c.area.left);
    if (c.ground == Ground::Dark && c.light.word) fill(c.light.word + at, width, uint32_t(0));
    if (c.ground == Ground::Dark && c.light.colour) fill(c.light.colour + 3 * at, 3 * width, 0.0f);
    if (c.ground == Ground::Dark && hasOwnDepths) fill(c.light.depth + at, width, c.emptyDepth);
    if (c.ground == Ground::Lit && hasOwnDepths) darkenHidden(c.light, t.depth, at, width);
    if (c.ground == Ground::Lit && t.word)
      c.doublings ? addWeakLight(t.word + at, c.rests + at, c.light.word + at, t.stencil + at, width, c.doublings)
                  : addLight(t.word + at, c.light.word + at, t.stencil + at, width);
    if (c.ground == Ground::Lit && t.colour)
      addLight(t.colour + 3 * at, c.light.colour + 3 * at, t.stencil + at, width);
    if (c.ground == Ground::Recoloured) {
      const bool stays = y >= c.stays.top && y < c.stays.bottom && c.stays.left < c.stays.right;
      const int left = stays ? std::clamp(c.stays.left, c.area.left, c.area.right) : c.area.right,
                right = stays ? std::clamp(c.stays.right, c.area.left, c.area.right) : c.area.right;
      recolour(t, c, at, size_t(left - c.area.left));
      recolour(t, c, at + size_t(right - c.area.left), size_t(c.area.right - right));
    }
    if (c.ground == Ground::SetAside) std::copy_n(t.depth + at, width, c.depthAside + at);
    if (c.ground == Ground::BroughtBack) bringBack(t.depth + at, c.depthAside + at, width, c.emptyDepth);
    if (c.ground == Ground::PutBack) std::copy_n(c.depthAside + at, width, t.depth + at);
    if (c.depth) flat ? t.flat->set(y, c.emptyDepth) : fill(t.depth + at, width, c.emptyDepth);
    if (c.stencil && t.stencil) fill(t.stencil + at, width, uint8_t(0));
    if (!c.colour) continue;
    if (t.word) fill(t.word + at, width, c.word);
    if (t.colour) fill(t.colour + 3 * at, width, c.rgb[0], c.rgb[1], c.rgb[2]);
    if (t.alpha) fill(t.alpha + at, width, c.alpha);
  }
}

namespace {

// Calls f with each part of a shape that an item keeps and its size.
template <class S, class F>
void forEachPart(const ShapeItem& head, S& shape, int corners, F f) {
  f(shape.band.data(), head.bands * sizeof(Band));
  for (int i = 0; i < corners; ++i) {
    auto& c = shape.corner[size_t(i)];
    f(&c.x, 3 * sizeof(float));
    if (head.textured) f(c.texture, sizeof c.texture);
    if (head.coloured) f(c.diffuse, sizeof c.diffuse);
    if (head.textured && head.coloured) f(c.specular, sizeof c.specular);
  }
  if (head.textured) f(&shape.footprint, sizeof shape.footprint);
}

constexpr size_t start(size_t size) { return (size + 3) & ~size_t(3); }

}  // namespace

size_t sizeOf(const ShapeItem& head, int corners) {
  size_t size = start(sizeof head);
  const Shape* none = nullptr;
  const size_t vectors = 1 + head.textured + head.coloured + (head.textured && head.coloured);
  size += head.bands * sizeof(Band) + size_t(corners) * vectors * 3 * sizeof(float);
  return size + (head.textured ? sizeof none->footprint : 0);
}

void write(std::byte* to, const ShapeItem& head, const Shape& shape, int corners) {
  std::memcpy(to, &head, sizeof head);
  to += start(sizeof head);
  forEachPart(head, shape, corners, [&to](const void* part, size_t size) {
    std::memcpy(to, part, size);
    to += size;
  });
}

void GlyphPainter::paint(const KelvorDrawState& s, const GlyphItem& g, FunctionRef<void(const Mask&)> part) {
  ClipRect box = g.box;
  uint8_t* const rows = part_.data() + Mask::beside;
  if (!g.small) {
    box.top = std::max(box.top, s.clip.top - g.row), box.bottom = std::min(box.bottom, s.clip.bottom - g.row);
    box.left = std::max(box.left, s.clip.left - g.column), box.right = std::min(box.right, s.clip.right - g.column);
  }
  for (int x = box.left; x < box.right; x += GlyphArea::mostColumns) {
    const int width = std::min(box.right - x, GlyphArea::mostColumns);
    const size_t pitch = Mask::pitch(width);
    const int together = std::min(GlyphArea::mostRows(width), int(partBytes / pitch));
    for (int y = box.top; y < box.bottom; y += together) {
      const int count = std::min(box.bottom - y, together), down = y - g.box.top;
      area_.begin(width, down, count);
      if (g.small) area_.see(s.clip.top - g.row - y, s.clip.bottom - g.row - y);
      g.loops.addTo(area_, g.place, x, g.box.top, g.small);
      area_.write(rows, pitch);
      const float z = g.z + g.dzdx * float(x - g.box.left) + g.dzdy * float(down);
      Mask mask{rows, g.column + x, g.row + y, width, count, z, g.dzdx, g.dzdy};
      if (g.middle.ends.empty()) {
        part(mask);
        continue;
      }
      const int above = std::max(s.clip.top - mask.top, 0);  // other rows tell nothing about those that are painted
      mask.height = std::min(count, s.clip.bottom - mask.top) - above;
      mask.rows += pitch * size_t(above), mask.top += above;
      if (mask.height > 0) uneven_.paint(g.middle, mask, part);
    }
  }
}

void ItemPainter::use(const Draw& draw) {
  draw_ = &draw;
  state_ = draw.state;
  if (state_.later) state_.later = &later_;
  state_.clip.top = std::max(state_.clip.top, top_), state_.clip.bottom = std::min(state_.clip.bottom, end_);
}

void ItemPainter::finish() {
  if (!draw_) return;
  pieces_.finish(*draw_, state_);
  if (waiting_) draw_->little->paint(state_, little_, std::exchange(waiting_, 0));
}

bool ItemPainter::hides(const Draw& draw, Road road, const Clearing& c) const {
  if (!draw.opaque || road != Road::Screen || shape_.bands != 1) return false;
  const Band& band = shape_.band[0];
  const ClipRect &clip = state_.clip, area = intersection(c.area, {c.area.left, top_, c.area.right, end_});
  if (clip != area || band.top > area.top || band.end < area.bottom) return false;
  const auto reaches = [&](uint8_t corner, float side) {
    const Corner& p = shape_.corner[corner];
    constexpr float rounding = 0x1p-20f;
    return (p.x - side) * (side == float(area.left) ? -1 : 1) >= 0 && p.z < 1 - rounding &&
           p.z > state_.farthest + rounding && p.z + state_.depthTestOffset > c.emptyDepth + rounding;
  };
  const auto left = float(area.left), right = float(area.right);
  return reaches(band.left.from, left) && reaches(band.left.to, left) && reaches(band.right.from, right) &&
         reaches(band.right.to, right);
}

void ItemPainter::clearGround() {
  if (ground_) clear(target_, *std::exchange(ground_, std::nullopt), top_, end_), flat_ = true;
}

void ItemPainter::fill(const Draw& draw, Road road) {
  const bool hidden = ground_ && hides(draw, road, *ground_);
  if (hidden) ground_->depth = ground_->colour = false;
  clearGround();
  if (hidden)
    needDepths(state_.target, state_.clip, state_.clip.top, state_.clip.bottom);
  else if (flat_)
    needDepths(state_.target, {}, top_, end_);
  flat_ = hidden;
  if (!hidden) return draw.fill(state_, road, shape_);
  KelvorDrawState first = state_;  // old depths do not count
  first.depthTestOffset = std::numeric_limits<float>::infinity();
  draw.fill(first, road, shape_);
}

void ItemPainter::paintFlat(const Draw& draw, Road road, int corners) {
  const auto paint = [&](const ClipRect& part) {
    const Restore clip(state_.clip, part);
    state_.farthest = std::max(state_.farthest, settled_.floor());
    if (settled_.floor() > 0)
      if (const auto [first, end] = seenRows(shape_.corner.data(), corners, state_); first >= end) return;
    paintFace(draw, state_, road, shape_, corners);
  };
  const auto placeOf = [&](int i) {
    const Corner& c = shape_.corner[size_t(i)];
    return Vec3f{c.x, c.y, depthOf(draw, c.z)};
  };
  draw.even ? settled_.add(draw, state_, corners, placeOf, paint) : paint(state_.clip);
}

void ItemPainter::paint(const Draw& draw, const Item& item) {
  const bool isPiece = item.kind == ItemKind::Piece || item.kind == ItemKind::Course || item.kind == ItemKind::Outline;
  if ((item.kind != ItemKind::Little && !isPiece) || draw_ != &draw || waiting_ == LittleVertices::most) finish();
  if (item.kind != ItemKind::Shape) clearGround();
  if (draw_ != &draw || item.kind == ItemKind::Shape || item.kind == ItemKind::Patch) settled_.forget();
  if (item.kind == ItemKind::Clearing) {
    Clearing c;  // its pointers need their alignment
    std::memcpy(static_cast<void*>(&c), item.data<std::byte>(), sizeof c);
    flat_ = true, draw_ = nullptr;  // what the draw before knows of the depths does not hold any more
    if (c.ground != Ground::Stays || !c.depth || !c.colour) return clear(draw.state.target, c, top_, end_);
    ground_ = c, target_ = draw.state.target;
    return;
  }
  if (draw_ != &draw) use(draw);
  if (state_.clip.top >= state_.clip.bottom) return;
  if (flat_ && item.kind != ItemKind::Shape) needDepths(state_.target, {}, top_, end_), flat_ = false;
  const float* from = item.data<float>();
  const auto place = [&from](Corner& c) {
    c.x = from[0], c.y = from[1], c.z = from[2];
    from += 3;
  };
  switch (item.kind) {
    case ItemKind::Flat:
    case ItemKind::FlatDeep:
      for (int i = 0; i < item.count; ++i) place(shape_.corner[size_t(i)]);
      paintFlat(draw, item.kind == ItemKind::Flat ? Road::Screen : Road::Perspective, item.count);
      break;
    case ItemKind::Piece: {
      const ClipRect& area = *item.data<ClipRect>();
      pieces_.add(draw, state_, {reinterpret_cast<const PieceCorner*>(&area + 1), item.count}, area);
      break;
    }
    case ItemKind::Course:
    case ItemKind::Outline:
      pieces_.addStrip(draw, state_, {item.data<Vec3f>(), item.count}, item.kind == ItemKind::Outline);
      break;
    case ItemKind::Shape: {
      const ShapeItem& head = *item.data<ShapeItem>();
      const auto* part = item.data<std::byte>() + start(sizeof head);
      shape_.bands = head.bands, shape_.clockwise = head.clockwise;
      forEachPart(head, shape_, item.count, [&part](void* to, size_t size) {
        std::memcpy(to, part, size);
        part += size;
      });
      fill(draw, Road(head.road));
      break;
    }
    case ItemKind::Little:
      little_[waiting_++] = item.data<LittleFace>();
      for (const float(&p)[3] : little_[waiting_ - 1]->outline.place) settled_.keep(depthOf(draw, p[2]));
      break;
    case ItemKind::Patch: {
      const Patch& patch = *item.data<Patch>();
      draw.patch(state_, patch, {reinterpret_cast<const Vec2f*>(&patch + 1), item.count});
      break;
    }
    case ItemKind::Lines:
      paintLines(draw, state_, {item.data<Vec3f>(), item.count}, false, {});
      break;
    case ItemKind::Strip: {
      const LineJoint& start = *item.data<LineJoint>();
      paintLines(draw, state_, {reinterpret_cast<const Vec3f*>(&start + 1), item.count}, true, start);
      break;
    }
    case ItemKind::WholeStrip: {
      const std::span places(item.data<Vec3f>(), item.count);
      paintLines(draw, state_, places, true, startOf(places, state_.smoothed));
      break;
    }
    case ItemKind::Segment: {
      const SegmentItem& s = *item.data<SegmentItem>();
      Corner ends[2]{};
      for (int i = 0; i < 2; ++i) {
        ends[i].x = s.ends[i][0], ends[i].y = s.ends[i][1], ends[i].z = s.ends[i][2];
        std::copy_n(s.ends[i] + 3, 3, ends[i].diffuse);
      }
      paintLine(draw, state_, ends[0], ends[1], s.strip, s.pattern, s.area);
      break;
    }
    case ItemKind::Point: {
      const PointItem& p = *item.data<PointItem>();
      Corner c{p.at[0], p.at[1], p.at[2], {}, {}, {}};
      std::copy_n(p.rgb, 3, c.diffuse);
      draw.point(state_, c, draw.disc);
      break;
    }
    case ItemKind::Masks: {
      Mask masks[Item::mostMasks];  // their pointers need their alignment
      std::memcpy(static_cast<void*>(masks), item.data<std::byte>(), item.count * sizeof masks[0]);
      draw.masks(state_, {masks, item.count});
      break;
    }
    case ItemKind::Glyph: {
      GlyphItem g;
      std::memcpy(static_cast<void*>(&g), item.data<std::byte>(), sizeof g);
      glyphs_.paint(state_, g, [&](const Mask& m) { draw.masks(state_, {&m, 1}); });
      break;
    }
    case ItemKind::Clearing:
      break;
  }
}

}  // namespace kelvor
