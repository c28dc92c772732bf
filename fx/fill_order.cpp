#include "fx/fill_order.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/cut_polygon.h"
#include "base/restore.h"
#include "draw/edge_rule.h"
#include "draw/projection.h"
#include "fx/pixel_face.h"
#include "kernel/regions/build_region.h"
#include "kernel/regions/region_tessellator.h"

namespace {

constexpr uint32_t none = ~uint32_t(0);
constexpr float endless = std::numeric_limits<float>::infinity();

using Polygon = std::vector<Vec3f>;

Vec2f onPage(const Vec3f& p) { return {p.x, p.y}; }

struct Box {
  Vec2f low{endless, endless}, high{-endless, -endless};
  void add(Vec2f p) {
    low = {std::min(low.x, p.x), std::min(low.y, p.y)}, high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
};
Box boxOf(const PageFace& face) {
  Box box;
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

// Depths that differ by no more are those of one plane.
float rounding(const PixelFace& face, float depth) {
  return face.slope() / 64 + 4 * edgeRule::rounding * std::abs(depth);
}

// A loop that runs counter-clockwise.
void addLoop(RegionTessellator& contours, Polygon polygon) {
  float area = 0;
  for (size_t i = 2; i < polygon.size(); ++i) area += cross(polygon[i - 1] - polygon[0], polygon[i] - polygon[0]).z;
  constexpr float least = 1 / 256.0f;
  if (!(std::abs(area) > least)) return;
  if (area < 0) std::ranges::reverse(polygon);
  contours.pendingFlags = ContourRecord::NewLoop;
  contours.addClosedContour({polygon.size(), polygon.data()});
}

// Of a long loop.
float widthOf(std::span<const Vec3f> loop) {
  float area = 0, around = 0;
  for (size_t i = 1; i < loop.size(); ++i) {
    area += cross(onPage(loop[i - 1] - loop[0]), onPage(loop[i] - loop[0])) / 2;
    around += length(onPage(loop[i] - loop[i - 1]));
  }
  return 2 * std::abs(area) / around;
}

// Calls loop(points, isRegion) with the corners of each, of which the last is the first again.
template <class Loop>
void forLoops(const BuiltRegion& region, Loop loop) {
  for (const CurvePiece& piece : region.pieces)
    loop(std::span(region.points).subspan(size_t(piece.firstPoint), piece.count()),
         bool(piece.word & CurvePiece::NewRegion));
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
    const Box box = boxOf(fills_[i].face);
    panes.push_back({i, box.low, box.high, {}});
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
  float farthest = endless;
  for (auto i = others; i != tile.fills.end(); ++i)
    if (!isGround(*i)) farthest = std::min(farthest, depths(*i).first);
  tile.fills.erase(std::remove_if(tile.fills.begin(), others, [&](uint32_t i) { return depths(i).second <= farthest; }),
                   others);
}

std::vector<FillOrder::Tile> FillOrder::divide() {
  Box all;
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
                       float(side / 2 + 1) * cell_,
                       {}});
  const auto tileAt = [&](float p, int32_t first, int end) {
    return int(std::clamp((p / cell_ - float(first)) / side, 0.0f, float(end - 1)));
  };
  for (uint32_t i = 0; i < fills_.size(); ++i) {
    if (sources_[fills_[i].source].isGlass) continue;
    const auto [low, high] = boxOf(fills_[i].face);
    for (int y = tileAt(low.y, box_.y, rows); y <= tileAt(high.y, box_.y, rows); ++y)
      for (int x = tileAt(low.x, box_.x, columns); x <= tileAt(high.x, box_.x, columns); ++x)
        if (Tile& tile = tiles[size_t(y * columns + x)]; reaches(fills_[i].face, tile.middle, tile.reach))
          tile.fills.push_back(i);
  }
  return tiles;
}

void FillOrder::paint(const Tile& tile, std::vector<Cell>& cells) const {
  const Rect& box = tile.box;
  cells.assign(size_t(box.w) * size_t(box.h), {-endless, none, none});
  const Vec2f origin{float(box_.x + box.x), float(box_.y + box.y)};
  for (const uint32_t i : tile.fills) {
    PageFace face = fills_[i].face;
    // A pixel shows what lies at its corner.
    for (Vec3f& p : face.corners) p.x = p.x / cell_ - origin.x + 0.5f, p.y = p.y / cell_ - origin.y + 0.5f;
    const PixelFace pixels(face);
    if (!pixels.hasArea()) continue;
    pixels.forRows(0, box.h, box.w, [&](int y, int from, int to) {
      Cell* const row = &cells[size_t(y) * size_t(box.w)];
      const float start = pixels.depthAt(from + 0.5, y + 0.5), change = pixels.change();
      const float same = rounding(pixels, start);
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

std::vector<FillOrder::Covered> FillOrder::findCovered(std::vector<CoveredPicture>& pictures) {
  pictures.clear();
  std::vector<Covered> covered;
  std::vector<uint32_t> places(fills_.size(), none);
  std::vector<std::pair<uint32_t, uint32_t>> ofPictures;  // sources with their cells
  const auto note = [&](const Cell& cell, int32_t column, int32_t row) {
    if (cell.nearest == none || cell.nearest == cell.last) return;
    const uint32_t source = fills_[cell.nearest].source;
    if (looksLike(source, fills_[cell.last].source)) return;
    if (sources_[source].picture) return void(ofPictures.push_back({source, uint32_t(row * box_.w + column)}));
    uint32_t& place = places[cell.nearest];
    if (place == none)
      place = uint32_t(covered.size()), covered.push_back({cell.nearest, {endless, endless}, {-endless, -endless}, {}});
    const float x = float(column + box_.x) * cell_, y = float(row + box_.y) * cell_;
    Covered& c = covered[place];
    c.low = {std::min(c.low.x, x - cell_), std::min(c.low.y, y - cell_)};
    c.high = {std::max(c.high.x, x + cell_), std::max(c.high.y, y + cell_)};
  };
  std::vector<Cell> cells;
  for (Tile& tile : divide()) {
    dropGround(tile);
    if (tile.fills.empty()) continue;
    paint(tile, cells);
    const Rect& box = tile.box;
    for (int32_t i = 0; i < box.w * box.h; ++i) note(cells[size_t(i)], box.x + i % box.w, box.y + i / box.w);
  }
  std::ranges::sort(covered, {}, &Covered::fill);
  std::ranges::stable_sort(ofPictures, {}, &std::pair<uint32_t, uint32_t>::first);
  for (auto first = ofPictures.begin(); first != ofPictures.end();) {
    const Source& source = sources_[first->first];
    const auto end =
        std::ranges::find_if(first, ofPictures.end(), [&](const auto& p) { return p.first != first->first; });
    Box box;
    const auto at = [&](uint32_t i) { return Vec2f{float(int32_t(i) % box_.w), float(int32_t(i) / box_.w)}; };
    for (auto p = first; p != end; ++p) box.add(at(p->second));
    const Rect own{int32_t(box.low.x), int32_t(box.low.y), int32_t(box.high.x - box.low.x) + 1,
                   int32_t(box.high.y - box.low.y) + 1};
    CoveredPicture picture{source.picture, source.clipSet, {own.x + box_.x, own.y + box_.y, own.w, own.h}, cell_, {}};
    picture.seen.resize(size_t(own.w) * size_t(own.h));
    for (; first != end; ++first) {
      const Vec2f p = at(first->second);
      picture.seen[size_t(p.y - box.low.y) * size_t(own.w) + size_t(p.x - box.low.x)] = true;
    }
    pictures.push_back(std::move(picture));
  }
  return covered;
}

// False when there are too many.
bool FillOrder::findBefore(std::vector<Covered>& covered) const {
  if (covered.empty()) return true;
  constexpr int side = 128;
  Box all;
  for (const Covered& c : covered) all.add(c.low), all.add(c.high);
  const Vec2f size = all.high - all.low + Vec2f{1, 1};
  const auto place = [](float way, float whole) { return int(std::clamp(way * side / whole, 0.0f, side - 1.0f)); };
  const auto column = [&](float x) { return place(x - all.low.x, size.x); };
  const auto row = [&](float y) { return place(y - all.low.y, size.y); };
  const auto forParts = [&](Vec2f low, Vec2f high, auto visit) {
    for (int y = row(low.y); y <= row(high.y); ++y)
      for (int x = column(low.x); x <= column(high.x); ++x) visit(x, y);
  };
  std::vector<std::vector<uint32_t>> parts(size_t(side * side));
  for (uint32_t i = 0; i < covered.size(); ++i)
    forParts(covered[i].low, covered[i].high, [&](int x, int y) { parts[size_t(y * side + x)].push_back(i); });
  size_t left = size_t(1) << 22;
  for (uint32_t i = 0; i < fills_.size(); ++i) {
    const auto& [face, source] = fills_[i];
    const Box box = boxOf(face);
    const float nearest = std::max({face.corners[0].z, face.corners[1].z, face.corners[2].z});
    forParts(box.low, box.high, [&](int x, int y) {
      for (const uint32_t k : parts[size_t(y * side + x)]) {
        Covered& c = covered[k];
        const Vec2f low{std::max(box.low.x, c.low.x), std::max(box.low.y, c.low.y)};
        if (low.x > std::min(box.high.x, c.high.x) || low.y > std::min(box.high.y, c.high.y)) continue;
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
  for (size_t first = 0, end; first < covered.size(); first = end) {
    const uint32_t source = fills_[covered[first].fill].source;
    for (end = first + 1; end < covered.size() && fills_[covered[end].fill].source == source;) ++end;
    sendAlike(covered.subspan(first, end - first), host);
  }
}

// Of one source.
void FillOrder::sendAlike(std::span<const Covered> covered, const ExportCallbacks& host) const {
  RegionTessellator outlines;
  for (const Covered& c : covered) {
    const PageFace& face = fills_[c.fill].face;
    const PixelFace own(face);
    const auto flat = [](const PageFace& f) {
      Polygon polygon(f.corners, f.corners + 3);
      for (Vec3f& p : polygon) p.z = 0;
      return polygon;
    };
    Polygon part = cutPolygon(flat(face), [&](const Vec3f& p) { return p.x - c.low.x; });
    part = cutPolygon(part, [&](const Vec3f& p) { return c.high.x - p.x; });
    part = cutPolygon(part, [&](const Vec3f& p) { return p.y - c.low.y; });
    part = cutPolygon(part, [&](const Vec3f& p) { return c.high.y - p.y; });
    if (part.size() < 3) continue;
    float area = 0;
    for (size_t i = 2; i < part.size(); ++i) area += cross(part[i - 1] - part[0], part[i] - part[0]).z;
    if (area < 0) std::ranges::reverse(part);

    RegionTessellator hidden;
    for (const uint32_t i : c.before) {
      const PageFace& other = fills_[i].face;
      const PixelFace before(other);
      if (!before.hasArea()) continue;
      const auto ahead = [&](const Vec3f& p) {
        const float depth = own.depthAt(p.x, p.y), same = std::max(rounding(own, depth), rounding(before, depth));
        return before.depthAt(p.x, p.y) - depth + (i > c.fill ? same : -same);
      };
      Polygon common = cutPolygon(flat(other), ahead);
      for (size_t k = 0; k < part.size() && common.size() >= 3; ++k) {
        const Vec3f &a = part[k], side = part[(k + 1) % part.size()] - a;
        common = cutPolygon(common, [&](const Vec3f& p) { return cross(side, p - a).z; });
      }
      if (common.size() >= 3) addLoop(hidden, std::move(common));
    }
    addLoop(outlines, part);
    if (hidden.contours.empty()) continue;
    hidden.setPlane({});
    forLoops(buildRegion(hidden, {.unite = true, .solid = true, .triangles = false, .leftovers = false}),
             [&](std::span<const Vec3f> loop, bool) {
               outlines.pendingFlags = ContourRecord::NewLoop;
               outlines.addClosedContour({loop.size() - 1, loop.data()});
             });
  }
  if (outlines.contours.empty()) return;
  outlines.setPlane({});
  // What an odd number of loops encloses is seen, for no two of the fills are seen in one place.
  std::vector<uint8_t> ops;
  std::vector<Vec2f> points;
  bool isShown = false;
  forLoops(buildRegion(outlines, {.triangles = false, .leftovers = false}),
           [&](std::span<const Vec3f> loop, bool isRegion) {
             const bool isWide = widthOf(loop) > 0.25f;  // pixels: many viewers fill each one that an area touches
             if (isRegion) isShown = isWide;
             if (!isShown || !isWide) return;
             if (isRegion && !ops.empty()) ops.push_back('h');
             for (size_t i = 0; i + 1 < loop.size(); ++i)
               ops.push_back(i == 0 ? 'm' : 'l'), points.push_back(onPage(loop[i]));
           });
  if (ops.empty()) return;
  ops.push_back('h');
  const Source& source = sources_[fills_[covered[0].fill].source];
  host.send(source.looks);
  host.polygons(int32_t(ops.size()), ops.data(), &points[0].x, source.id);
}
