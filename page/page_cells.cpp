#include "page/page_cells.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "draw/projection.h"
#include "page/pixel_face.h"

namespace {

Vec2f onPage(const Vec3f& p) { return {p.x, p.y}; }

// Whether a face may come so near to a place, to either side.
bool reaches(const PageFace& face, Vec2f place, float way) {
  for (size_t i = 0; i < 3; ++i) {
    const Vec2f a = onPage(face.corners[i]), side = onPage(face.corners[(i + 1) % 3]) - a;
    const float inside = cross(side, onPage(face.corners[(i + 2) % 3]) - a), here = cross(side, place - a);
    if ((inside > 0 ? -here : here) > (std::abs(side.x) + std::abs(side.y)) * way) return false;
  }
  return true;
}

// By how much a fill lies before all of a tile, and how steeply.
struct Sheet {
  float farthest = -PageBox::endless, slope = 0;
  uint32_t turn = 0;
};

// Its depths at the corners of a tile.
Depths depthsOver(const PixelFace& face) {
  constexpr float end = PageCells::pitch;
  const auto [farthest, nearest] =
      std::minmax({face.depthAt(0, 0), face.depthAt(end, 0), face.depthAt(0, end), face.depthAt(end, end)});
  return {farthest, nearest};
}

// Whether a face covers all cells of a tile and more.
bool isWhole(const PageFace& face) {
  constexpr float low = -1, high = PageCells::pitch + 1;
  const auto [from, to] = boxOf(face);
  if (from.x > low || from.y > low || to.x < high || to.y < high) return false;
  const auto isInside = [&](Vec2f place) { return reaches(face, place, 0); };
  return isInside({low, low}) && isInside({high, low}) && isInside({low, high}) && isInside({high, high});
}

}  // namespace

// The fill that a cell shows. Neighbours show the same as a rule.
struct PageCells::Front {
  void set(uint32_t i, const PageFace& inCells) {
    which = i, face = inCells, depths = depthsOf(face), pixels.emplace(face);
  }
  uint32_t which = none;
  PageFace face;
  Depths depths;
  std::optional<PixelFace> pixels;
};

Rect PageCells::tilesOf(const PageBox& box) const {
  const float tile = float(side) * size;
  const int32_t left = toPixel(std::floor(box.low.x / tile)), bottom = toPixel(std::floor(box.low.y / tile));
  return {left, bottom, toPixel(std::floor(box.high.x / tile)) + 1 - left,
          toPixel(std::floor(box.high.y / tile)) + 1 - bottom};
}

// So that they hold all of this. What they have is kept as long as the cells are not too many.
void PageCells::makeTiles(const PageBox& all) {
  constexpr float most = 1 << 22;
  const Vec2f whole = all.high - all.low + Vec2f{2, 2};
  float needed = std::ceil(std::sqrt(std::max(whole.x * whole.y / most, 1.0f)));
  // Those of a narrow page that is millions of pixels long would be nearly empty.
  constexpr float mostTiles = 2 * most / (side * side);
  const auto along = [&](float way) { return way / (float(side) * needed) + 1; };
  while (along(whole.x) * along(whole.y) > mostTiles) needed = std::ceil(needed * 1.5f);
  if (needed > size) *this = {}, size = needed;
  all_ = all;
  const Rect now = tilesOf(all);
  if (now == placed_) return;
  std::vector<Tile> made(size_t(now.w) * size_t(now.h));
  for (size_t i = 0; i < made.size(); ++i)
    made[i].x = (now.x + int32_t(i % size_t(now.w))) * side, made[i].y = (now.y + int32_t(i / size_t(now.w))) * side;
  for (Tile& tile : tiles)
    made[size_t(tile.y / side - now.y) * size_t(now.w) + size_t(tile.x / side - now.x)] = std::move(tile);
  tiles = std::move(made), placed_ = now;
}

void PageCells::place(std::span<const Fill> fills) {
  if (count_ == fills.size()) return;
  PageBox all = all_;
  for (const Fill& fill : fills.subspan(count_))
    for (const Vec3f& p : fill.face.corners) all.add(onPage(p));
  makeTiles(all);
  const auto liesBetween = [&](float from, float to) {
    constexpr float slack = 1 / 64.0f;
    return std::floor(to / size + slack) < from / size - slack;
  };
  const float around = rim * size, reach = float(side / 2 + rim) * size;
  for (; count_ < fills.size(); ++count_) {
    const PageFace& face = fills[count_].face;
    const auto [low, high] = boxOf(face);
    const bool isThin = liesBetween(low.x, high.x) || liesBetween(low.y, high.y);
    const PageBox box{low - Vec2f{around, around}, high + Vec2f{around, around}};
    const Rect met = tilesOf(box);
    const bool isSmall = met.w == 1 && met.h == 1;
    forTiles(box, [&](Tile& tile) {
      if (isSmall || reaches(face, at(tile.x + side / 2, tile.y + side / 2), reach))
        (isThin ? tile.thin : tile.fills).push_back(uint32_t(count_));
    });
  }
}

