#include "page/fill_order.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <new>
#include <unordered_map>
#include <utility>

#include "base/make_room.h"
#include "base/restore.h"
#include "draw/projection.h"
#include "page/face_cells.h"
#include "page/pixel_face.h"
#include "platform/crew.h"

namespace {

using Cell = PageCells::Cell;
using Fill = PageCells::Fill;
constexpr uint32_t none = PageCells::none;
constexpr int32_t rim = PageCells::rim;
constexpr float fewLayers = 16;  // a large mesh has so many in each place
constexpr size_t ofFine = 1024;  // covered fills: a source with more is a fine mesh

// From the corner of the page.
struct CellPlace {
  int32_t x, y;
};

// Where a picture is seen, in cells of the page.
CoveredPicture pictureOf(const FillOrder::Source& source, const PageCells& page, std::span<const CellPlace> places) {
  const auto [left, right] = std::ranges::minmax(places, {}, &CellPlace::x);
  const auto [bottom, top] = std::ranges::minmax(places, {}, &CellPlace::y);
  const Rect box{left.x, bottom.y, right.x - left.x + 1, top.y - bottom.y + 1};
  CoveredPicture picture{source.picture, box, page.size, {}};
  picture.seen.resize(size_t(box.w) * size_t(box.h));
  for (const CellPlace& p : places) picture.seen[size_t(p.y - bottom.y) * size_t(box.w) + size_t(p.x - left.x)] = true;
  return picture;
}

float areaOf(const PageBox& box) { return (box.high.x - box.low.x) * (box.high.y - box.low.y); }

PageBox common(const PageBox& a, const PageBox& b) {
  return {{std::max(a.low.x, b.low.x), std::max(a.low.y, b.low.y)},
          {std::min(a.high.x, b.high.x), std::min(a.high.y, b.high.y)}};
}

bool meet(const PageBox& a, const PageBox& b) {
  return std::max(a.low.x, b.low.x) <= std::min(a.high.x, b.high.x) &&
         std::max(a.low.y, b.low.y) <= std::min(a.high.y, b.high.y);
}

// Whether all of b lies beyond an edge of a. Neighbours in a mesh do.
bool isBeside(const PageFace& a, const PageFace& b) {
  for (size_t i = 0; i < 3; ++i) {
    const Vec3f &from = a.corners[i], side = a.corners[(i + 1) % 3] - from;
    const auto inwards = [&](const Vec3f& p) { return cross(side, p - from).z; };
    const float own = inwards(a.corners[(i + 2) % 3]);
    const auto isOut = [&](const Vec3f& p) { return inwards(p) * own <= 0; };
    // All three at once: which of them tells it is as good as random.
    if (own != 0 && int(isOut(b.corners[0])) & int(isOut(b.corners[1])) & int(isOut(b.corners[2]))) return true;
  }
  return false;
}

// Whether all of a lies behind b in this box.
bool isBehind(const PixelFace& a, const PixelFace& b, const PageBox& box) {
  const auto isThere = [&](float x, float y) {
    const float depth = b.depthAt(x, y);
    return a.depthAt(x, y) + std::max(a.rounding(depth), b.rounding(depth)) < depth;
  };
  const auto& [low, high] = box;
  return isThere(low.x, low.y) && isThere(high.x, low.y) && isThere(low.x, high.y) && isThere(high.x, high.y);
}

}  // namespace

void FillOrder::add(const Source& source, std::span<const Vec3f> corners) {
  if (!std::ranges::all_of(corners, [](const Vec3f& p) { return isFinite(p); })) return;
  if (sources_.empty() || !source.goesOn(sources_.back())) sources_.push_back(source);
  if (source.piece == PagePiece::ClearPicture) sources_.back().piece = source.piece;  // so is the whole, then
  inOrder_ = false;
  for (size_t i = 2; i < corners.size(); ++i)
    fills_.push_back({{{corners[0], corners[i - 1], corners[i]}}, uint32_t(sources_.size()) - 1, source.piece, turn_});
}

