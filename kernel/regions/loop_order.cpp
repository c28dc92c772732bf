// Which loops lie in which.

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "kernel/regions/region_tessellator.h"

namespace {

// A loop in the plane, curves as lines.
struct LoopOutline {
  std::vector<Vec2f> points;
  Vec2f low, high;
  double area = 0;

  LoopOutline(ContourList::Loop loop, const PlaneBasis& plane) {
    for (const ContourRecord& piece : loop)
      for (size_t i = 0; i < (piece.isCurve() ? 16 : piece.count); ++i)
        points.push_back(plane.flat(piece.isCurve() ? piece.segment().pointAt(float(i) / 16) : piece.points[i]));
    low = high = points[0];
    for (size_t i = 0; i < points.size(); ++i) {
      const auto [a, b] = side(i);
      for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], b[k]), high[k] = std::max(high[k], b[k]);
      area += double(a.x) * b.y - double(a.y) * b.x;
    }
  }

  bool holds(Vec2f p) const {
    if (p.x < low.x || p.x > high.x || p.y < low.y || p.y > high.y) return false;
    bool inside = false;
    for (const uint32_t i : sidesAt(p.y, p.y)) {
      const auto [a, b] = side(i);
      if ((a.y > p.y) != (b.y > p.y) && (cross(b - a, p - a) > 0) == (b.y > a.y)) inside = !inside;
    }
    return inside;
  }
  bool isNear(Vec2f p, float reach) const {
    return std::ranges::any_of(sidesAt(p.y - reach, p.y + reach), [&](uint32_t i) {
      const auto [a, b] = side(i);
      const Vec2f chord = b - a, d = p - a;
      const float size = dot(chord, chord), t = size > 0 ? std::clamp(dot(d, chord) / size, 0.0f, 1.0f) : 0;
      const Vec2f off = d - chord * t;
      return dot(off, off) <= reach * reach;
    });
  }

  // How far it may reach over another loop and still lie in it.
  float slack() const { return 1e-3f * std::max(high.x - low.x, high.y - low.y); }
  // It may touch the other loop, or run along it, but does not cross it. One that is the same lies not in it.
  bool lies(const LoopOutline& in) const {
    const float reach = slack();
    for (size_t k = 0; k < 2; ++k)
      if (low[k] < in.low[k] - reach || high[k] > in.high[k] + reach) return false;
    // All corners and the middles between them, unless both loops are long.
    const size_t places = 2 * points.size(), seen = std::min(places, std::max<size_t>(200000 / in.points.size(), 8));
    bool inside = false;
    for (size_t i = 0; i < seen; ++i) {
      const size_t at = i * places / seen, k = at / 2;
      const Vec2f p = at % 2 ? (points[k] + points[(k + 1) % points.size()]) * 0.5f : points[k];
      const bool held = in.holds(p);
      if (held && inside) continue;
      const bool near = in.isNear(p, reach);
      if (!held && !near) return false;
      inside |= !near;
    }
    return inside || isSmaller(in);
  }
  // Its larger part does, though it may cross the other loop.
  bool mostlyLies(const LoopOutline& in) const {
    if (!isSmaller(in) || !meets(in)) return false;
    float whole = 0;
    for (size_t i = 0; i < points.size(); ++i) whole += length(side(i).second - side(i).first);
    // At places that are spread evenly along it.
    const size_t seen = std::clamp<size_t>(200000 / in.points.size(), 8, 64);
    const float step = whole / float(seen);
    size_t held = 0;
    float next = step / 2;  // from the start of the side
    for (size_t i = 0; i < points.size(); ++i) {
      const auto [a, b] = side(i);
      const float size = length(b - a);
      for (; next < size; next += step) held += in.holds(a + (b - a) * (next / size));
      next -= size;
    }
    return 2 * held > seen;
  }

  // So that those at a height are found: needed before it is asked what lies in the loop. There are as many bands as
  // hold each side twice on average.
  void sortSides() {
    const float height = high.y - low.y;
    double heights = 0;
    for (size_t i = 0; i < points.size(); ++i) heights += std::abs(side(i).first.y - side(i).second.y);
    const size_t bands = heights > height && height > 0 ? size_t(double(points.size()) * height / heights) + 1 : 1;
    bandsPerUnit_ = height > 0 ? float(bands) / height : 0;
    bandStarts_.assign(bands + 1, 0);
    const auto forBands = [&](size_t i, auto&& visit) {
      const auto [a, b] = side(i);
      for (size_t k = bandOf(std::min(a.y, b.y)), last = bandOf(std::max(a.y, b.y)); k <= last; ++k) visit(k);
    };
    for (size_t i = 0; i < points.size(); ++i) forBands(i, [&](size_t k) { ++bandStarts_[k + 1]; });
    std::partial_sum(bandStarts_.begin(), bandStarts_.end(), bandStarts_.begin());
    sides_.resize(bandStarts_.back());
    std::vector<uint32_t> next(bandStarts_);
    for (size_t i = 0; i < points.size(); ++i) forBands(i, [&](size_t k) { sides_[next[k]++] = uint32_t(i); });
  }

 private:
  bool isSmaller(const LoopOutline& other) const { return std::abs(area) < 0.999 * std::abs(other.area); }
  bool meets(const LoopOutline& other) const {
    return low.x < other.high.x && other.low.x < high.x && low.y < other.high.y && other.low.y < high.y;
  }
  std::pair<Vec2f, Vec2f> side(size_t i) const { return {points[(i ? i : points.size()) - 1], points[i]}; }

  size_t bandOf(float y) const {
    const float band = (y - low.y) * bandsPerUnit_, last = float(bandStarts_.size() - 2);
    return band > 0 ? size_t(std::min(band, last)) : 0;
  }
  // Those that may reach these heights, band by band: a side in several of them comes again.
  std::span<const uint32_t> sidesAt(float from, float to) const {
    const uint32_t first = bandStarts_[bandOf(from)], end = bandStarts_[bandOf(to) + 1];
    return std::span(sides_).subspan(first, end - first);
  }

  std::vector<uint32_t> sides_, bandStarts_;
  float bandsPerUnit_ = 0;
};

