#include "page/seen_outline.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>
#include <vector>

#include "base/cut_polygon.h"
#include "base/make_room.h"
#include "base/restore.h"
#include "kernel/regions/build_region.h"
#include "page/pixel_face.h"

namespace {

void setFlat(std::vector<Vec3f>& polygon, const PageFace& face) {
  polygon.assign(face.corners, face.corners + 3);
  for (Vec3f& p : polygon) p.z = 0;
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

// Twice the area between three points: positive when they turn left.
double turn(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  return (double(b.x) - a.x) * (double(c.y) - a.y) - (double(b.y) - a.y) * (double(c.x) - a.x);
}

// Whether a closed loop meets itself nowhere. Of a long one a region tells it sooner.
bool isSimple(std::span<const Vec3f> loop) {
  constexpr size_t most = 24;
  const size_t sides = loop.size() - 1;
  if (sides < 3 || sides > most) return false;
  for (size_t i = 0; i < sides; ++i) {
    const Vec3f &a = loop[i], &b = loop[i + 1];
    if (turn(a, b, loop[i + 2 < loop.size() ? i + 2 : 1]) == 0) return false;
    for (size_t k = i + 2; k < sides - (i == 0); ++k) {
      const Vec3f &c = loop[k], &d = loop[k + 1];
      const auto isApart = [](float p, float q, float r, float s) {
        return std::max(p, q) < std::min(r, s) || std::max(r, s) < std::min(p, q);
      };
      const auto onOneSide = [](double s, double t) { return (s > 0 && t > 0) || (s < 0 && t < 0); };
      if (!isApart(a.x, b.x, c.x, d.x) && !isApart(a.y, b.y, c.y, d.y) && !onOneSide(turn(a, b, c), turn(a, b, d)) &&
          !onOneSide(turn(c, d, a), turn(c, d, b)))
        return false;
    }
  }
  return true;
}

// Whether a way leads to b and back along itself. Viewers that draw outlines would show that.
bool isSpike(const Vec3f& a, const Vec3f& b, const Vec3f& c) {
  constexpr float narrow = 1 / 64.0f;  // in pixels, at its widest
  const Vec3f back = a - b, on = c - b;
  return dot(back, on) > 0 && std::abs(cross(back, on).z) <= narrow * std::max(length(back), length(on));
}

// Takes a closed loop without its last point, which is the first again.
void dropSpikes(std::span<const Vec3f> loop, std::vector<Vec3f>& kept) {
  kept.clear();
  for (const Vec3f& p : loop) {
    while (kept.size() > 1 && isSpike(kept[kept.size() - 2], kept.back(), p)) kept.pop_back();
    kept.push_back(p);
  }
  while (kept.size() > 2 && isSpike(kept[kept.size() - 2], kept.back(), kept[0])) kept.pop_back();
  while (kept.size() > 2 && isSpike(kept.back(), kept[0], kept[1])) kept.erase(kept.begin());
}

// Of those that are alike, an even number goes. They are in order.
template <class T>
void dropPairs(std::vector<T>& all) {
  size_t count = 0;
  for (const T& each : all)
    if (count > 0 && all[count - 1] == each)
      --count;
    else
      all[count++] = each;
  all.resize(count);
}

}  // namespace

template <class Distance>
void SeenOutline::cut(Polygon& polygon, Distance distance) {
  cut_.clear();
  cutPolygon(polygon, distance, cut_);
  polygon.swap(cut_);
}

// Whether no more than this area is left of a polygon without what is hidden. All are convex and counter-clockwise.
bool SeenOutline::isCovered(const Polygon& whole, float least) {
  constexpr size_t most = 16;  // more parts take as long as an outline
  parts_.resize(0), parts_.add() = whole;
  for (const Polygon& cover : hidden_.get()) {
    left_.resize(0);
    for (const Polygon& part : parts_.get()) {
      const size_t before = left_.size();
      Polygon& inside = common_ = part;
      for (size_t k = 0; k < cover.size() && areaOf(inside) > least; ++k) {
        const Vec3f &a = cover[k], side = cover[(k + 1) % cover.size()] - a;
        Polygon& outside = left_.add();
        cutPolygon(
            inside, [&](const Vec3f& p) { return -cross(side, p - a).z; }, outside);
        if (!(areaOf(outside) > least)) left_.resize(left_.size() - 1);
        cut(inside, [&](const Vec3f& p) { return cross(side, p - a).z; });
      }
      if (areaOf(inside) > least) continue;
      left_.resize(before), left_.add() = part;  // they don't meet
    }
    std::swap(parts_, left_);
    if (parts_.size() == 0 || parts_.size() > most) break;
  }
  return parts_.size() == 0;
}

void SeenOutline::add(const PageFace& fill, const PageBox& box, std::span<const Other> others) {
  if (isTangled_) return;
  Polygon& part = part_;
  setFlat(part, fill);
  cut(part, [&](const Vec3f& p) { return p.x - box.low.x; });
  cut(part, [&](const Vec3f& p) { return box.high.x - p.x; });
  cut(part, [&](const Vec3f& p) { return p.y - box.low.y; });
  cut(part, [&](const Vec3f& p) { return box.high.y - p.y; });
  if (part.size() < 3) return;
  if (areaOf(part) < 0) std::ranges::reverse(part);
  const float least = std::min(areaOf(part), 1.0f) / 512;

  hidden_.resize(0);
  const PixelFace own(fill);
  for (const Other& other : others) {
    const PixelFace before(other.face);
    if (!before.hasArea()) continue;
    Polygon& common = common_;
    setFlat(common, other.face);
    cut(common, [&](const Vec3f& p) {
      const float depth = own.depthAt(p.x, p.y), same = std::max(own.rounding(depth), before.rounding(depth));
      return before.depthAt(p.x, p.y) - depth + (other.wins ? same : -same);
    });
    for (size_t k = 0; k < part.size() && common.size() >= 3; ++k) {
      const Vec3f &a = part[k], side = part[(k + 1) % part.size()] - a;
      cut(common, [&](const Vec3f& p) { return cross(side, p - a).z; });
    }
    if (areaOf(common) < 0) std::ranges::reverse(common);
    if (areaOf(common) > least) hidden_.add().swap(common);
  }
  if (isCovered(part, least)) return;
  addSides(part);
  if (hidden_.size() == 0) return;
  const AtExit added([this] { hiddenLoops_.reset(); });
  for (const Polygon& polygon : hidden_.get()) addLoop(hiddenLoops_, polygon);
  hiddenLoops_.setPlane({});
  const BuiltRegion united =
      buildRegion(hiddenLoops_, {.unite = true, .solid = true, .triangles = false, .leftovers = false});
  isTangled_ = united.isTangled;
  forLoops(united, [this](std::span<const Vec3f> loop, bool) { addSides(loop.first(loop.size() - 1)); });
}

void SeenOutline::add(const PageBox& box) {
  const auto& [low, high] = box;
  for (const Vec2f& corner : {low, Vec2f{high.x, low.y}, high, Vec2f{low.x, high.y}}) boxCorners_.push_back(corner);
}

// Boxes that lie beside each other have no border there: along each line every other way from corner to corner is one.
void SeenOutline::addBoxSides() {
  const auto addLines = [this](auto along) {
    std::ranges::sort(boxCorners_, {}, along);
    dropPairs(boxCorners_);
    for (size_t i = 0; i + 1 < boxCorners_.size(); i += 2) sides_.push_back({boxCorners_[i], boxCorners_[i + 1]});
  };
  addLines([](const Vec2f& p) { return std::tie(p.x, p.y); });
  addLines([](const Vec2f& p) { return std::tie(p.y, p.x); });
  boxCorners_.clear();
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
  addBoxSides();
  std::ranges::sort(sides_, {}, along);
  dropPairs(sides_);
  const size_t count = sides_.size();

  struct End {
    Vec2f at;
    size_t side;
  };
  const auto place = [](const End& end) { return std::tie(end.at.x, end.at.y); };
  std::vector<End> ends;
  ends.reserve(2 * count);
  for (size_t i = 0; i < count; ++i) ends.push_back({sides_[i].from, i}), ends.push_back({sides_[i].to, i});
  std::ranges::sort(ends, {}, place);
  std::vector<bool> isJoined(count);
  Polygon& loop = part_;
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

std::optional<SeenOutline::Path> SeenOutline::take(bool areNarrow) {
  const AtExit taken([this] { sides_.clear(), boxCorners_.clear(), loops_.reset(), isTangled_ = false; });
  if (isTangled_) return {};
  joinSides();
  Path path;
  if (loops_.contours.empty()) return path;
  auto& [ops, points] = path;
  bool isShown = false;
  const auto add = [&](std::span<const Vec3f> loop, bool isOuter) {
    const bool wide = isWide(loop, areNarrow ? 1 / 64.0f : 1 / 4.0f);
    if (isOuter) isShown = wide;
    if (!isShown || !wide) return;
    dropSpikes(loop.first(loop.size() - 1), part_);
    makeRoom(ops, part_.size() + 1), makeRoom(points, part_.size());
    if (isOuter && !ops.empty()) ops.push_back('h');
    for (const Vec3f& p : part_) ops.push_back(&p == &part_[0] ? 'm' : 'l'), points.push_back({p.x, p.y});
  };
  const ContourRecord& first = loops_.contours[0];
  if (const std::span loop(first.points, first.count); loops_.contours.size() == 1 && isSimple(loop)) {
    if (areaOf(loop) < 0) std::ranges::reverse(loop);
    add(loop, true);
  } else {
    loops_.setPlane({});
    const BuiltRegion seen = buildRegion(loops_, {.triangles = false, .leftovers = false});
    if (seen.isTangled) return {};
    forLoops(seen, add);
  }
  if (!ops.empty()) ops.push_back('h');
  return path;
}