bool FillOrder::looksLike(uint32_t source, uint32_t other) const {
  const Source &a = sources_[source], &b = sources_[other];
  return source == other || (!a.picture && !b.picture && a.looks.fill == b.looks.fill);
}

bool FillOrder::hasColours() const {
  for (uint32_t i = 1; i < sources_.size(); ++i)
    if (!looksLike(i, 0)) return true;
  return false;
}

size_t FillOrder::firstGlass() const {
  return size_t(std::ranges::find_if(fills_.begin() + ptrdiff_t(glassSent_), fills_.end(), &Fill::isGlass) -
                fills_.begin());
}

void FillOrder::settle() { glassSent_ = firstGlass(), settled_ = fills_.size(); }

std::vector<CoveredPicture> FillOrder::sendCovered(const ExportCallbacks& host) {
  std::vector<CoveredPicture> pictures;
  if (!again_.empty()) sendAgain(std::exchange(again_, {}), host);
  if (std::exchange(inOrder_, true) || size() == 0) return pictures;
  const uint32_t first = fills_[settled_].source;
  if (sources_[first].piece == PagePiece::ClearPicture && first == fills_.back().source) {
    sendGlassBehindPicture(host);
    return seenPicture();
  }
  if (!hasColours()) return pictures;
  std::vector<Covered> covered = findCovered(pictures);
  // What lies before narrow ones is asked for when all that follow are known.
  const auto narrow = std::ranges::stable_partition(covered, [this](const Covered& c) { return !isNarrow(c.fill); });
  const std::span<Covered> wide(covered.begin(), narrow.begin());
  if (hasGaps_ || !findBefore(wide)) {
    // Outlines of fine meshes follow the cells then, and if need be all do.
    std::vector<size_t> counts(sources_.size());
    for (const Covered& c : wide) ++counts[fills_[c.fill].source];
    const auto isFine = [&](const Covered& c) { return counts[fills_[c.fill].source] > ofFine; };
    const auto fine = std::ranges::stable_partition(wide, std::not_fn(isFine));
    const bool foundAll = !hasGaps_ && findBefore({wide.begin(), fine.begin()});
    for (Covered& c : wide) c.followsCells = !foundAll || isFine(c);
    std::ranges::sort(wide, {}, &Covered::fill);
  }
  pictures.empty() ? sendAgain(std::move(covered), host) : again_.swap(covered);
  return pictures;
}

void FillOrder::sendAgain(std::vector<Covered> covered, const ExportCallbacks& host) {
  const auto first = std::ranges::find_if(covered, [this](const Covered& c) { return isNarrow(c.fill); });
  const std::span<const Covered> wide(covered.begin(), first);
  SeenBoxes known = seenInTangles(wide, fewLayers);
  // Around characters and wide lines the outlines of others would eat into them: they follow after these.
  std::map<uint32_t, PageBox> boxes;
  for (const Covered& c : std::span(first, covered.end())) boxes[c.fill].unite(c.box);
  for (const Covered& c : wide) {
    if (known.contains(fills_[c.fill].source)) continue;
    for (const uint32_t i : c.before)
      if (isNarrow(i)) boxes[i].unite(common(c.box, boxOf(fills_[i].face)));
  }
  std::vector<Covered> narrow;
  for (const auto& [i, box] : boxes) narrow.push_back({i, box, {}});
  const bool foundAll = !hasGaps_ && findBefore(narrow);
  for (Covered& c : narrow) c.followsCells = !foundAll;
  known.merge(seenInTangles(narrow, fewLayers));
  covered.erase(first, covered.end());
  for (Covered& c : covered) std::erase_if(c.before, [this](uint32_t i) { return isNarrow(i); });
  std::ranges::move(narrow, std::back_inserter(covered));
  sendSeen(covered, std::move(known), host);
}

