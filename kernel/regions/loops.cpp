#include "kernel/regions/loops.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace {

constexpr uint32_t none = SweepLine::none;

// The edges with something on one side only, of outlines that are connected with each other, or of all.
std::optional<std::vector<uint32_t>> unitedEdges(const Arrangement& a, bool all) {
  std::vector<uint32_t> group(a.points.size());
  if (!all) std::iota(group.begin(), group.end(), 0);
  const auto groupOf = [&](uint32_t p) {
    while (group[p] != p) p = group[p] = group[group[p]];
    return p;
  };
  std::vector<SweepEdge> edges;
  edges.reserve(a.edges.size());
  for (const ArrangedEdge& e : a.edges) {
    edges.push_back({e.left, e.right});
    const uint32_t left = groupOf(e.left), right = groupOf(e.right);
    group[std::max(left, right)] = std::min(left, right);
  }

  // How often the outlines of its own group run around the place above an edge. What lies under the first point of a
  // group tells where the whole group lies.
  std::vector<int32_t> above(edges.size());
  std::vector<uint32_t> under(a.points.size(), none);
  std::vector<uint32_t> kept;
  const bool clear = SweepLine(false).run(
      a.points, edges,
      [&](uint32_t p, uint32_t below, std::span<const uint32_t> /*ended*/, std::span<const uint32_t> begun) {
        const uint32_t own = groupOf(p);
        if (own == p) under[p] = below, below = none;
        while (below != none && groupOf(edges[below].left) != own) below = under[groupOf(edges[below].left)];
        int32_t turns = below == none ? 0 : above[below];
        for (const uint32_t e : begun) {
          const int32_t before = std::exchange(turns, turns + a.edges[e].forth - a.edges[e].back);
          above[e] = turns;
          if ((before == 0) != (turns == 0)) kept.push_back(e);
        }
      });
  if (!clear) return std::nullopt;
  std::ranges::sort(kept);
  return kept;
}

std::vector<uint32_t> oddEdges(const Arrangement& a) {
  std::vector<uint32_t> kept;
  kept.reserve(a.edges.size());
  for (uint32_t e = 0; e < a.edges.size(); ++e)
    if (a.edges[e].passes() % 2) kept.push_back(e);
  return kept;
}

class LoopFinder {
 public:
  LoopFinder(const Arrangement& arrangement, std::vector<uint32_t> boundary)
      : a_(arrangement), boundary_(std::move(boundary)) {}

  std::optional<std::vector<RegionLoop>> run() {
    if (!findInside()) return std::nullopt;
    sortStarts();
    path_.reserve(boundary_.size()), pathPoints_.reserve(boundary_.size());
    std::vector<uint32_t> order;
    for (uint32_t i = 0; i < boundary_.size(); ++i)
      if (walkOf_[i] == none) order.push_back(walk(i));
    return arranged(std::move(order));
  }

 private:
  struct Walk {
    std::vector<RegionLoop> loops;  // simple ones, of the same region
    uint32_t first = none;          // its first point
    uint32_t region = none;
  };

  // Numbers of edges are places in `boundary_` from here on.
  uint32_t left(uint32_t e) const { return a_.edges[boundary_[e]].left; }
  uint32_t right(uint32_t e) const { return a_.edges[boundary_[e]].right; }
  uint32_t from(uint32_t e) const { return insideAbove_[e] ? left(e) : right(e); }
  uint32_t to(uint32_t e) const { return insideAbove_[e] ? right(e) : left(e); }

  bool findInside() {
    std::vector<SweepEdge> edges;
    edges.reserve(boundary_.size());
    for (const uint32_t e : boundary_) edges.push_back({a_.edges[e].left, a_.edges[e].right});
    insideAbove_.resize(edges.size());
    under_.assign(a_.points.size(), none);
    return SweepLine(false).run(
        a_.points, edges,
        [this](uint32_t p, uint32_t below, std::span<const uint32_t> ended, std::span<const uint32_t> begun) {
          if (ended.empty()) under_[p] = below;
          bool inside = below != none && insideAbove_[below];
          for (const uint32_t e : begun) insideAbove_[e] = inside = !inside;
        });
  }

  // The edges that leave each point with the region on their left.
  void sortStarts() {
    firstStart_.assign(a_.points.size() + 1, 0);
    for (uint32_t e = 0; e < boundary_.size(); ++e) ++firstStart_[from(e) + 1];
    for (size_t i = 1; i < firstStart_.size(); ++i) firstStart_[i] += firstStart_[i - 1];
    std::vector<uint32_t> next(firstStart_.begin(), firstStart_.end() - 1);
    starts_.resize(boundary_.size());
    for (uint32_t e = 0; e < boundary_.size(); ++e) starts_[next[from(e)]++] = e;
    walkOf_.assign(boundary_.size(), none);
    onPath_.assign(a_.points.size(), none);
  }

