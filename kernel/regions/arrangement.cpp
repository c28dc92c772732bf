#include "kernel/regions/arrangement.h"

#include <cmath>
#include <optional>
#include <tuple>
#include <utility>

#include "kernel/regions/piece_tree.h"

namespace {

using Wide = __int128;

int32_t nearestQuotient(Wide n, Wide d) {
  if (d < 0) n = -n, d = -d;
  const Wide twice = 2 * n + d, floor = twice / (2 * d) - (twice % (2 * d) < 0);
  return int32_t(floor);
}

// Whether an edge passes the unit square around a point; its left and lower sides belong to it.
bool passes(GridPoint a, GridPoint b, GridPoint p, int64_t side) {
  if (!GridBox{{std::min(a.x, b.x), std::min(a.y, b.y)}, {std::max(a.x, b.x), std::max(a.y, b.y)}}.contains(p))
    return false;
  const int64_t dx = int64_t(b.x) - a.x, dy = int64_t(b.y) - a.y, reach = std::abs(dx) + std::abs(dy);
  if (2 * std::abs(side) != reach) return 2 * std::abs(side) < reach;
  // Through a corner: the lower left one.
  return (dx > 0) != (dy > 0) && (side > 0) == (dx > 0);
}

// Few edges may cross each other often, many only now and then.
size_t mostCuts(size_t edges) { return (size_t(1) << 19) + 2 * edges + 6 * std::min(edges, size_t(1) << 17); }

// Where edges must be cut.
class Cutter {
 public:
  struct Cut {
    uint32_t edge;
    GridPoint at;
  };

  Cutter(const std::vector<GridPoint>& points, const std::vector<ArrangedEdge>& edges, size_t most)
      : points_(points), edges_(edges), most_(most) {}

  // Nothing when there would be too many.
  std::optional<std::vector<Cut>> run() {
    if (edges_.empty()) return cuts_;
    GridBox all{points_.front(), points_.back()};
    for (const GridPoint p : points_) all.low.y = std::min(all.low.y, p.y), all.high.y = std::max(all.high.y, p.y);
    const auto edgeTouches = [this](uint32_t e, const GridBox& box) {
      return touches(points_[edges_[e].left], points_[edges_[e].right], box);
    };
    PieceTree(edgeTouches, [this](std::span<const uint32_t> items, const GridBox& box, bool last) {
      if (isFull()) return true;
      if (items.size() > 12 && !last) return false;
      for (size_t i = 0; i < items.size() && !isFull(); ++i)
        for (size_t k = i + 1; k < items.size(); ++k) meet(items[i], items[k], box);
      return true;
    }).run(edges_.size(), all);
    if (isFull()) return std::nullopt;
    if (crossings_.empty()) return std::move(cuts_);

    // Other edges may pass the points where two cross.
    std::ranges::sort(crossings_);
    crossings_.erase(std::unique(crossings_.begin(), crossings_.end()), crossings_.end());
    const auto n = uint32_t(edges_.size());
    PieceTree(
        [&](uint32_t i, const GridBox& box) { return i < n ? edgeTouches(i, box) : box.contains(crossings_[i - n]); },
        [&](std::span<const uint32_t> items, const GridBox&, bool last) {
          if (items.front() >= n || items.back() < n || isFull()) return true;
          if (items.size() > 24 && !last) return false;
          for (const uint32_t e : items) {
            if (e >= n || isFull()) break;
            const GridPoint a = points_[edges_[e].left], b = points_[edges_[e].right];
            for (size_t k = items.size(); k-- && items[k] >= n;) {
              const GridPoint p = crossings_[items[k] - n];
              if (passes(a, b, p, turn(a, b, p))) cuts_.push_back({e, p});
            }
          }
          return true;
        })
        .run(n + crossings_.size(), all);
    if (isFull()) return std::nullopt;
    return std::move(cuts_);
  }