// Hundreds of faces that reach through each other take too long to cut out: their outline follows the cells.
FillOrder::SeenBoxes FillOrder::seenInTangles(std::span<const Covered> covered, float few) {
  constexpr float perFill = 16;  // on a page without tangles there are fewer
  const float mostOfSource = worth(1 << 18), most = std::max(worth(1 << 21), perFill * float(fills_.size()));
  std::vector<float> work(sources_.size());
  std::vector<bool> isTangled(sources_.size());
  float all = 0;
  for (const Covered& c : covered) {
    const uint32_t source = fills_[c.fill].source;
    if (c.overlap > few * areaOf(c.box)) work[source] += c.work(), all += c.work();
    if (c.followsCells || work[source] > mostOfSource || all > most) isTangled[source] = true;
  }
  return seenInCells(isTangled);
}

void FillOrder::sendGlass(const ExportCallbacks& host) {
  const AtExit sent([this] { settled_ = glassSent_ = fills_.size(); });
  if (!hasGlass()) return;
  std::vector<Covered> panes;
  for (size_t i = glassSent_; i < fills_.size(); ++i)
    if (fills_[i].isGlass()) panes.push_back({uint32_t(i), boxOf(fills_[i].face), {}});
  const bool foundAll = !hasGaps_ && findBefore(panes);
  for (Covered& pane : panes) pane.followsCells = !foundAll;
  sendSeen(panes, seenInTangles(panes, 0), host);
}

// The last fills are those of the picture.
void FillOrder::sendGlassBehindPicture(const ExportCallbacks& host) {
  if (!hasGlass()) return;
  page_.place(fills_);
  PageBox own;
  float nearest = -PageBox::endless;
  for (const Fill& fill : std::span(fills_).subspan(settled_)) {
    own.unite(boxOf(fill.face)), nearest = std::max(nearest, depthsOf(fill.face).nearest);
  }
  std::vector<uint32_t> behind;
  page_.forTiles(own, [&](const PageCells::Tile& tile) {
    for (const std::vector<uint32_t>* const fills : {&tile.fills, &tile.thin})
      for (const uint32_t i : *fills) {
        const PageFace& face = fills_[i].face;
        if (fills_[i].isGlass() && i >= glassSent_ && depthsOf(face).farthest < nearest && meet(boxOf(face), own))
          behind.push_back(i);
      }
  });
  std::ranges::sort(behind);
  behind.erase(std::ranges::unique(behind).begin(), behind.end());
  std::vector<Covered> panes;
  for (const uint32_t i : behind) panes.push_back({i, common(boxOf(fills_[i].face), own), {}});
  const float most = worth(1 << 20);  // where hundreds of panes reach through each other nobody misses what is behind
  float work = 0;
  if (!findBefore(panes)) return;
  for (const Covered& pane : panes) work += pane.work();
  if (work > most) return;
  // Between what is seen of it without the picture and with it lies what the picture covers.
  std::vector<Covered> both;
  for (Covered& pane : panes) {
    both.push_back(pane);
    std::erase_if(pane.before, [this](uint32_t i) { return i >= settled_; });
    both.push_back(std::move(pane));
  }
  SeenOutline outline;
  forSources(both, [&](uint32_t source, std::span<const Covered> ofSource) {
    if (const auto path = outlineOf(ofSource, {}, outline)) send(source, *path, host);
  });
}

void FillOrder::enter(int32_t layer, uint32_t turn) {
  constexpr size_t most = size_t(1) << 22;  // beyond that only what comes later is kept in order
  if (layer != layer_ || (size() == 0 && settled_ > most && !hasGlass())) *this = {};
  layer_ = layer, turn_ = turn;
}

