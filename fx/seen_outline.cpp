#include "fx/seen_outline.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>
#include <vector>

#include "base/cut_polygon.h"
#include "base/restore.h"
#include "fx/pixel_face.h"
#include "kernel/regions/build_region.h"

namespace {

using Polygon = std::vector<Vec3f>;

Polygon flat(const PageFace& face) {
  Polygon polygon(face.corners, face.corners + 3);
  for (Vec3f& p : polygon) p.z = 0;
  return polygon;
}

float areaOf(std::span<const Vec3f> polygon) {
  float twice = 0;
  for (size_t i = 2; i < polygon.size(); ++i) twice += cross(polygon[i - 1] - polygon[0], polygon[i] - polygon[0]).z;
  return twice / 2;
}

void addLoop(RegionTessellator& loops, std::span<const Vec3f> corners) {
  loops.pendingFlags = ContourRecord::NewLoop;
  loops.addClosedContour({corners.size(), corners.data()});
}

// Whether no more than this area is left of a polygon without others. All are convex and counter-clockwise.
bool isCovered(const Polygon& whole, std::span<const Polygon> covers, float least) {
  constexpr size_t most = 16;  // more parts take as long as an outline
  std::vector<Polygon> parts{whole}, left;
  for (const Polygon& cover : covers) {
    left.clear();
    for (Polygon& part : parts) {
      const size_t before = left.size();
      Polygon inside = part;
      for (size_t k = 0; k < cover.size() && areaOf(inside) > least; ++k) {
        const Vec3f &a = cover[k], side = cover[(k + 1) % cover.size()] - a;
        Polygon outside = cutPolygon(inside, [&](const Vec3f& p) { return -cross(side, p - a).z; });
        if (areaOf(outside) > least) left.push_back(std::move(outside));
        inside = cutPolygon(inside, [&](const Vec3f& p) { return cross(side, p - a).z; });
      }
      if (areaOf(inside) > least) continue;
      left.resize(before), left.push_back(std::move(part));  // they don't meet
    }
    parts.swap(left);
    if (parts.empty() || parts.size() > most) break;
  }
  return parts.empty();
}

// Many viewers fill each pixel that an area touches.
bool isWide(std::span<const Vec3f> loop, float least) {
  float around = 0;
  for (size_t i = 1; i < loop.size(); ++i) around += length(loop[i] - loop[i - 1]);
  return 2 * std::abs(areaOf(loop)) > least * around;
}

// Calls loop(points, isOuter) with the corners of each, of which the last is the first again.
template <class Loop>
void forLoops(const BuiltRegion& region, Loop loop) {
  for (const CurvePiece& piece : region.pieces)
    loop(std::span(region.points).subspan(size_t(piece.firstPoint), piece.count()),
         bool(piece.word & CurvePiece::NewRegion));
}

}  // namespace

void SeenOutline::add(const PageFace& fill, const PageBox& box, std::span<const Other> others) {
  if (isTangled_) return;
  Polygon part = cutPolygon(flat(fill), [&](const Vec3f& p) { return p.x - box.low.x; });
  part = cutPolygon(part, [&](const Vec3f& p) { return box.high.x - p.x; });
  part = cutPolygon(part, [&](const Vec3f& p) { return p.y - box.low.y; });
  part = cutPolygon(part, [&](const Vec3f& p) { return box.high.y - p.y; });
  if (part.size() < 3) return;
  if (areaOf(part) < 0) std::ranges::reverse(part);
  const float least = std::min(areaOf(part), 1.0f) / 512;

  std::vector<Polygon> hidden;
  const PixelFace own(fill);
  for (const Other& other : others) {
    const PixelFace before(other.face);
    if (!before.hasArea()) continue;
    const auto ahead = [&](const Vec3f& p) {
      const float depth = own.depthAt(p.x, p.y), same = std::max(own.rounding(depth), before.rounding(depth));
      return before.depthAt(p.x, p.y) - depth + (other.wins ? same : -same);
    };
    Polygon common = cutPolygon(flat(other.face), ahead);
    for (size_t k = 0; k < part.size() && common.size() >= 3; ++k) {
      const Vec3f &a = part[k], side = part[(k + 1) % part.size()] - a;
      common = cutPolygon(common, [&](const Vec3f& p) { return cross(side, p - a).z; });
    }
    if (areaOf(common) < 0) std::ranges::reverse(common);
    if (areaOf(common) > least) hidden.push_back(std::move(common));
  }
  if (isCovered(part, hidden, least)) return;
  addSides(part);
  if (hidden.empty()) return;
  RegionTessellator loops;
  for (const Polygon& polygon : hidden) addLoop(loops, polygon);
  loops.setPlane({});
  const BuiltRegion united = buildRegion(loops, {.unite = true, .solid = true, .triangles = false, .leftovers = false});
  isTangled_ = united.isTangled;
  forLoops(united, [this](std::span<const Vec3f> loop, bool) { addSides(loop.first(loop.size() - 1)); });
}

