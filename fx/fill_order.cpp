#include "fx/fill_order.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "base/restore.h"
#include "draw/projection.h"
#include "fx/pixel_face.h"

namespace {

using Cell = PageCells::Cell;
using Fill = PageCells::Fill;
constexpr uint32_t none = PageCells::none;
constexpr int32_t rim = PageCells::rim;

// From the corner of the cells.
struct CellPlace {
  int32_t x, y;
};

// Where a picture is seen, in cells of the page.
CoveredPicture pictureOf(const FillOrder::Source& source, const PageCells& page, std::span<const CellPlace> places) {
  const auto [left, right] = std::ranges::minmax(places, {}, &CellPlace::x);
  const auto [bottom, top] = std::ranges::minmax(places, {}, &CellPlace::y);
  const Rect box{left.x + page.box.x, bottom.y + page.box.y, right.x - left.x + 1, top.y - bottom.y + 1};
  CoveredPicture picture{source.picture, source.clipSet, box, page.size, {}};
  picture.seen.resize(size_t(box.w) * size_t(box.h));
  for (const CellPlace& p : places) picture.seen[size_t(p.y - bottom.y) * size_t(box.w) + size_t(p.x - left.x)] = true;
  return picture;
}

float areaOf(const PageBox& box) { return (box.high.x - box.low.x) * (box.high.y - box.low.y); }

PageBox common(const PageBox& a, const PageBox& b) {
  return {{std::max(a.low.x, b.low.x), std::max(a.low.y, b.low.y)},
          {std::min(a.high.x, b.high.x), std::min(a.high.y, b.high.y)}};
}

}  // namespace