 private:
  bool isFull() const { return cuts_.size() > most_; }
  void meet(uint32_t e, uint32_t f, const GridBox& box) {
    const GridPoint a = points_[edges_[e].left], b = points_[edges_[e].right];
    const GridPoint c = points_[edges_[f].left], d = points_[edges_[f].right];
    if (b.x < c.x || d.x < a.x || std::max(a.y, b.y) < std::min(c.y, d.y) || std::max(c.y, d.y) < std::min(a.y, b.y))
      return;
    const int64_t sideC = turn(a, b, c), sideD = turn(a, b, d), sideA = turn(c, d, a), sideB = turn(c, d, b);
    // An end that lies on the other edge is where they meet.
    bool joined = false;
    const auto pass = [&](uint32_t edge, GridPoint from, GridPoint to, GridPoint p, int64_t side) {
      if (p == from || p == to || !passes(from, to, p, side)) return;
      joined = true;
      if (box.contains(p)) cuts_.push_back({edge, p});
    };
    pass(e, a, b, c, sideC), pass(e, a, b, d, sideD), pass(f, c, d, a, sideA), pass(f, c, d, b, sideB);
    const auto apart = [](int64_t s, int64_t t) { return (s < 0 && t > 0) || (s > 0 && t < 0); };
    if (joined || !apart(sideC, sideD) || !apart(sideA, sideB)) return;
    const Wide whole = Wide(sideA) - sideB;
    const GridPoint at{int32_t(a.x + nearestQuotient(Wide(int64_t(b.x) - a.x) * sideA, whole)),
                       int32_t(a.y + nearestQuotient(Wide(int64_t(b.y) - a.y) * sideA, whole))};
    if (box.contains(at)) cuts_.push_back({e, at}), cuts_.push_back({f, at}), crossings_.push_back(at);
  }

  const std::vector<GridPoint>& points_;
  const std::vector<ArrangedEdge>& edges_;
  const size_t most_;
  std::vector<Cut> cuts_;
  std::vector<GridPoint> crossings_;
};

}  // namespace

void Arrangement::placePoints(std::span<const Vec2d> at, double reach, std::vector<uint32_t>& places) {
  struct Placed {
    GridPoint grid;
    uint32_t given;
  };
  std::vector<Placed> sorted(at.size());
  for (uint32_t i = 0; i < at.size(); ++i)
    sorted[i] = {{int32_t(std::floor(at[i].x + 0.5)), int32_t(std::floor(at[i].y + 0.5))}, i};
  std::ranges::sort(
      sorted, [](const Placed& a, const Placed& b) { return a.grid != b.grid ? a.grid < b.grid : a.given < b.given; });

  // A square joins the point of a neighbour before it in the order, if that is no joined one itself.
  points.clear(), places.resize(at.size());
  given.clear();
  size_t column = 0;  // the first point that may lie in the column before
  const auto isNear = [&](size_t k, const Placed& p) {
    const Vec2d step = at[given[k]] - at[p.given];
    return dot(step, step) <= reach * reach;
  };
  const auto find = [&](const Placed& p) {
    if (!points.empty()) {
      if (points.back() == p.grid || (points.back().x == p.grid.x && isNear(points.size() - 1, p)))
        return uint32_t(points.size() - 1);
      while (points[column] < GridPoint{p.grid.x - 1, p.grid.y - 1} && column + 1 < points.size()) ++column;
      for (size_t k = column; k < points.size() && points[k] <= GridPoint{p.grid.x - 1, p.grid.y + 1}; ++k)
        if (points[k] >= GridPoint{p.grid.x - 1, p.grid.y - 1} && isNear(k, p)) return uint32_t(k);
    }
    points.push_back(p.grid), given.push_back(p.given);
    return uint32_t(points.size() - 1);
  };
  for (size_t i = 0; i < sorted.size(); ++i)
    places[sorted[i].given] = i && sorted[i].grid == sorted[i - 1].grid ? places[sorted[i - 1].given] : find(sorted[i]);
}

void Arrangement::addEdge(uint32_t from, uint32_t to, uint32_t source) {
  if (from < to)
    edges.push_back({from, to, 1, 0, source, source});
  else if (to < from)
    edges.push_back({to, from, 0, 1, source, source});
}