void SeenOutline::add(const PageBox& box) {
  const auto& [low, high] = box;
  addSides(Polygon{{low.x, low.y, 0}, {high.x, low.y, 0}, {high.x, high.y, 0}, {low.x, high.y, 0}});
}

void SeenOutline::addSides(std::span<const Vec3f> corners) {
  for (size_t i = 0; i < corners.size(); ++i) {
    const Vec3f &p = corners[i], &q = corners[i + 1 < corners.size() ? i + 1 : 0];
    Side side{{p.x, p.y}, {q.x, q.y}};
    if (std::tie(q.x, q.y) < std::tie(p.x, p.y)) std::swap(side.from, side.to);
    if (side.from != side.to) sides_.push_back(side);
  }
}

// Those that remain lead around in loops again: an even number of them meets in each corner.
void SeenOutline::joinSides() {
  const auto along = [](const Side& side) { return std::tie(side.from.x, side.from.y, side.to.x, side.to.y); };
  std::ranges::sort(sides_, {}, along);
  size_t count = 0;
  for (const Side& side : sides_)
    if (count > 0 && sides_[count - 1] == side)
      --count;
    else
      sides_[count++] = side;
  sides_.resize(count);

  struct End {
    Vec2f at;
    size_t side;
  };
  const auto place = [](const End& end) { return std::tie(end.at.x, end.at.y); };
  std::vector<End> ends;
  for (size_t i = 0; i < count; ++i) ends.push_back({sides_[i].from, i}), ends.push_back({sides_[i].to, i});
  std::ranges::sort(ends, {}, place);
  std::vector<bool> isJoined(count);
  Polygon loop;
  for (size_t first = 0; first < count; ++first) {
    if (isJoined[first]) continue;
    loop.clear();
    Vec2f at = sides_[first].from;
    for (size_t next = first; next < count;) {
      loop.push_back({at.x, at.y, 0}), isJoined[next] = true;
      at = at == sides_[next].from ? sides_[next].to : sides_[next].from;
      auto end = std::ranges::lower_bound(ends, std::tie(at.x, at.y), {}, place);
      while (end != ends.end() && end->at == at && isJoined[end->side]) ++end;
      next = end != ends.end() && end->at == at ? end->side : count;
    }
    addLoop(loops_, loop);
  }
}

bool SeenOutline::send(const ExportCallbacks& host, const ExportLooks& looks, int32_t id, bool areNarrow) {
  const AtExit sent([this] { sides_.clear(), loops_.reset(), isTangled_ = false; });
  if (isTangled_) return false;
  joinSides();
  if (loops_.contours.empty()) return true;
  loops_.setPlane({});
  const BuiltRegion seen = buildRegion(loops_, {.triangles = false, .leftovers = false});
  if (seen.isTangled) return false;
  std::vector<uint8_t> ops;
  std::vector<Vec2f> points;
  bool isShown = false;
  forLoops(seen, [&](std::span<const Vec3f> loop, bool isOuter) {
    const bool wide = isWide(loop, areNarrow ? 1 / 64.0f : 1 / 4.0f);
    if (isOuter) isShown = wide;
    if (!isShown || !wide) return;
    if (isOuter && !ops.empty()) ops.push_back('h');
    for (size_t i = 0; i + 1 < loop.size(); ++i)
      ops.push_back(i == 0 ? 'm' : 'l'), points.push_back({loop[i].x, loop[i].y});
  });
  if (ops.empty()) return true;
  ops.push_back('h');
  host.send(looks);
  host.polygons(int32_t(ops.size()), ops.data(), &points[0].x, id);
  return true;
}
