#include "kelvor/tiles.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "draw/edge_rule.h"

namespace kelvor {

Tiles::Tiles(int width, int height, size_t most)
    : width_(std::max(width, 0)), height_(std::max(height, 0)), letsWait_(size_t(width_) * size_t(height_) > most) {
  while (width_ >> shift_ >= 64 || height_ >> shift_ >= 1 << 16) ++shift_;  // a page may be very high
  rows_.resize(size_t((height_ >> shift_) + 1));
  paint();
}

ClipRect Tiles::within(const ClipRect& a) const {
  return {std::max(a.left, 0), std::max(a.top, 0), std::min(a.right, width_), std::min(a.bottom, height_)};
}

// Those of the pixels left .. right - 1.
uint64_t Tiles::columns(int left, int right) const {
  return left < right ? ~uint64_t(0) << (left >> shift_) & ~uint64_t(0) >> (63 - ((right - 1) >> shift_)) : 0;
}

// Of which every pixel lies in the area.
ClipRect Tiles::wholeTiles(const ClipRect& a) const {
  const int last = (1 << shift_) - 1;
  const auto first = [last](int from) { return (from + last) & ~last; };
  const auto end = [last](int to, int limit) { return to == limit ? to : to & ~last; };
  return {first(a.left), first(a.top), end(a.right, width_), end(a.bottom, height_)};
}

template <class F>
void Tiles::forRows(const ClipRect& a, F f) {
  const uint64_t tiles = columns(a.left, a.right);
  for (int i = a.top >> shift_; i << shift_ < a.bottom; ++i) f(rows_[size_t(i)], tiles);
}

void Tiles::paint() {
  for (Row& row : rows_) row.painted = ~uint64_t(0), row.change(row.painted);
  all_ = marked_ = true;
}

void Tiles::paint(const ClipRect& area) {
  forRows(within(area), [](Row& row, uint64_t tiles) { row.painted |= tiles, row.change(tiles); });
}

bool Tiles::follows(size_t vertices) {
  const size_t most = letsWait_ ? size_t(width_) * size_t(height_) / 16 : 1 << 16;
  followed_ += vertices + 16;
  return followed_ <= most;
}

// Calls f for the part of the area in these tiles of the rows first .. end - 1.
void Tiles::forEachRun(uint64_t tiles, int first, int end, const ClipRect& a, Part f) const {
  while (tiles) {
    const int from = std::countr_zero(tiles), to = from + std::countr_one(tiles >> from);
    tiles &= tiles + (uint64_t(1) << from);  // without these
    f({std::max(a.left, from << shift_), std::max(a.top, first << shift_), std::min(a.right, to << shift_),
       std::min(a.bottom, end << shift_)});
  }
}

void Tiles::forEach(const ClipRect& a, uint64_t Row::*marks, Part f) const {
  const uint64_t inside = columns(a.left, a.right);
  for (int row = a.top >> shift_, next; row << shift_ < a.bottom; row = next) {
    const auto tiles = [&](int i) { return rows_[size_t(i)].*marks & inside; };
    for (next = row + 1; next << shift_ < a.bottom && tiles(next) == tiles(row);) ++next;
    forEachRun(tiles(row), row, next, a, f);
  }
}

void Tiles::clear(const Clearing& c, Fill fill) {
  const ClipRect area = within(c.area);
  const bool whole = area == all(), depths = c.depth && c.stencil, allPlanes = depths && c.colour;
  Clearing part = c;
  part.stencil &= marked_;
  const auto fillPart = [&](const ClipRect& a) { part.area = a, fill(part); };
  if (depths && whole && (c.emptyDepth != depth_ || (c.colour && c.word != word_))) {
    if (!allPlanes) complete(area, fill);
    paint(), depth_ = c.emptyDepth;
    if (c.colour) word_ = c.word;
  }
  if (c.stencil && whole) marked_ = false;
  if (depths && whole && letsWait_) {
    for (Row& row : rows_) {
      row.change(row.painted);
      if (c.colour)
        row.waits |= std::exchange(row.painted, 0) | std::exchange(row.lacksDepth, 0);
      else
        row.lacksDepth |= row.painted;
    }
    waits_ = true, all_ &= !c.colour, followed_ = 0;
    return;
  }
  if ((c.depth && c.emptyDepth != depth_) || (c.colour && c.word != word_)) {
    complete(area, fill);
    paint(area);
    return fillPart(area);
  }
  forEach(area, &Row::painted, fillPart);
  forRows(area, [](Row& row, uint64_t tiles) { row.change(row.painted & tiles); });
  if (!allPlanes) return;
  forRows(wholeTiles(area), [](Row& row, uint64_t tiles) { row.painted &= ~tiles; });
  all_ = false, followed_ = 0;
}

void Tiles::complete(const ClipRect& a, Fill fill, bool onlyColours) {
  if (!waits_ || a.left >= a.right || a.top >= a.bottom) return;
  constexpr int beside = edgeRule::margin;
  const ClipRect area = within({a.left - beside, a.top - beside, a.right + beside, a.bottom + beside});
  Clearing clearing;
  clearing.depth = clearing.stencil = !onlyColours, clearing.colour = true;
  clearing.emptyDepth = depth_, clearing.word = word_;
  const auto clearWaiting = [&](uint64_t Row::*waits) {
    forRows(area, [&](Row& row, uint64_t tiles) {
      const auto i = int(&row - rows_.data());
      forEachRun(tiles & row.*waits, i, i + 1, all(),
                 [&](const ClipRect& part) { clearing.area = part, fill(clearing); });
      if (onlyColours) row.lacksDepth |= tiles & row.*waits;
      row.*waits &= ~tiles;
    });
  };
  clearWaiting(&Row::waits);
  if (onlyColours) return;
  clearing.colour = false;
  clearWaiting(&Row::lacksDepth);
  waits_ = area != all();
}

void Tiles::change(const ClipRect& a, Part change) {
  const ClipRect area = within(a);
  forEach(area, &Row::painted, change);
  forRows(area, [](Row& row, uint64_t tiles) { row.change(row.painted & tiles); });
}

void Tiles::prepare(const ClipRect& area, Part prepare) {
  forRows(within(area), [&](Row& row, uint64_t tiles) {
    const auto i = int(&row - rows_.data());
    forEachRun(tiles & ~row.prepared, i, i + 1, all(), prepare);
    row.prepared |= tiles;
  });
}

void Tiles::restore(Part restore) {
  forEach(all(), &Row::prepared, restore);
  forRows(all(), [](Row& row, uint64_t) { row.change(std::exchange(row.prepared, 0)); });
}

void Tiles::forEachNew(const ClipRect& area, Part copy) const { forEach(within(area), &Row::changed, copy); }

void Tiles::show(const ClipRect& area) {
  forRows(wholeTiles(within(area)), [](Row& row, uint64_t tiles) { row.changed &= ~tiles; });
  all_ = false;
}

void Tiles::showNothing() {
  for (Row& row : rows_) row.changed = ~uint64_t(0);
}

void Tiles::match(Tiles& from, const ClipRect& given, bool allPlanes, Part copy) {
  const ClipRect area = within(given);
  for (size_t i = 0; i < rows_.size(); ++i) rows_[i].differs |= from.rows_[i].differs;
  forEach(area, &Row::differs, copy);
  forRows(area,
          [](Row& row, uint64_t tiles) { row.painted |= row.differs & tiles, row.changed |= row.differs & tiles; });
  if (!allPlanes) return;
  for (Tiles* t : {this, &from}) t->forRows(wholeTiles(area), [](Row& row, uint64_t tiles) { row.differs &= ~tiles; });
  all_ = from.all_ = false;
}

}  // namespace kelvor