std::vector<CoveredPicture> FillOrder::seenPicture() {
  page_.place(fills_);
  PageBox own;
  float farthest = PageBox::endless;
  for (const Fill& fill : std::span(fills_).subspan(settled_)) {
    own.unite(boxOf(fill.face)), farthest = std::min(farthest, depthsOf(fill.face).farthest);
  }
  const auto isOwn = [&](uint32_t i) { return i != none && i >= settled_; };
  const auto cellOf = [&](float at) { return toPixel(std::floor(at / page_.size)); };
  std::vector<CellPlace> places;
  bool isHidden = false;
  page_.forTiles(own, [&](PageCells::Tile& tile) {
    const std::span<const Cell> cells = page_.cellsOf(tile, fills_);
    const int32_t right = std::min(cellOf(own.high.x) - tile.x + 2, PageCells::side);
    const int32_t top = std::min(cellOf(own.high.y) - tile.y + 2, PageCells::side);
    for (int32_t y = std::max(cellOf(own.low.y) - tile.y - 1, 0); y < top; ++y)
      for (int32_t x = std::max(cellOf(own.low.x) - tile.x - 1, 0); x < right; ++x) {
        const Cell* const cell = &cells[PageCells::cellAt(x, y)];
        bool isSeen = isOwn(cell->nearest);
        isHidden |= isOwn(cell->last) && !isSeen;
        // Its border reaches into the cells around.
        for (int32_t k = 0; k < 9 && !isSeen && !isOwn(cell->last); ++k)
          isSeen = isOwn(cell[(k / 3 - 1) * PageCells::pitch + k % 3 - 1].nearest);
        if (isSeen) places.push_back({tile.x + x, tile.y + y});
      }
  });
  const Source& source = sources_[fills_.back().source];
  if (!places.empty()) return isHidden ? std::vector{pictureOf(source, page_, places)} : std::vector<CoveredPicture>();
  // It may be too small for the cells.
  const auto mayHide = [&](uint32_t i) {
    const PageFace& face = fills_[i].face;
    return !isOwn(i) && depthsOf(face).nearest > farthest && meet(boxOf(face), own);
  };
  page_.forTiles(own, [&](const PageCells::Tile& tile) { isHidden |= std::ranges::any_of(tile.fills, mayHide); });
  if (!isHidden) return {};
  return {{source.picture, {}, page_.size, {}}};
}

float FillOrder::worth(float work) const {
  constexpr float large = 1 << 18;
  return work * std::clamp(areaOf(page_.box()) / large, 1 / 64.0f, 1.0f);
}

// As many as there are crossings of those before it, about.
float FillOrder::Covered::work() const { return float(before.size()) * (1 + overlap / std::max(areaOf(box), 1.0f)); }

FillOrder::SeenBoxes FillOrder::seenInCells(const std::vector<bool>& ofSources) {
  SeenBoxes seen;
  for (uint32_t i = 0; i < ofSources.size(); ++i)
    if (ofSources[i]) seen[i];
  if (seen.empty()) return seen;
  std::vector<uint32_t> found;
  std::vector<Cell> cells;
  for (PageCells::Tile& tile : page_.tiles) {
    const auto sourceOf = [&](uint32_t i) { return fills_[i].source; };
    found.clear();
    for (const uint32_t i : tile.fills)
      if (ofSources[sourceOf(i)] && (i >= glassSent_ || !fills_[i].isGlass())) found.push_back(i);
    if (found.empty()) continue;
    const std::span<const Cell> solids = page_.cellsOf(tile, fills_);
    const float ground = std::ranges::min(solids, {}, &Cell::depth).depth;
    std::erase_if(found, [&](uint32_t i) { return page_.nearestIn(tile, fills_[i].face) < ground; });
    cells.assign(solids.begin(), solids.end());
    for (auto first = found.begin(), end = first; first != found.end(); first = end) {
      const uint32_t source = sourceOf(*first);
      PageBox own;
      for (end = first; end != found.end() && sourceOf(*end) == source; ++end) {
        own.unite(boxOf(fills_[*end].face));
        if (fills_[*end].isGlass()) page_.paint(tile, fills_, *end, cells);
      }
      const Rect reached = page_.cellsIn(tile, own);
      const Rect inside = intersection(reached, {0, 0, PageCells::side, PageCells::side});
      const auto isSeen = [&](int32_t x, int32_t y) {
        const uint32_t nearest = cells[PageCells::cellAt(x, y)].nearest;
        return nearest != none && sourceOf(nearest) == source;
      };
      const Vec2f half{page_.size / 2, page_.size / 2}, last = page_.box().high;
      const float next = half.x + PageCells::beside * page_.size;  // to what the next cell shows
      const auto toRim = [&](float at, float most) { return at + next >= most ? std::max(at, most) : at; };
      for (int32_t y = inside.y; y < inside.y + inside.h; ++y)
        for (int32_t x = inside.x, from; x < inside.x + inside.w; ++x) {
          for (from = x; x < inside.x + inside.w && isSeen(x, y);) ++x;
          if (from == x) continue;
          // The border of the page may lie in the middle of a cell.
          const Vec2f high = page_.at(tile.x + x - 1, tile.y + y) + half;
          seen[source].push_back(
              {page_.at(tile.x + from, tile.y + y) - half, {toRim(high.x, last.x), toRim(high.y, last.y)}});
        }
      // The next source finds the solids again.
      for (int32_t y = reached.y; y < reached.y + reached.h; ++y)
        std::copy_n(&solids[PageCells::cellAt(reached.x, y)], reached.w, &cells[PageCells::cellAt(reached.x, y)]);
    }
  }
  return seen;
}