std::span<const PageCells::Cell> PageCells::cellsOf(Tile& tile, std::span<const Fill> fills) {
  // Those of a crowd take long to paint again.
  std::vector<Cell>& cells = tile.painted > 0 || tile.fills.size() > size_t(pitch) * pitch ? tile.cells : once_;
  if (tile.painted == 0 || cells.empty()) cells.assign(size_t(pitch) * pitch, {}), tile.painted = tile.paintedThin = 0;
  const std::span<const uint32_t> added = newFills(tile, fills);
  for (const uint32_t i : added) paint(tile, fills, i, cells);
  Front front;
  for (const uint32_t i : added) paintSliver(tile, fills, i, cells, front);
  for (const uint32_t i : std::span(tile.thin).subspan(tile.paintedThin)) paintSliver(tile, fills, i, cells, front);
  tile.painted = tile.fills.size(), tile.paintedThin = tile.thin.size();
  return cells;
}

// One that a later one covers wherever the tile has cells leaves no trace.
std::span<const uint32_t> PageCells::newFills(const Tile& tile, std::span<const Fill> fills) {
  new_.clear();
  Sheet cover;
  for (size_t k = tile.fills.size(); k-- > tile.painted;) {
    const uint32_t i = tile.fills[k];
    if (fills[i].isGlass()) continue;
    const PageFace face = inCells(tile, fills[i].face);
    const bool covers = isWhole(face);
    if (covers || cover.farthest > -PageBox::endless) {
      const PixelFace pixels(face);
      const auto [farthest, nearest] = depthsOver(pixels);
      const float slope = pixels.slope(), top = std::min(nearest, depthsOf(face).nearest);
      const bool mayLieOver = fills[i].isLine() || fills[i].turn > cover.turn;
      const float before = mayLieOver ? top + pixels.rounding(top) : top;
      if (before + std::max(slope - cover.slope, 0.0f) / 64 <= cover.farthest) continue;
      if (covers && farthest > cover.farthest) cover = {farthest, slope, fills[i].turn};
    }
    new_.push_back(i);
  }
  std::ranges::reverse(new_);
  return new_;
}

PageBox PageCells::reachOf(const Tile& tile, std::span<const Fill> fills, uint32_t which, const Places& places) const {
  PageBox box;
  const PageFace face = inCells(tile, fills[which].face);
  const PixelFace pixels(face);
  if (!pixels.hasArea()) return box;
  const float nearest = depthsOf(face).nearest, rise = pixels.slope() / 2;
  pixels.forRowsAround(pitch, pitch, [&](int y, int from, int to) {
    for (const Place& place : places[size_t(y)]) {
      if (place.source != fills[which].source || place.x < from || place.x >= to || nearest < place.depth) continue;
      if (pixels.depthAt(place.x + 0.5, y + 0.5) + rise >= place.depth)
        box.add(at(tile.x + place.x - rim, tile.y + y - rim));
    }
    return true;
  });
  return box;
}

Rect PageCells::cellsIn(const Tile& tile, const PageBox& box) const {
  const auto cellOf = [this](float at) { return toPixel(std::floor(at / size)); };
  const int32_t left = cellOf(box.low.x), bottom = cellOf(box.low.y);
  const Rect met{left - tile.x, bottom - tile.y, cellOf(box.high.x) + 2 - left, cellOf(box.high.y) + 2 - bottom};
  return intersection(met, {-rim, -rim, pitch, pitch});
}

float PageCells::nearestIn(const Tile& tile, const PageFace& face) const {
  const PageFace own = inCells(tile, face);
  const PixelFace pixels(own);
  if (!pixels.hasArea()) return -PageBox::endless;
  const float nearest = std::min(depthsOver(pixels).nearest, depthsOf(own).nearest);
  return nearest + pixels.rounding(nearest);
}

