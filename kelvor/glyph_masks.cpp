#include "kelvor/glyph_masks.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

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

GlyphLoops::GlyphLoops(const GlyphShape& shape, float pixels) : outline(shape.outline) {
  const GlyphShape::Loops& loops = shape.loops(pixels);
  points = loops.points, ends = loops.ends;
}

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
  if (full_ && 2 * usedNow_ < count_) {
    settle();
    std::fill(entries_.begin(), entries_.end(), Entry());
    count_ = block_ = taken_ = 0, full_ = false;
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

uint8_t* GlyphMasks::room(size_t size) {
  if (taken_ + size > blockSize) ++block_, taken_ = 0;
  if (block_ == mostBlocks) return full_ = true, nullptr;
  if (block_ == blocks_.size()) blocks_.push_back(std::make_unique_for_overwrite<uint8_t[]>(blockSize));
  return blocks_[block_].get() + std::exchange(taken_, taken_ + size);
}

const uint8_t* GlyphMasks::find(const PlacedGlyph& g, const ClipRect& box) {
  const int width = box.right - box.left, height = box.bottom - box.top;
  if (!g.key.glyph || width <= 0 || width > largest || height > largest) return nullptr;
  if (4 * count_ >= 3 * entries_.size()) grow();
  const size_t hash = g.key.hash();
  Entry& e = entry(g.key, hash);
  if (!e.frame) {
    if (full_ || !comesAgain(hash)) return nullptr;
    const size_t pitch = Mask::pitch(width);
    uint8_t* const rows = room(pitch * size_t(height));
    if (!rows) return nullptr;
    const GlyphLoops loops(*g.shape, g.pixels);
    area_.begin(width, 0, height);
    loops.addTo(area_, g.place, box.left, box.top, true);
    area_.write(rows, pitch);
    e = {g.key, 0, rows};
    ++count_;
  }
  if (e.frame != frame_) e.frame = frame_, ++usedNow_;
  return e.mask;
}

}  // namespace kelvor