void FillOrder::dropUnseen() {
  page_.place(fills_);
  std::vector<bool> isSeen(fills_.size());
  for (PageCells::Tile& tile : page_.tiles)
    for (const Cell& cell : page_.cellsOf(tile, fills_))
      if (cell.nearest != none) isSeen[cell.nearest] = isSeen[cell.last] = true;
  size_t kept = 0, settled = 0, glassSent = 0;
  for (size_t i = 0; i < fills_.size(); ++i)
    if (isSeen[i] || (i >= glassSent_ && fills_[i].isGlass()))
      settled += i < settled_, glassSent += i < glassSent_, fills_[kept++] = fills_[i];
  fills_.resize(kept), settled_ = settled, glassSent_ = glassSent, page_ = {}, hasGaps_ = true;
}

std::vector<FillOrder::Covered> FillOrder::findCovered(std::vector<CoveredPicture>& pictures) {
  page_.place(fills_);
  std::vector<Covered> covered;
  std::unordered_map<uint32_t, size_t> places;  // of fills in it
  std::map<uint32_t, std::vector<CellPlace>> ofPictures;
  const auto covers = [&](uint32_t i, const Cell& cell) {
    return i != none && i >= settled_ && cell.nearest != i && !looksLike(fills_[cell.nearest].source, fills_[i].source);
  };
  const auto isCovered = [&](const Cell& cell) {
    return covers(cell.last, cell) || (cell.sliver > cell.nearest && covers(cell.sliver, cell));
  };
  const auto isPath = [&](const Cell& cell) {
    return cell.nearest != none && !sources_[fills_[cell.nearest].source].picture;
  };
  // Calls visit(column, row) for cells of a tile that lie so near to one in it or around it.
  const auto forNear = [](int32_t x, int32_t y, int32_t way, int32_t margin, auto visit) {
    const auto first = [&](int32_t at) { return std::max(at - way, -margin); };
    const auto last = [&](int32_t at) { return std::min(at + way, PageCells::side - 1 + margin); };
    for (int32_t row = first(y); row <= last(y); ++row)
      for (int32_t column = first(x); column <= last(x); ++column) visit(column, row);
  };
  // Where paths are to be sent once more, and how far behind them others of their source may lie there.
  std::vector<float> depths;
  std::vector<const PageCells::Tile*> coveredIn(sources_.size());  // the last one of each source
  const auto cover = [&](const PageCells::Tile& tile, std::span<const Cell> cells, int32_t x, int32_t y) {
    const uint32_t source = fills_[cells[PageCells::cellAt(x, y)].nearest].source;
    float& depth = depths[PageCells::cellAt(x, y)];
    forNear(x, y, 1, rim, [&](int32_t column, int32_t row) {
      const Cell& near = cells[PageCells::cellAt(column, row)];
      if (near.nearest != none && fills_[near.nearest].source == source) depth = std::min(depth, near.depth);
    });
    coveredIn[source] = &tile;
  };
  PageCells::Places asked;  // the same, where there are any
  std::vector<size_t> counts(sources_.size());
  // Also those that lie between the cells: of thin ones side by side not each has a cell.
  const auto addFills = [&](const PageCells::Tile& tile, std::span<const Cell> cells) {
    for (size_t y = 0, i = 0; y < asked.size(); ++y) {
      asked[y].clear();
      for (int32_t x = 0; x < PageCells::pitch; ++x, ++i)
        if (depths[i] != PageBox::endless) asked[y].push_back({x, fills_[cells[i].nearest].source, depths[i]});
    }
    for (const std::vector<uint32_t>* const fills : {&tile.fills, &tile.thin})
      for (const uint32_t i : *fills) {
        const uint32_t source = fills_[i].source;
        if (fills_[i].isGlass() || coveredIn[source] != &tile) continue;
        if (counts[source] > ofFine && covered.size() > mostCut()) continue;  // it follows the cells
        // Of characters on areas that look like what covers them, the cells tell hardly where.
        const auto [low, high] = isNarrow(i) ? boxOf(fills_[i].face) : page_.reachOf(tile, fills_, i, asked);
        if (low.x > high.x) continue;
        const auto [place, isNew] = places.try_emplace(i, covered.size());
        if (isNew) covered.push_back({i, {}, {}}), ++counts[source];
        const Vec2f around{2 * page_.size, 2 * page_.size};
        covered[place->second].box.add(low - around), covered[place->second].box.add(high + around);
      }
  };
  std::vector<bool> isNoted;
  for (PageCells::Tile& tile : page_.tiles) {
    const auto isOld = [&](const std::vector<uint32_t>& fills) { return fills.empty() || fills.back() < settled_; };
    if (tile.fills.empty() || (isOld(tile.fills) && isOld(tile.thin))) continue;
    const auto isGround = [&](uint32_t i) { return looksLike(fills_[i].source, fills_[tile.fills[0]].source); };
    if (std::all_of(tile.fills.rbegin(), tile.fills.rend(), isGround) && std::ranges::all_of(tile.thin, isGround))
      continue;
    const std::span<const Cell> cells = page_.cellsOf(tile, fills_);
    isNoted.assign(cells.size(), false);
    depths.assign(cells.size(), PageBox::endless);
    for (int32_t y = -rim; y < PageCells::side + rim; ++y)
      for (int32_t x = -rim; x < PageCells::side + rim; ++x) {
        const Cell& cell = cells[PageCells::cellAt(x, y)];
        if (!isCovered(cell)) continue;
        const uint32_t source = fills_[cell.nearest].source;
        const auto isSame = [&](const Cell& near) {
          return near.nearest != none && fills_[near.nearest].source == source;
        };
        if (sources_[source].picture) {
          forNear(x, y, rim, 0, [&](int32_t column, int32_t row) {
            const size_t at = PageCells::cellAt(column, row);
            if (isNoted[at] || !isSame(cells[at])) return;
            isNoted[at] = true;
            ofPictures[source].push_back({tile.x + column, tile.y + row});
          });
          if (sources_[source].piece != PagePiece::Picture) continue;
          // What is in front may fill a part of the pixels at its border, where another colour would show: the picture
          // goes on there, under it.
          forNear(x, y, 1, 0, [&](int32_t column, int32_t row) {
            const size_t at = PageCells::cellAt(column, row);
            if (isNoted[at] || !isPath(cells[at])) return;
            if (looksLike(fills_[cells[at].nearest].source, fills_[cell.last].source)) return;
            isNoted[at] = true;
            ofPictures[source].push_back({tile.x + column, tile.y + row});
            forNear(column, row, 1, 1, [&](int32_t i, int32_t k) {
              if (isPath(cells[PageCells::cellAt(i, k)])) cover(tile, cells, i, k);
            });
          });
        } else if (x >= 0 && y >= 0 && x < PageCells::side && y < PageCells::side) {
          cover(tile, cells, x, y);
        }
      }
    page_.dropHidden(tile, fills_, cells);
    addFills(tile, cells);
  }
  std::ranges::sort(covered, {}, &Covered::fill);
  pictures.clear();
  for (const auto& [source, seen] : ofPictures) pictures.push_back(pictureOf(sources_[source], page_, seen));
  return covered;
}

