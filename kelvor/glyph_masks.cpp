#include "kelvor/glyph_masks.h"

#include <algorithm>
#include <cmath>

#include "base/settle.h"
#include "kelvor/raster/mask.h"

namespace kelvor {

namespace {

// Calls line(from, to) for each side of what a glyph covers.
template <class Line>
void forEachSide(const GlyphLoops& loops, const GlyphPlace& place, Vec2f corner, Line line) {
  size_t i = 0;
  for (const uint32_t end : loops.ends) {
    Vec2f from = place(loops.points[end - 1]) - corner;
    for (; i < end; ++i) {
      const Vec2f to = place(loops.points[i]) - corner;
      if (!loops.outline) {
        line(from, to);
      } else if (const Vec2f way = to - from; dot(way, way) > 1e-12f) {
        const Vec2f aside = Vec2f{-way.y, way.x} * (0.5f / std::sqrt(dot(way, way)));
        line(from + aside, to + aside), line(to + aside, to - aside);
        line(to - aside, from - aside), line(from - aside, from + aside);
      }
      from = to;
    }
  }
}

}  // namespace

void GlyphLoops::addTo(GlyphArea& area, const GlyphPlace& place, int left, int top, bool inside) const {
  const Vec2f corner{float(left), float(top)};
  if (inside)
    forEachSide(*this, place, corner, [&](Vec2f from, Vec2f to) { area.lineInside(from, to); });
  else
    forEachSide(*this, place, corner, [&](Vec2f from, Vec2f to) { area.line(from, to); });
}

GlyphMasks& GlyphMasks::ofProcess() {
  static auto& masks = *new GlyphMasks;  // draws may end after the statics
  return masks;
}

void GlyphMasks::beginFrame() {
  if (full_ && 2 * usedNow_ < count_ && held_.use_count() == 1) {
    settle();
    std::fill(entries_.begin(), entries_.end(), Entry());
    count_ = 0, taken_ = Mask::beside, full_ = false;
  }
  usedNow_ = 0;
  if (++frame_ == 0) frame_ = 1;
}

GlyphMasks::Entry& GlyphMasks::entry(const GlyphKey& key, size_t hash) {
  for (size_t i = hash & (entries_.size() - 1);; i = (i + 1) & (entries_.size() - 1))
    if (Entry& e = entries_[i]; !e.frame || e.key == key) return e;
}

void GlyphMasks::grow() {
  std::vector<Entry> old(std::max(2 * entries_.size(), size_t(1024)));
  old.swap(entries_);
  for (const Entry& e : old)
    if (e.frame) entry(e.key, e.key.hash()) = e;
}

// Keys share the places in a table: one that came in this frame keeps its place until the next, or two that come by
// turns would never be known.
bool GlyphMasks::comesAgain(size_t hash) {
  constexpr size_t places = 1 << 16;
  if (seen_.empty()) seen_.resize(places);
  uint32_t& last = seen_[hash & (places - 1)];
  const uint32_t now = uint32_t(hash >> 16 << 8) | (frame_ & 0xFF);
  if (last >> 8 == now >> 8) return true;
  if ((last ^ now) & 0xFF) last = now;
  return false;
}

const GlyphMasks::Entry* GlyphMasks::find(const PlacedGlyph& g) {
  if (!g.key.glyph || !count_) return nullptr;
  Entry& e = entry(g.key, g.key.hash());
  if (!e.frame) return nullptr;
  if (e.frame != frame_) e.frame = frame_, ++usedNow_;
  return &e;
}

const GlyphMasks::Entry* GlyphMasks::make(const PlacedGlyph& g, const ClipRect& box) {
  const int width = box.right - box.left, height = box.bottom - box.top;
  if (!g.key.glyph || width <= 0 || width > largest || height > largest || full_) return nullptr;
  if (box.left != int16_t(box.left) || box.top != int16_t(box.top)) return nullptr;
  const size_t hash = g.key.hash(), pitch = Mask::pitch(width), size = pitch * size_t(height);
  if (!comesAgain(hash)) return nullptr;
  if (!rows_) rows_ = makeZeroedArray<uint8_t>(room);
  if (!rows_ || taken_ + size + Mask::beside > room) return full_ = true, nullptr;
  if (4 * count_ >= 3 * entries_.size()) grow();
  const GlyphLoops loops(*g.shape, *g.shape->loops(g.pixels));
  area_.begin(width, 0, height);
  loops.addTo(area_, g.place(), box.left, box.top, true);
  area_.write(rows_.get() + taken_, pitch);
  Entry& e = entry(g.key, hash);
  e = {g.key, frame_, uint32_t(taken_), int16_t(box.left), int16_t(box.top), uint8_t(width), uint8_t(height)};
  taken_ += size, ++count_, ++usedNow_;
  return &e;
}

}  // namespace kelvor
