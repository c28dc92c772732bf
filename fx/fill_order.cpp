#include "fx/fill_order.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "base/restore.h"
#include "draw/projection.h"
#include "fx/pixel_face.h"

namespace {

constexpr uint32_t none = ~uint32_t(0);
constexpr int32_t rim = 2;  // cells around that a viewer may fill, too, where something reaches into one

Vec2f onPage(const Vec3f& p) { return {p.x, p.y}; }

PageBox boxOf(const PageFace& face) {
  PageBox box;
  for (const Vec3f& p : face.corners) box.add(onPage(p));
  return box;
}

// Whether a face may come so near to a place, to either side.
bool reaches(const PageFace& face, Vec2f place, float way) {
  for (size_t i = 0; i < 3; ++i) {
    const Vec2f a = onPage(face.corners[i]), side = onPage(face.corners[(i + 1) % 3]) - a;
    const float inside = cross(side, onPage(face.corners[(i + 2) % 3]) - a), here = cross(side, place - a);
    if ((inside > 0 ? -here : here) > (std::abs(side.x) + std::abs(side.y)) * way) return false;
  }
  return true;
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

std::vector<CoveredPicture> FillOrder::sendCovered(const ExportCallbacks& host) {
  std::vector<CoveredPicture> pictures;
  if (std::exchange(inOrder_, true) || !hasColours()) return pictures;
  std::vector<Covered> covered = findCovered(pictures);
  if (!findBefore(covered)) {
    dropUnseen();
    covered = findCovered(pictures);
    if (!findBefore(covered)) return pictures;
  }
  sendSeen(covered, host);
  return pictures;
}

void FillOrder::sendGlass(const ExportCallbacks& host) {
  const AtExit sent([this] { clear(); });
  std::vector<Covered> panes;
  for (uint32_t i = 0; i < fills_.size(); ++i) {
    if (!sources_[fills_[i].source].isGlass) continue;
    panes.push_back({i, boxOf(fills_[i].face), {}});
  }
  if (panes.empty()) return;
  findBefore(panes);
  sendSeen(panes, host);
}

// Fills of one colour that came before all others and lie behind them neither cover nor hide these.
void FillOrder::dropGround(Tile& tile) const {
  const auto depths = [&](uint32_t i) {
    const PageFace& face = fills_[i].face;
    const auto [farthest, nearest] = std::minmax({face.corners[0].z, face.corners[1].z, face.corners[2].z});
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

std::vector<FillOrder::Tile> FillOrder::divide() {
  PageBox all;
  for (const Fill& fill : fills_)
    for (const Vec3f& p : fill.face.corners) all.add(onPage(p));
  constexpr float most = 1 << 22;
  const Vec2f size = all.high - all.low + Vec2f{2, 2};
  cell_ = std::ceil(std::sqrt(std::max(size.x * size.y / most, 1.0f)));
  box_ = {toPixel(std::floor(all.low.x / cell_)), toPixel(std::floor(all.low.y / cell_)), toPixel(size.x / cell_) + 1,
          toPixel(size.y / cell_) + 1};
  constexpr int side = 64;
  const int columns = (box_.w + side - 1) / side, rows = (box_.h + side - 1) / side;
  std::vector<Tile> tiles;
  for (int y = 0; y < box_.h; y += side)
    for (int x = 0; x < box_.w; x += side)
      tiles.push_back({{x, y, std::min(side, box_.w - x), std::min(side, box_.h - y)},
                       Vec2f{float(box_.x + x + side / 2), float(box_.y + y + side / 2)} * cell_,
                       float(side / 2 + rim) * cell_,
                       {}});
  const auto tileAt = [&](float p, int32_t first, int end) {
    return int(std::clamp((p / cell_ - float(first)) / side, 0.0f, float(end - 1)));
  };
  // Of those that reach the middle of no cell, none is painted.
  const auto liesBetween = [&](float from, float to) {
    constexpr float slack = 1 / 64.0f;
    return std::floor(to / cell_ + slack) < from / cell_ - slack;
  };
  for (uint32_t i = 0; i < fills_.size(); ++i) {
    if (sources_[fills_[i].source].isGlass) continue;
    const auto [low, high] = boxOf(fills_[i].face);
    if (liesBetween(low.x, high.x) || liesBetween(low.y, high.y)) continue;
    const float around = rim * cell_;
    const int left = tileAt(low.x - around, box_.x, columns), right = tileAt(high.x + around, box_.x, columns);
    const int bottom = tileAt(low.y - around, box_.y, rows), top = tileAt(high.y + around, box_.y, rows);
    const bool isSmall = left == right && bottom == top;
    for (int y = bottom; y <= top; ++y)
      for (int x = left; x <= right; ++x)
        if (Tile& tile = tiles[size_t(y * columns + x)]; isSmall || reaches(fills_[i].face, tile.middle, tile.reach))
          tile.fills.push_back(i);
  }
  return tiles;
}

void FillOrder::paint(const Tile& tile, std::vector<Cell>& cells) const {
  const int columns = tile.box.w + 2 * rim, rows = tile.box.h + 2 * rim;
  cells.assign(size_t(columns) * size_t(rows), {-PageBox::endless, none, none});
  const Vec2f origin{float(box_.x + tile.box.x - rim), float(box_.y + tile.box.y - rim)};
  for (const uint32_t i : tile.fills) {
    PageFace face = fills_[i].face;
    // A pixel shows what lies at its corner.
    for (Vec3f& p : face.corners) p.x = p.x / cell_ - origin.x + 0.5f, p.y = p.y / cell_ - origin.y + 0.5f;
    const PixelFace pixels(face);
    if (!pixels.hasArea()) continue;
    pixels.forRows(0, rows, columns, [&](int y, int from, int to) {
      Cell* const row = &cells[size_t(y) * size_t(columns)];
      const float start = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
      const float same = pixels.rounding(start);
      for (int x = from; x < to; ++x) {
        Cell& cell = row[x];
        const float depth = start + float(x - from) * change;
        const bool isNearest = depth + same >= cell.depth;
        cell.last = i;
        cell.nearest = isNearest ? i : cell.nearest;
        cell.depth = std::max(cell.depth, depth);
      }
      return true;
    });
  }
}

void FillOrder::dropUnseen() {
  if (fills_.empty()) return;
  std::vector<bool> isSeen(fills_.size());
  std::vector<Cell> cells;
  for (const Tile& tile : divide()) {
    paint(tile, cells);
    for (const Cell& cell : cells)
      if (cell.nearest != none) isSeen[cell.nearest] = isSeen[cell.last] = true;
  }
  size_t kept = 0;
  for (size_t i = 0; i < fills_.size(); ++i)
    if (isSeen[i] || sources_[fills_[i].source].isGlass) fills_[kept++] = fills_[i];
  fills_.resize(kept);
}

// Where a picture is seen, in cells of the page.
CoveredPicture FillOrder::pictureOf(const Source& source, std::span<const CellPlace> places) const {
  const auto [left, right] = std::ranges::minmax(places, {}, &CellPlace::x);
  const auto [bottom, top] = std::ranges::minmax(places, {}, &CellPlace::y);
  const Rect box{left.x + box_.x, bottom.y + box_.y, right.x - left.x + 1, top.y - bottom.y + 1};
  CoveredPicture picture{source.picture, source.clipSet, box, cell_, {}};
  picture.seen.resize(size_t(box.w) * size_t(box.h));
  for (const CellPlace& p : places) picture.seen[size_t(p.y - bottom.y) * size_t(box.w) + size_t(p.x - left.x)] = true;
  return picture;
}

std::vector<FillOrder::Covered> FillOrder::findCovered(std::vector<CoveredPicture>& pictures) {
  std::vector<Covered> covered;
  std::vector<uint32_t> places(fills_.size(), none);  // in it
  std::map<uint32_t, std::vector<CellPlace>> ofPictures;
  const auto isCovered = [&](const Cell& cell) {
    return cell.nearest != cell.last && !looksLike(fills_[cell.nearest].source, fills_[cell.last].source);
  };
  const auto addTo = [&](PageBox& box, CellPlace p) {
    const Vec2f at{float(p.x + box_.x) * cell_, float(p.y + box_.y) * cell_}, around{cell_, cell_};
    box.add(at - around), box.add(at + around);
  };
  std::vector<Cell> cells;
  for (Tile& tile : divide()) {
    dropGround(tile);
    if (tile.fills.empty()) continue;
    paint(tile, cells);
    const int32_t pitch = tile.box.w + 2 * rim;
    for (int32_t i = 0; i < tile.box.w * tile.box.h; ++i) {
      const int32_t x = i % tile.box.w, y = i / tile.box.w;
      const Cell* const cell = &cells[size_t((y + rim) * pitch + x + rim)];
      if (cell->nearest == none) continue;
      const CellPlace place{tile.box.x + x, tile.box.y + y};
      const uint32_t source = fills_[cell->nearest].source;
      if (sources_[source].picture) {
        bool found = false;
        for (int32_t k = 0; k < (2 * rim + 1) * (2 * rim + 1) && !found; ++k) {
          const Cell& near = cell[(k / (2 * rim + 1) - rim) * pitch + k % (2 * rim + 1) - rim];
          found = near.nearest != none && fills_[near.nearest].source == source && isCovered(near);
        }
        if (found) ofPictures[source].push_back(place);
      } else if (isCovered(*cell)) {
        uint32_t& known = places[cell->nearest];
        if (known == none) known = uint32_t(covered.size()), covered.push_back({cell->nearest, {}, {}});
        addTo(covered[known].box, place);
      }
    }
  }
  std::ranges::sort(covered, {}, &Covered::fill);
  pictures.clear();
  for (const auto& [source, seen] : ofPictures) pictures.push_back(pictureOf(sources_[source], seen));
  return covered;
}

// False when there are too many.
bool FillOrder::findBefore(std::vector<Covered>& covered) const {
  if (covered.empty()) return true;
  constexpr int side = 128;
  PageBox all;
  for (const Covered& c : covered) all.add(c.box.low), all.add(c.box.high);
  const Vec2f size = all.high - all.low + Vec2f{1, 1};
  const Vec2f perPixel{side / size.x, side / size.y};
  const auto place = [](float way) { return int(std::clamp(way, 0.0f, side - 1.0f)); };
  const auto column = [&](float x) { return place((x - all.low.x) * perPixel.x); };
  const auto row = [&](float y) { return place((y - all.low.y) * perPixel.y); };
  const auto forParts = [&](Vec2f low, Vec2f high, auto visit) {
    for (int y = row(low.y); y <= row(high.y); ++y)
      for (int x = column(low.x); x <= column(high.x); ++x) visit(x, y);
  };
  std::vector<std::vector<uint32_t>> parts(size_t(side * side));
  for (uint32_t i = 0; i < covered.size(); ++i)
    forParts(covered[i].box.low, covered[i].box.high, [&](int x, int y) { parts[size_t(y * side + x)].push_back(i); });
  size_t left = size_t(1) << 22;
  for (uint32_t i = 0; i < fills_.size(); ++i) {
    const auto& [face, source] = fills_[i];
    const PageBox box = boxOf(face);
    const float nearest = std::max({face.corners[0].z, face.corners[1].z, face.corners[2].z});
    forParts(box.low, box.high, [&](int x, int y) {
      for (const uint32_t k : parts[size_t(y * side + x)]) {
        Covered& c = covered[k];
        const Vec2f low{std::max(box.low.x, c.box.low.x), std::max(box.low.y, c.box.low.y)};
        if (low.x > std::min(box.high.x, c.box.high.x) || low.y > std::min(box.high.y, c.box.high.y)) continue;
        if (column(low.x) != x || row(low.y) != y) continue;  // they meet in several parts
        const auto& [other, own] = fills_[c.fill];
        const float farthest = std::min({other.corners[0].z, other.corners[1].z, other.corners[2].z});
        if (i == c.fill || nearest < farthest) continue;
        if (source != own && (sources_[source].isGlass || looksLike(source, own))) continue;
        if (left > 0) --left, c.before.push_back(i);
      }
    });
    if (left == 0) return false;
  }
  return true;
}

void FillOrder::sendSeen(std::span<const Covered> covered, const ExportCallbacks& host) const {
  std::vector<SeenOutline::Other> others;
  for (size_t first = 0, end; first < covered.size(); first = end) {
    const uint32_t source = fills_[covered[first].fill].source;
    SeenOutline outline;
    for (end = first; end < covered.size() && fills_[covered[end].fill].source == source; ++end) {
      const Covered& c = covered[end];
      others.clear();
      for (const uint32_t i : c.before) others.push_back({fills_[i].face, i > c.fill});
      outline.add(fills_[c.fill].face, c.box, others);
    }
    outline.send(host, sources_[source].looks, sources_[source].id);
  }
}