// Those that may hide something of these, in their order.
std::vector<uint32_t> FillOrder::fillsBefore(std::span<const Covered> covered) {
  page_.place(fills_);
  struct Behind {
    PageBox box;
    float farthest = PageBox::endless;
  };
  std::vector<Behind> behind(page_.tiles.size());
  for (const Covered& c : covered)
    page_.forTiles(c.box, [&, farthest = depthsOf(fills_[c.fill].face).farthest](const PageCells::Tile& tile) {
      Behind& all = behind[size_t(&tile - page_.tiles.data())];
      all.box.unite(c.box), all.farthest = std::min(all.farthest, farthest);
    });
  std::vector<uint32_t> found;
  std::vector<bool> isFound(fills_.size());  // large fills lie in hundreds of tiles
  for (size_t k = 0; k < behind.size(); ++k) {
    const Behind& all = behind[k];
    if (all.farthest == PageBox::endless) continue;
    const PageCells::Tile& tile = page_.tiles[k];
    for (const std::vector<uint32_t>* const fills : {&tile.fills, &tile.thin})
      for (const uint32_t i : *fills) {
        if (isFound[i]) continue;
        const Fill& fill = fills_[i];
        const bool isSent = fill.isGlass() && i < glassSent_;
        if (isSent || depthsOf(fill.face).nearest < all.farthest || !meet(boxOf(fill.face), all.box)) continue;
        isFound[i] = true, found.push_back(i);
      }
  }
  std::ranges::sort(found);
  return found;
}