void FillOrder::add(const Source& source, std::span<const Vec3f> corners) {
  if (!std::ranges::all_of(corners, [](const Vec3f& p) { return isFinite(p); })) return;
  if (sources_.empty() || sources_.back() != source) sources_.push_back(source);
  inOrder_ = false;
  for (size_t i = 2; i < corners.size(); ++i)
    fills_.push_back({{{corners[0], corners[i - 1], corners[i]}}, uint32_t(sources_.size()) - 1});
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

bool FillOrder::hasGlass() const {
  return std::ranges::any_of(fills_, [&](const Fill& fill) { return sources_[fill.source].isGlass; });
}

std::vector<CoveredPicture> FillOrder::sendCovered(const ExportCallbacks& host) {
  std::vector<CoveredPicture> pictures;
  if (std::exchange(inOrder_, true) || fills_.empty()) return pictures;
  const Source& first = sources_[fills_[0].source];
  if (first.isSeenThrough && fills_[0].source == fills_.back().source) return seenPicture();
  if (!hasColours()) return pictures;
  recall();
  const AtExit sent([this] { dropRecalled(); });
  std::vector<Covered> covered = findCovered(pictures);
  if (!findBefore(covered)) {
    dropUnseen();
    covered = findCovered(pictures);
    if (!findBefore(covered)) return pictures;
  }
  sendSeen(covered, {}, host);
  return pictures;
}

void FillOrder::sendGlass(const ExportCallbacks& host) {
  const AtExit sent([this] { forget(); });
  if (!hasGlass()) return;
  recall();
  std::vector<Covered> panes;
  for (uint32_t i = 0; i < fills_.size(); ++i)
    if (sources_[fills_[i].source].isGlass) panes.push_back({i, boxOf(fills_[i].face), {}});
  const bool foundAll = findBefore(panes);
  // What takes too long to cut, for hundreds of faces reach through each other, gets an outline that follows the cells.
  std::vector<bool> isTangled(sources_.size());
  float left = 1 << 20;
  for (const Covered& pane : panes) {
    left -= pane.work();
    if (!foundAll || left < 0) isTangled[fills_[pane.fill].source] = true;
  }
  sendSeen(panes, outlinesInCells(isTangled), host);
}

void FillOrder::enterLayer(int32_t layer) {
  if (layer != layer_) *this = {};
  layer_ = layer;
}

void FillOrder::forget() {
  dropRecalled();
  std::erase_if(fills_, [&](const Fill& fill) { return sources_[fill.source].isGlass; });
  constexpr size_t most = size_t(1) << 22;
  if (before_.empty() || before_.size() + fills_.size() > most)
    before_ = std::move(fills_), aroundBefore_.clear();
  else
    before_.insert(before_.end(), fills_.begin(), fills_.end());
  fills_.clear();
}

// Around a few fills each, which came one after the other and so lie near each other as a rule.
void FillOrder::addAround(std::span<const Fill> fills, size_t first, std::vector<Around>& around) {
  for (size_t i = first; i < fills.size(); ++i) {
    const auto& [face, source] = fills[i];
    if ((i - first) % 64 == 0 || source != fills[i - 1].source)
      around.push_back({{}, PageBox::endless, -PageBox::endless, 0});
    Around& last = around.back();
    last.end = i + 1;
    for (const Vec3f& p : face.corners)
      last.box.add({p.x, p.y}), last.farthest = std::min(last.farthest, p.z),
                                last.nearest = std::max(last.nearest, p.z);
  }
}

// What was forgotten and may lie before one of the fills.
std::vector<Fill> FillOrder::findAhead() {
  std::vector<Fill> ahead;
  const size_t most = (size_t(1) << 22) + 64 * before_.size();  // beyond that it takes too long
  if (before_.empty() || found_ > most) return ahead;
  addAround(before_, aroundBefore_.empty() ? 0 : aroundBefore_.back().end, aroundBefore_);
  std::vector<Around> behind, met;
  addAround(fills_, 0, behind);
  const auto mayHide = [](const PageBox& box, float nearest, const Around& other) {
    const PageBox both = common(box, other.box);
    return nearest > other.farthest && both.low.x <= both.high.x && both.low.y <= both.high.y;
  };
  size_t first = 0;
  for (const Around& around : aroundBefore_) {
    met.clear();
    for (const Around& other : behind)
      if (mayHide(around.box, around.nearest, other)) met.push_back(other);
    for (size_t i = met.empty() ? around.end : first; i < around.end; ++i) {
      const PageFace& face = before_[i].face;
      const PageBox box = boxOf(face);
      const float nearest = depthsOf(face).nearest;
      if (std::ranges::any_of(met, [&](const Around& other) { return mayHide(box, nearest, other); }))
        ahead.push_back(before_[i]);
    }
    first = around.end;
  }
  found_ += ahead.size();
  return ahead;
}

void FillOrder::recall() {
  const std::vector<Fill> ahead = findAhead();
  recalled_ = ahead.size();
  fills_.insert(fills_.begin(), ahead.begin(), ahead.end());
}

void FillOrder::dropRecalled() {
  fills_.erase(fills_.begin(), fills_.begin() + std::ptrdiff_t(std::exchange(recalled_, 0)));
}

std::vector<CoveredPicture> FillOrder::seenPicture() {
  recall();
  const AtExit seen([this] { dropRecalled(); });
  if (recalled_ == 0) return {};
  const PageCells page(fills_, [](uint32_t) { return true; });
  std::vector<Cell> cells;
  std::vector<CellPlace> places;
  const auto isOwn = [&](uint32_t i) { return i != none && i >= recalled_; };
  for (const PageCells::Tile& tile : page.tiles) {
    if (tile.fills.empty() || !isOwn(tile.fills.back())) continue;
    page.clear(tile, cells);
    page.paint(tile, tile.fills, cells);
    for (int32_t i = 0; i < tile.box.w * tile.box.h; ++i) {
      const int32_t x = i % tile.box.w, y = i / tile.box.w;
      const Cell* const cell = &cells[tile.cellAt(x, y)];
      bool isSeen = isOwn(cell->nearest);
      // Its border reaches into the cells around.
      for (int32_t k = 0; k < 9 && !isSeen && !isOwn(cell->last); ++k)
        isSeen = isOwn(cell[(k / 3 - 1) * tile.pitch() + k % 3 - 1].nearest);
      if (isSeen) places.push_back({tile.box.x + x, tile.box.y + y});
    }
  }
  const Source& own = sources_[fills_.back().source];
  if (places.empty()) return {{own.picture, own.clipSet, {}, page.size, {}}};
  return {pictureOf(own, page, places)};
}

// As many as there are crossings of those before it, about.
float FillOrder::Covered::work() const { return float(before.size()) * (1 + overlap / std::max(areaOf(box), 1.0f)); }

std::map<uint32_t, SeenOutline> FillOrder::outlinesInCells(const std::vector<bool>& ofSources) const {
  std::map<uint32_t, SeenOutline> outlines;
  for (uint32_t i = 0; i < ofSources.size(); ++i)
    if (ofSources[i]) outlines[i];
  if (outlines.empty()) return outlines;
  PageCells page(fills_, [&](uint32_t source) { return !sources_[source].isGlass || ofSources[source]; });
  std::vector<Cell> solids, cells;
  for (PageCells::Tile& tile : page.tiles) {
    const auto sourceOf = [&](uint32_t i) { return fills_[i].source; };
    const auto glass = std::ranges::stable_partition(tile.fills, [&](uint32_t i) { return !ofSources[sourceOf(i)]; });
    if (glass.empty()) continue;
    page.clear(tile, solids);
    page.paint(tile, {tile.fills.begin(), glass.begin()}, solids);
    for (auto first = glass.begin(), end = first; first != glass.end(); first = end) {
      const uint32_t source = sourceOf(*first);
      end = std::ranges::find_if(
          first, glass.end(), [&](uint32_t other) { return other != source; }, sourceOf);
      cells = solids;
      page.paint(tile, {first, end}, cells);
      const auto isSeen = [&](int32_t x, int32_t y) {
        const uint32_t nearest = cells[tile.cellAt(x, y)].nearest;
        return nearest != none && sourceOf(nearest) == source;
      };
      const Vec2f half{page.size / 2, page.size / 2};
      for (int32_t y = 0; y < tile.box.h; ++y)
        for (int32_t x = 0, from; x < tile.box.w; ++x) {
          for (from = x; x < tile.box.w && isSeen(x, y);) ++x;
          if (from == x) continue;
          outlines[source].add(
              {page.at(tile.box.x + from, tile.box.y + y) - half, page.at(tile.box.x + x - 1, tile.box.y + y) + half});
        }
    }
  }
  return outlines;
}

// Fills of one colour that came before all others and lie behind them neither cover nor hide these.
void FillOrder::dropGround(PageCells::Tile& tile) const {
  const auto depths = [&](uint32_t i) {
    const PageFace& face = fills_[i].face;
    const auto [farthest, nearest] = depthsOf(face);
    const PixelFace pixels(face);
    const float middle = pixels.depthAt(tile.middle.x, tile.middle.y), way = pixels.slope() * tile.reach;
    return std::pair(std::clamp(middle - way, farthest, nearest), std::clamp(middle + way, farthest, nearest));
  };
  const auto isGround = [&](uint32_t i) { return looksLike(fills_[i].source, fills_[tile.fills[0]].source); };
  const auto others = std::ranges::find_if_not(tile.fills, isGround);
  float farthest = PageBox::endless;
  for (auto i = others; i != tile.fills.end(); ++i)
    if (!isGround(*i)) farthest = std::min(farthest, depths(*i).first);
  tile.fills.erase(std::remove_if(tile.fills.begin(), others, [&](uint32_t i) { return depths(i).second <= farthest; }),
                   others);
}

PageCells FillOrder::solidCells() const {
  return {fills_, [&](uint32_t source) { return !sources_[source].isGlass; }};
}

void FillOrder::dropUnseen() {
  if (fills_.empty()) return;
  std::vector<bool> isSeen(fills_.size());
  std::vector<Cell> cells;
  const PageCells page = solidCells();
  for (const PageCells::Tile& tile : page.tiles) {
    page.clear(tile, cells);
    page.paint(tile, tile.fills, cells);
    for (const Cell& cell : cells)
      if (cell.nearest != none) isSeen[cell.nearest] = isSeen[cell.last] = true;
  }
  size_t kept = 0, recalled = 0;
  for (size_t i = 0; i < fills_.size(); ++i)
    if (isSeen[i] || sources_[fills_[i].source].isGlass) recalled += i < recalled_, fills_[kept++] = fills_[i];
  fills_.resize(kept), recalled_ = recalled;
}

std::vector<FillOrder::Covered> FillOrder::findCovered(std::vector<CoveredPicture>& pictures) {
  std::vector<Covered> covered;
  std::vector<uint32_t> places(fills_.size(), none);  // in it
  PageCells page = solidCells();
  std::map<uint32_t, std::vector<CellPlace>> ofPictures;
  const auto isCovered = [&](const Cell& cell) {
    return cell.last >= recalled_ && cell.nearest != cell.last &&
           !looksLike(fills_[cell.nearest].source, fills_[cell.last].source);
  };
  const auto addTo = [&](PageBox& box, CellPlace p) {
    const Vec2f middle = page.at(p.x, p.y), around{page.size, page.size};
    box.add(middle - around), box.add(middle + around);
  };
  std::vector<Cell> cells;
  for (PageCells::Tile& tile : page.tiles) {
    if (tile.fills.empty() || tile.fills.back() < recalled_) continue;
    dropGround(tile);
    if (tile.fills.empty()) continue;
    page.clear(tile, cells);
    page.paint(tile, tile.fills, cells);
    for (int32_t i = 0; i < tile.box.w * tile.box.h; ++i) {
      const int32_t x = i % tile.box.w, y = i / tile.box.w;
      const Cell* const cell = &cells[tile.cellAt(x, y)];
      if (cell->nearest == none) continue;
      const CellPlace place{tile.box.x + x, tile.box.y + y};
      const uint32_t source = fills_[cell->nearest].source;
      if (sources_[source].picture) {
        bool found = false;
        for (int32_t k = 0; k < (2 * rim + 1) * (2 * rim + 1) && !found; ++k) {
          const Cell& near = cell[(k / (2 * rim + 1) - rim) * tile.pitch() + k % (2 * rim + 1) - rim];
          found = near.nearest != none && fills_[near.nearest].source == source && isCovered(near);
        }
        if (found) ofPictures[source].push_back(place);
      } else if (isCovered(*cell)) {
        // What covers it may fill a part of the pixels around, too.
        for (int32_t k = 0; k < 9; ++k) {
          const int32_t right = k % 3 - 1, up = k / 3 - 1;
          const uint32_t fill = cell[up * tile.pitch() + right].nearest;
          if (fill == none || fills_[fill].source != source) continue;
          uint32_t& known = places[fill];
          if (known == none) known = uint32_t(covered.size()), covered.push_back({fill, {}, {}});
          addTo(covered[known].box, {place.x + right, place.y + up});
        }
      }
    }
  }
  std::ranges::sort(covered, {}, &Covered::fill);
  pictures.clear();
  for (const auto& [source, seen] : ofPictures) pictures.push_back(pictureOf(sources_[source], page, seen));
  return covered;
}

// False when there are too many.
bool FillOrder::findBefore(std::vector<Covered>& covered) const {
  if (covered.empty()) return true;
  PageBox all;
  float coveredArea = 0, area = 0;
  for (const Covered& c : covered) all.add(c.box.low), all.add(c.box.high), coveredArea += areaOf(c.box);
  for (const Fill& fill : fills_) {
    const PageBox box = common(boxOf(fill.face), all);
    if (box.low.x < box.high.x && box.low.y < box.high.y) area += areaOf(box);
  }
  const Vec2f size = all.high - all.low + Vec2f{1, 1};
  // Two that meet do so in all parts that both reach into: the larger they are, the fewer parts.
  constexpr float meetings = 1 << 21;
  const float deep = coveredArea / (size.x * size.y) * (area / (size.x * size.y));
  const float most = std::clamp(std::sqrt(float(fills_.size())), 1.0f, 128.0f);  // few fills need few parts
  const int side = int(std::clamp(std::sqrt(meetings / std::max(deep, 1.0f)), 1.0f, most));
  const Vec2f perPixel{float(side) / size.x, float(side) / size.y};
  const auto place = [side](float way) { return int(std::clamp(way, 0.0f, float(side - 1))); };
  const auto column = [&](float x) { return place((x - all.low.x) * perPixel.x); };
  const auto row = [&](float y) { return place((y - all.low.y) * perPixel.y); };
  const auto forParts = [&](Vec2f low, Vec2f high, auto visit) {
    for (int y = row(low.y); y <= row(high.y); ++y)
      for (int x = column(low.x); x <= column(high.x); ++x) visit(x, y);
  };
  std::vector<std::vector<uint32_t>> parts(size_t(side * side));
  for (uint32_t i = 0; i < covered.size(); ++i)
    forParts(covered[i].box.low, covered[i].box.high, [&](int x, int y) { parts[size_t(y * side + x)].push_back(i); });
  size_t left = size_t(1) << 22, compared = 0;
  constexpr size_t mostCompared = size_t(1) << 27;
  for (uint32_t i = 0; i < fills_.size(); ++i) {
    const auto& [face, source] = fills_[i];
    const PageBox box = boxOf(face);
    const float nearest = depthsOf(face).nearest;
    forParts(box.low, box.high, [&](int x, int y) {
      compared += parts[size_t(y * side + x)].size();
      for (const uint32_t k : parts[size_t(y * side + x)]) {
        Covered& c = covered[k];
        const PageBox both = common(box, c.box);
        if (both.low.x > both.high.x || both.low.y > both.high.y) continue;
        if (column(both.low.x) != x || row(both.low.y) != y) continue;  // they meet in several parts
        const auto& [other, own] = fills_[c.fill];
        const float farthest = depthsOf(other).farthest;
        if (i == c.fill || nearest < farthest) continue;
        if (source != own && (sources_[source].isGlass || looksLike(source, own))) continue;
        if (left > 0) --left, c.overlap += areaOf(both), c.before.push_back(i);
      }
    });
    if (left == 0 || compared > mostCompared) return false;
  }
  return true;
}

void FillOrder::sendSeen(std::span<const Covered> covered, std::map<uint32_t, SeenOutline> known,
                         const ExportCallbacks& host) const {
  std::vector<SeenOutline::Other> others;
  for (size_t first = 0, end; first < covered.size(); first = end) {
    const uint32_t source = fills_[covered[first].fill].source;
    const bool isKnown = known.contains(source);
    SeenOutline& outline = known[source];
    for (end = first; end < covered.size() && fills_[covered[end].fill].source == source; ++end) {
      if (isKnown) continue;
      const Covered& c = covered[end];
      others.clear();
      for (const uint32_t i : c.before) others.push_back({fills_[i].face, i > c.fill});
      outline.add(fills_[c.fill].face, c.box, others);
    }
    outline.send(host, sources_[source].looks, sources_[source].id);
  }
}