  // Of the edges that leave a point, the first one clockwise from the way back.
  uint32_t follow(uint32_t e) const {
    const uint32_t at = to(e), first = firstStart_[at], end = firstStart_[at + 1];
    if (end - first == 1) return starts_[first];
    const GridPoint p = a_.points[at], back = a_.points[from(e)];
    uint32_t best = none;
    // Clockwise from `back`: what lies on its right comes first.
    const auto comesBefore = [&](GridPoint a, GridPoint b) {
      const bool leftA = turn(p, back, a) > 0, leftB = turn(p, back, b) > 0;
      return leftA != leftB ? leftB : turn(p, a, b) < 0;
    };
    for (uint32_t i = first; i < end; ++i)
      if (best == none || comesBefore(a_.points[to(starts_[i])], a_.points[to(best)])) best = starts_[i];
    return best;
  }

  // Around one side of a region. Where the walk comes to a point again, it has closed a loop.
  uint32_t walk(uint32_t start) {
    const auto number = uint32_t(walks_.size());
    Walk& walk = walks_.emplace_back();
    std::vector<RegionLoop::Step>& path = path_;
    std::vector<uint32_t>& points = pathPoints_;
    path.clear(), points.clear();
    for (uint32_t e = start; walkOf_[e] == none;) {
      walkOf_[e] = number;
      walk.first = std::min({walk.first, left(e)});
      onPath_[from(e)] = uint32_t(path.size());
      points.push_back(from(e));
      path.push_back({boundary_[e], insideAbove_[e] != 0});
      const uint32_t next = follow(e);
      if (const uint32_t first = onPath_[to(e)]; first != none) {
        for (size_t i = first; i < points.size(); ++i) onPath_[points[i]] = none;
        addLoop(walk, {path.begin() + first, path.end()});
        path.resize(first), points.resize(first);
      }
      e = next;
    }
    for (const uint32_t p : points) onPath_[p] = none;
    return number;
  }

  void addLoop(Walk& walk, std::vector<RegionLoop::Step> steps) const {
    const auto start = [this](const RegionLoop::Step& s) {
      return s.forth ? a_.edges[s.edge].left : a_.edges[s.edge].right;
    };
    // It begins at its first point, where it turns the way it runs around.
    std::ranges::rotate(steps, std::ranges::min_element(steps, {}, start));
    const bool hole = turn(a_.points[start(steps.back())], a_.points[start(steps[0])], a_.points[start(steps[1])]) < 0;
    RegionLoop loop{std::move(steps), hole};
    hole ? walk.loops.push_back(std::move(loop)) : (void)walk.loops.insert(walk.loops.begin(), std::move(loop));
  }

  // Region by region; holes that touch no outer loop belong to the region that lies under them.
  std::vector<RegionLoop> arranged(std::vector<uint32_t> order) {
    std::ranges::sort(order, {}, [this](uint32_t w) { return walks_[w].first; });
    std::vector<std::vector<uint32_t>> regions;
    for (const uint32_t w : order) {
      Walk& walk = walks_[w];
      if (walk.loops.empty()) continue;
      if (!walk.loops[0].hole)
        walk.region = uint32_t(regions.size()), regions.emplace_back();
      else if (const uint32_t below = under_[walk.first]; below != none)
        walk.region = walks_[walkOf_[below]].region;
      if (walk.region != none) regions[walk.region].push_back(w);
    }
    std::vector<RegionLoop> loops;
    for (const std::vector<uint32_t>& region : regions)
      for (const uint32_t w : region)
        for (RegionLoop& loop : walks_[w].loops) loops.push_back(std::move(loop));
    return loops;
  }

  const Arrangement& a_;
  std::vector<uint32_t> boundary_;
  std::vector<uint8_t> insideAbove_;
  std::vector<uint32_t> under_;  // the edge under a point where none ends
  std::vector<uint32_t> firstStart_, starts_;
  std::vector<uint32_t> walkOf_, onPath_;
  std::vector<Walk> walks_;
  std::vector<RegionLoop::Step> path_;  // of the walk under way
  std::vector<uint32_t> pathPoints_;
};

}  // namespace

std::optional<std::vector<RegionLoop>> findLoops(const Arrangement& arrangement, Inside inside) {
  std::optional<std::vector<uint32_t>> boundary =
      inside == Inside::Odd ? oddEdges(arrangement) : unitedEdges(arrangement, inside == Inside::Solid);
  if (!boundary) return std::nullopt;
  return LoopFinder(arrangement, std::move(*boundary)).run();
}