// False when there are too many.
bool FillOrder::findBefore(std::span<Covered> covered) {
  if (covered.empty()) return true;
  if (covered.size() > mostCut()) return false;
  for (Covered& c : covered) c.before.clear(), c.overlap = 0;
  struct Behind {
    PageBox box;
    float farthest;
    uint32_t which;        // of the covered ones
    uint32_t last = none;  // that was compared with it: they meet in several cells
  };
  std::vector<Behind> fromBehind;
  fromBehind.reserve(covered.size());
  for (uint32_t i = 0; i < covered.size(); ++i) {
    const PageFace& face = fills_[covered[i].fill].face;
    fromBehind.push_back({common(covered[i].box, boxOf(face)), depthsOf(face).farthest, i});
  }
  std::ranges::sort(fromBehind, {}, &Behind::farthest);
  std::vector<PageFace> faces;
  faces.reserve(covered.size());
  for (const Behind& behind : fromBehind) faces.push_back(fills_[covered[behind.which].fill].face);
  const std::vector<PixelFace> planes(faces.begin(), faces.end());
  const std::vector<uint32_t> found = fillsBefore(covered);
  const FaceCells cells(faces, found.size() + covered.size(), 0);

  const auto mostFound = size_t(worth(1 << 24)), mostCompared = size_t(worth(1 << 30));  // more are a tangle
  size_t pairs = 0, compared = 0;
  for (const uint32_t i : found) {
    const PageFace& face = fills_[i].face;
    const uint32_t source = fills_[i].source;
    const bool isGlass = fills_[i].isGlass();
    const PageBox box = boxOf(face);
    const float nearest = depthsOf(face).nearest;
    const PixelFace plane(face);
    if (!plane.hasArea()) continue;
    cells.under(face, [&](std::span<const uint32_t> inCell) {
      for (const uint32_t k : inCell) {
        Behind& behind = fromBehind[k];
        ++compared;
        if (nearest < behind.farthest) break;
        if (std::exchange(behind.last, i) == i || !meet(box, behind.box)) continue;
        Covered& c = covered[behind.which];
        const uint32_t own = fills_[c.fill].source;
        if (i == c.fill || (source != own && (isGlass || looksLike(source, own)))) continue;
        const PageBox both = common(box, behind.box);
        if (isBeside(face, faces[k]) || isBeside(faces[k], face) || isBehind(plane, planes[k], both)) continue;
        makeRoom(c.before, 1, 16);
        c.overlap += areaOf(both), c.before.push_back(i), ++pairs;
      }
    });
    if (pairs > mostFound || compared > mostCompared) return false;
  }
  return true;
}