struct NestedLoop {
  ContourList::Loop loop;
  LoopOutline outline;
  size_t depth = 0;

  RegionTessellator::LoopPlace place() const { return {depth, outline.area < 0}; }
};

std::vector<NestedLoop> outlined(ContourList& list, const PlaneBasis& plane) {
  std::vector<NestedLoop> loops;
  for (const ContourList::Loop loop : list.loops()) loops.push_back({loop, {loop, plane}});
  return loops;
}

// Along which they stand apart the most, each by its part of the whole.
size_t sideOfLeastOverlap(std::span<const NestedLoop> loops) {
  Vec2f low = loops[0].outline.low, high = loops[0].outline.high;
  double sizes[2] = {};
  for (const NestedLoop& loop : loops)
    for (size_t k = 0; k < 2; ++k) {
      low[k] = std::min(low[k], loop.outline.low[k]), high[k] = std::max(high[k], loop.outline.high[k]);
      sizes[k] += loop.outline.high[k] - loop.outline.low[k];
    }
  return sizes[1] * (high.x - low.x) < sizes[0] * (high.y - low.y);
}

// With `crossing`, one that crosses another lies in that when its larger part does.
void nest(std::span<NestedLoop> loops, bool crossing = false) {
  if (loops.size() < 2) return;
  const size_t k = sideOfLeastOverlap(loops);
  std::vector<NestedLoop*> ascending;
  float slack = 0;
  for (NestedLoop& loop : loops) {
    loop.outline.sortSides();
    slack = std::max(slack, 2 * loop.outline.slack());
    ascending.push_back(&loop);
  }
  std::ranges::stable_sort(ascending, {}, [k](const NestedLoop* loop) { return loop->outline.low[k]; });
  std::vector<const NestedLoop*> open;  // that may hold the one that is looked at
  auto next = ascending.begin();
  for (NestedLoop* inner : ascending) {
    const float start = inner->outline.low[k], end = crossing ? inner->outline.high[k] : start;
    while (next != ascending.end() && !((*next)->outline.low[k] > end + slack)) open.push_back(*next++);
    std::erase_if(open, [&](const NestedLoop* loop) { return loop->outline.high[k] < start - slack; });
    for (const NestedLoop* outer : open) {
      const bool lies = inner != outer && (inner->outline.lies(outer->outline) ||
                                           (crossing && inner->outline.mostlyLies(outer->outline)));
      inner->depth += lies;
    }
  }
}

}  // namespace

std::vector<RegionTessellator::LoopPlace> RegionTessellator::placesOfLoops(ContourList& list, bool crossing) const {
  std::vector<NestedLoop> loops = outlined(list, plane);
  nest(loops, crossing);
  std::vector<LoopPlace> places;
  for (const NestedLoop& loop : loops) places.push_back(loop.place());
  return places;
}

void RegionTessellator::sortLoops(ContourList& list, bool orient) const {
  std::vector<NestedLoop> loops = outlined(list, plane);
  const auto id = [](const NestedLoop& n) { return n.loop[0].id; };
  std::ranges::stable_sort(loops, {}, id);
  for (size_t first = 0, end; first < loops.size(); first = end) {
    for (end = first + 1; end < loops.size() && id(loops[end]) == id(loops[first]);) ++end;
    const std::span<NestedLoop> group(&loops[first], end - first);
    nest(group);
    std::ranges::stable_sort(group, {}, &NestedLoop::depth);
  }
  ContourList sorted;
  for (NestedLoop& n : loops) {
    if (orient && n.place().isTurned()) ContourList::reverse(n.loop);
    n.loop[0].flags = sorted.empty() ? 0 : ContourRecord::NewLoop;
    sorted.append(n.loop);
  }
  list = std::move(sorted);
}

void RegionTessellator::orderLoops(ContourList& list) const {
  if (list.loops().size() > 1) sortLoops(list, false);
}
void RegionTessellator::orientLoops() { sortLoops(contours, true); }

void RegionTessellator::orientRegions() {
  // Few steps tell which way round a curve leads.
  const auto runsClockwise = [&](ContourList::Loop loop) {
    constexpr size_t steps = 4;
    const Vec2f start = plane.flat(loop[0].points[0]);
    Vec2f before{};
    double area = 0;
    for (const ContourRecord& piece : loop)
      for (size_t i = 0; i < (piece.isCurve() ? steps : piece.count); ++i) {
        const Vec3f p = piece.isCurve() ? piece.segment().pointAt(float(i) / steps) : piece.points[i];
        const Vec2f at = plane.flat(p) - start;
        area += cross(before, at), before = at;
      }
    return area < 0;
  };
  bool turns = false;
  const ContourRecord* outer = nullptr;
  for (const ContourList::Loop loop : contours.loops()) {
    if (!outer || loop[0].id != outer->id) outer = &loop[0], turns = runsClockwise(loop);
    if (turns) ContourList::reverse(loop);
  }
}