std::vector<uint32_t> Arrangement::firstEdges() const {
  std::vector<uint32_t> firsts(points.size() + 1);
  for (const ArrangedEdge& e : edges) ++firsts[e.left + 1];
  for (size_t i = 1; i < firsts.size(); ++i) firsts[i] += firsts[i - 1];
  return firsts;
}

void Arrangement::joinEdges() {
  std::vector<uint32_t> ends = firstEdges();
  std::vector<ArrangedEdge> sorted(edges.size());
  for (const ArrangedEdge& e : edges) sorted[ends[e.left]++] = e;
  edges.clear();
  for (size_t first = 0, end; first < sorted.size(); first = end) {
    for (end = first + 1; end < sorted.size() && sorted[end].left == sorted[first].left;) ++end;
    const std::span<ArrangedEdge> fan(&sorted[first], end - first);
    std::ranges::stable_sort(fan, {}, &ArrangedEdge::right);
    for (const ArrangedEdge& e : fan)
      if (!edges.empty() && edges.back().left == e.left && edges.back().right == e.right)
        edges.back().forth += e.forth, edges.back().back += e.back,
            edges.back().source = std::min(edges.back().source, e.source),
            edges.back().last = std::max(edges.back().last, e.last);
      else
        edges.push_back(e);
  }
}

bool Arrangement::isTangled(size_t times) {
  joinEdges();
  return !Cutter(points, edges, mostCuts(times * edges.size()) / times).run();
}

bool Arrangement::resolve() {
  joinEdges();
  std::optional<std::vector<Cutter::Cut>> found = Cutter(points, edges, mostCuts(edges.size())).run();
  if (!found) return false;
  std::vector<Cutter::Cut>& cuts = *found;
  if (cuts.empty()) return true;

  std::vector<GridPoint> added;
  for (const Cutter::Cut& cut : cuts)
    if (!std::ranges::binary_search(points, cut.at)) added.push_back(cut.at);
  if (!added.empty()) {
    std::ranges::sort(added);
    added.erase(std::unique(added.begin(), added.end()), added.end());
    std::vector<GridPoint> all(points.size() + added.size());
    std::ranges::merge(points, added, all.begin());
    std::vector<uint32_t> moved(points.size()), allGiven(all.size(), SweepLine::none);
    for (uint32_t i = 0, k = 0; i < points.size(); ++i, ++k) {
      while (all[k] != points[i]) ++k;
      moved[i] = k, allGiven[k] = given[i];
    }
    points = std::move(all), given = std::move(allGiven);
    for (ArrangedEdge& e : edges) e.left = moved[e.left], e.right = moved[e.right];
  }

  // An edge passes its points from column to column, and within a column upwards or downwards.
  const auto falls = [this](uint32_t e) { return points[edges[e].right].y < points[edges[e].left].y; };
  std::ranges::sort(cuts, [&](const Cutter::Cut& a, const Cutter::Cut& b) {
    if (a.edge != b.edge || a.at.x != b.at.x) return std::tie(a.edge, a.at.x) < std::tie(b.edge, b.at.x);
    return falls(a.edge) ? a.at.y > b.at.y : a.at.y < b.at.y;
  });
  std::vector<ArrangedEdge> parts;
  parts.reserve(edges.size() + cuts.size());
  const auto add = [&](const ArrangedEdge& e, uint32_t from, uint32_t to) {
    if (from < to) parts.push_back({from, to, e.forth, e.back, e.source, e.last});
    if (to < from) parts.push_back({to, from, e.back, e.forth, e.source, e.last});
  };
  size_t cut = 0;
  for (uint32_t i = 0; i < edges.size(); ++i) {
    uint32_t from = edges[i].left;
    for (; cut < cuts.size() && cuts[cut].edge == i; ++cut) {
      const auto to = uint32_t(std::ranges::lower_bound(points, cuts[cut].at) - points.begin());
      add(edges[i], from, to);
      from = to;
    }
    add(edges[i], from, edges[i].right);
  }
  edges = std::move(parts);
  joinEdges();
  return true;
}