void FillOrder::addSeen(const Covered& covered, SeenOutline& outline) const {
  std::vector<SeenOutline::Other> others;
  const Fill& own = fills_[covered.fill];
  for (const uint32_t i : covered.before) {
    const Fill& other = fills_[i];
    // Glass tints what is solid in its plane, whichever came first.
    const bool isTinted = own.isGlass() && !other.isGlass() && other.piece != PagePiece::ClearPicture;
    others.push_back({other.face, PageCells::liesOver(fills_, i, covered.fill) && !isTinted});
  }
  outline.add(fills_[covered.fill].face, covered.box, others);
}

template <class Visit>
void FillOrder::forSources(std::span<const Covered> covered, Visit visit) const {
  for (size_t first = 0, end; first < covered.size(); first = end) {
    const uint32_t source = fills_[covered[first].fill].source;
    for (end = first; end < covered.size() && fills_[covered[end].fill].source == source;) ++end;
    visit(source, covered.subspan(first, end - first));
  }
}

std::optional<SeenOutline::Path> FillOrder::outlineOf(std::span<const Covered> ofSource, const SeenBoxes& known,
                                                      SeenOutline& outline) const {
  const uint32_t source = fills_[ofSource[0].fill].source;
  if (const auto boxes = known.find(source); boxes != known.end()) {
    for (const PageBox& box : boxes->second) outline.add(box);
    return outline.take();
  }
  for (const Covered& covered : ofSource) addSeen(covered, outline);
  return outline.take(sources_[source].isNarrow);
}

void FillOrder::send(uint32_t source, const SeenOutline::Path& path, const ExportCallbacks& host) const {
  if (path.ops.empty()) return;
  host.send(sources_[source].looks);
  host.polygons(int32_t(path.ops.size()), path.ops.data(), &path.points[0].x, sources_[source].id);
}

// All threads work out the outlines, some hundred at a time.
void FillOrder::sendSeen(std::span<const Covered> covered, SeenBoxes known, const ExportCallbacks& host) {
  struct Outline {
    uint32_t source;
    std::span<const Covered> covered;
    std::optional<SeenOutline::Path> path;
  };
  std::vector<Outline> outlines;
  forSources(covered, [&](uint32_t source, std::span<const Covered> own) { outlines.push_back({source, own, {}}); });
  constexpr size_t worthSharing = 256;  // covered fills
  const size_t together = covered.size() < worthSharing ? 1 : 512;
  std::vector<SeenOutline> places(together > 1 ? Crew::most : 1);
  for (size_t first = 0; first < outlines.size(); first += together) {
    const std::span next = std::span(outlines).subspan(first, std::min(together, outlines.size() - first));
    std::atomic<bool> lacksMemory = false;
    share(int(next.size()), [&](int i) {
      Outline& outline = next[size_t(i)];
      try {
        outline.path = outlineOf(outline.covered, known, places[size_t(Crew::thread())]);
      } catch (const std::bad_alloc&) { lacksMemory = true; }
    });
    if (lacksMemory) throw std::bad_alloc();
    for (auto& [source, own, path] : next) {
      if (!path) {
        std::vector<bool> isTangled(sources_.size());
        isTangled[source] = true;
        known.merge(seenInCells(isTangled));
        path = outlineOf(own, known, places[0]);
      }
      if (path) send(source, *path, host);
      path.reset();
    }
  }
}