void PageCells::dropHidden(Tile& tile, std::span<const Fill> fills, std::span<const Cell> cells) const {
  const auto count = [&] { return tile.fills.size() + tile.thin.size(); };
  if (count() < tile.crowd) return;
  const auto isHidden = [&](uint32_t i) {
    const PageFace face = inCells(tile, fills[i].face);
    const PixelFace pixels(face);
    if (!pixels.hasArea()) return true;
    const float nearest = depthsOf(face).nearest, same = pixels.rounding(nearest), slope = pixels.slope();
    bool isSeen = false;
    pixels.forRowsAround(pitch, pitch, [&](int y, int from, int to) {
      const Cell* const row = &cells[size_t(y) * pitch];
      const float start = pixels.depthAt(from + 0.5, y + 0.5) + slope, change = pixels.change();
      for (int x = from; x < to; ++x)
        isSeen |= std::min(start + float(x - from) * change, nearest) + same >= row[x].depth;
      return !isSeen;
    });
    return !isSeen;
  };
  std::erase_if(tile.fills, isHidden), std::erase_if(tile.thin, isHidden);
  tile.painted = tile.fills.size(), tile.paintedThin = tile.thin.size();
  tile.crowd = std::max(tile.crowd, 2 * count());
}

// A pixel shows what lies right beside its corner, for the border of the page may lie on that.
PageFace PageCells::inCells(const Tile& tile, PageFace face) const {
  constexpr float middle = 0.5f - beside;
  const Vec2f origin{float(tile.x - rim), float(tile.y - rim)};
  for (Vec3f& p : face.corners) p.x = p.x / size - origin.x + middle, p.y = p.y / size - origin.y + middle;
  return face;
}

void PageCells::paint(const Tile& tile, std::span<const Fill> fills, uint32_t which, std::span<Cell> cells) const {
  const PageFace face = inCells(tile, fills[which].face);
  const PixelFace pixels(face);
  if (!pixels.hasArea()) return;
  pixels.forRows(0, pitch, pitch, [&](int y, int from, int to) {
    Cell* const row = &cells[size_t(y) * pitch];
    const float start = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
    const float same = pixels.rounding(start);
    for (int x = from; x < to; ++x) {
      Cell& cell = row[x];
      const float depth = start + float(x - from) * change;
      bool isNearest = depth + same >= cell.depth;
      if (isNearest && depth - same <= cell.depth && cell.nearest != none)
        isNearest = liesOver(fills, which, cell.nearest);
      cell.last = which;
      cell.nearest = isNearest ? which : cell.nearest;
      cell.depth = std::max(cell.depth, depth);
    }
    return true;
  });
}

// It lies along its longest side.
void PageCells::paintSliver(const Tile& tile, std::span<const Fill> fills, uint32_t which, std::span<Cell> cells,
                            Front& front) const {
  if (fills[which].isGlass()) return;
  const Vec3f(&own)[3] = fills[which].face.corners;
  float longest = 0;
  size_t first = 0;  // corner of the longest side
  for (size_t i = 0; i < 3; ++i) {
    const Vec3f edge = own[(i + 1) % 3] - own[i];
    const float reach = std::max(std::abs(edge.x), std::abs(edge.y));
    if (reach > longest) longest = reach, first = i;
  }
  const float twiceArea = cross(own[1] - own[0], own[2] - own[0]).z;
  if (twiceArea == 0 || !(std::abs(twiceArea) < longest * size)) return;
  const PageFace face = inCells(tile, fills[which].face);
  const Vec3f from = face.corners[first], way = face.corners[(first + 1) % 3] - from;
  const bool isFlat = std::abs(way.x) > std::abs(way.y);
  const float start = isFlat ? from.x : from.y, length = isFlat ? way.x : way.y;
  const auto cellOf = [](float at) { return int32_t(std::floor(numberWithin(at, -1.0f, float(pitch)))); };
  const int32_t end = std::min(cellOf(std::max(start, start + length)) + 1, pitch);
  for (int32_t i = std::max(cellOf(std::min(start, start + length)), 0); i < end; ++i) {
    const Vec3f p = from + way * std::clamp((float(i) + 0.5f - start) / length, 0.0f, 1.0f);
    const int32_t x = cellOf(p.x), y = cellOf(p.y);
    if (x < 0 || y < 0 || x >= pitch || y >= pitch) continue;
    Cell& cell = cells[size_t(y) * pitch + size_t(x)];
    if (cell.nearest == none || cell.nearest >= which || fills[cell.nearest].source == fills[which].source) continue;
    if (front.which != cell.nearest) front.set(cell.nearest, inCells(tile, fills[cell.nearest].face));
    const float depth = std::clamp(front.pixels->depthAt(p.x, p.y), front.depths.farthest, front.depths.nearest);
    if (p.z + front.pixels->rounding(depth) < depth) cell.sliver = which;
  }
}
