#include "kernel/regions/arrangement.h"

#include <cmath>
#include <numeric>
#include <utility>

#include "kernel/regions/piece_tree.h"

namespace {

// The whole number next to length * part / whole, where part < whole; the greater of two. Doubles come within one of
// it, and what is left over tells: it fits one word, so the upper words of the products need not be known.
int64_t nearestShare(int64_t length, uint64_t part, uint64_t whole) {
  const auto about = int64_t(double(length) * (double(part) / double(whole)));
  const auto rest = int64_t(uint64_t(length) * part - uint64_t(about) * whole);
  return about + (rest > int64_t((whole - 1) / 2)) - (rest < -int64_t(whole / 2));
}

bool liesBetween(GridPoint a, GridPoint b, GridPoint p) {
  return GridBox{{std::min(a.x, b.x), std::min(a.y, b.y)}, {std::max(a.x, b.x), std::max(a.y, b.y)}}.contains(p);
}

// Whether a point may have lain on an edge before both were rounded: it and the ends moved by up to half a square.
bool holds(GridPoint a, GridPoint b, GridPoint p, int64_t side) {
  return std::abs(side) <= std::abs(int64_t(b.x) - a.x) + std::abs(int64_t(b.y) - a.y) && liesBetween(a, b, p);
}

// Whether an edge passes the unit square around a point; its left and lower sides belong to it.
bool passes(GridPoint a, GridPoint b, GridPoint p, int64_t side) {
  const int64_t dx = int64_t(b.x) - a.x, dy = int64_t(b.y) - a.y, reach = std::abs(dx) + std::abs(dy);
  if (2 * std::abs(side) > reach || !liesBetween(a, b, p)) return false;
  if (2 * std::abs(side) < reach) return true;
  // Through a corner: the lower left one.
  return (dx > 0) != (dy > 0) && (side > 0) == (dx > 0);
}

// Few edges may cross each other often, many only now and then.
size_t mostCuts(size_t edges) { return (size_t(1) << 19) + 2 * edges + 6 * std::min(edges, size_t(1) << 17); }

// Where edges must be cut.
class Cutter {
 public:
  // The points of the arrangement have the first numbers, crossings those behind them.
  struct Cut {
    uint32_t edge, point;
  };
  std::vector<Cut> cuts;
  std::vector<GridPoint> crossings;  // each once

  Cutter(const std::vector<GridPoint>& points, const std::vector<ArrangedEdge>& edges, bool asGiven, size_t most)
      : points_(points), edges_(edges), asGiven_(asGiven), most_(most) {}

  // False when there would be too many.
  bool run() {
    if (edges_.empty()) return true;
    sides_.reserve(edges_.size());
    for (const ArrangedEdge& e : edges_) sides_.push_back({points_[e.left], points_[e.right]});
    GridBox all{points_.front(), points_.back()};
    for (const GridPoint p : points_) all.low.y = std::min(all.low.y, p.y), all.high.y = std::max(all.high.y, p.y);
    PieceTree([this](uint32_t e, const GridBox& box) { return touches(sides_[e].from, sides_[e].to, box); },
              [this](std::span<const uint32_t> items, const GridBox& box, bool last) {
                if (isFull()) return true;
                if (items.size() > 24 && !last) return false;
                const size_t first = crossings.size();
                findCrossings(items, box);
                if (crossings.size() > first && !isFull()) cutAtCrossings(items, first, box);
                return true;
              })
        .run(edges_.size(), all);
    return !isFull();
  }

 private:
  struct Side {
    GridPoint from, to;
  };

  bool isFull() const { return cuts.size() + 2 * crossings.size() > most_; }

  // In a box; all edges that come near it are among the items.
  void findCrossings(std::span<const uint32_t> items, const GridBox& box) {
    const auto first = ptrdiff_t(crossings.size());
    const auto unite = [&] {
      std::sort(crossings.begin() + first, crossings.end());
      crossings.erase(std::unique(crossings.begin() + first, crossings.end()), crossings.end());
    };
    size_t check = crossings.size() + 4096;
    for (size_t i = 0; i < items.size() && cuts.size() <= most_; ++i) {
      for (size_t k = i + 1; k < items.size(); ++k) meet(items[i], items[k], box);
      if (crossings.size() < check) continue;
      unite();  // hundreds of lines may cross in one place
      if (isFull()) return;
      check = 2 * crossings.size();
    }
    unite();
  }

  // Also the edges that pass the places where two others cross.
  void cutAtCrossings(std::span<const uint32_t> items, size_t first, const GridBox& box) {
    const auto n = uint32_t(items.size());
    const auto crossing = [&](uint32_t i) { return crossings[first + i - n]; };
    PieceTree(
        [&](uint32_t i, const GridBox& part) {
          return i < n ? touches(sides_[items[i]].from, sides_[items[i]].to, part) : part.contains(crossing(i));
        },
        [&](std::span<const uint32_t> found, const GridBox&, bool last) {
          if (found.front() >= n || found.back() < n || isFull()) return true;
          const size_t edges = size_t(std::ranges::lower_bound(found, n) - found.begin());
          if (edges * (found.size() - edges) > 1000 && !last) return false;
          for (const uint32_t i : found) {
            if (i >= n || isFull()) break;
            const auto [a, b] = sides_[items[i]];
            for (size_t k = edges; k < found.size(); ++k)
              if (const GridPoint p = crossing(found[k]); passes(a, b, p, turn(a, b, p)))
                cuts.push_back({items[i], uint32_t(points_.size() + first + found[k] - n)});
          }
          return true;
        })
        .run(n + crossings.size() - first, box);
  }

  void meet(uint32_t e, uint32_t f, const GridBox& box) {
    const auto [a, b] = sides_[e];
    const auto [c, d] = sides_[f];
    if (b.x < c.x || d.x < a.x || std::max(a.y, b.y) < std::min(c.y, d.y) || std::max(c.y, d.y) < std::min(a.y, b.y))
      return;
    const int64_t sideC = turn(a, b, c), sideD = turn(a, b, d), sideA = turn(c, d, a), sideB = turn(c, d, b);
    // An end that lies on the other edge is where they meet.
    bool joined = false;
    const auto pass = [&](uint32_t edge, uint32_t end, int64_t side) {
      const auto [from, to] = sides_[edge];
      const GridPoint p = points_[end];
      if (p == from || p == to || !(asGiven_ ? holds : passes)(from, to, p, side)) return;
      joined = true;
      if (box.contains(p)) cuts.push_back({edge, end});
    };
    pass(e, edges_[f].left, sideC), pass(e, edges_[f].right, sideD);
    pass(f, edges_[e].left, sideA), pass(f, edges_[e].right, sideB);
    const auto apart = [](int64_t s, int64_t t) { return (s < 0 && t > 0) || (s > 0 && t < 0); };
    if (joined || !apart(sideC, sideD) || !apart(sideA, sideB)) return;
    const uint64_t part = uint64_t(std::abs(sideA)), whole = part + uint64_t(std::abs(sideB));
    const GridPoint at{int32_t(a.x + nearestShare(int64_t(b.x) - a.x, part, whole)),
                       int32_t(a.y + nearestShare(int64_t(b.y) - a.y, part, whole))};
    if (box.contains(at)) crossings.push_back(at);
  }

  const std::vector<GridPoint>& points_;
  const std::vector<ArrangedEdge>& edges_;
  const bool asGiven_;  // but for their rounding; if they were moved as far again and again, there would be no end
  const size_t most_;
  std::vector<Side> sides_;  // of the edges
};

}  // namespace

void Arrangement::placePoints(std::span<const Vec2d> at, double reach, std::vector<uint32_t>& places) {
  struct Placed {
    GridPoint grid;
    uint32_t given;
  };
  const auto nearest = [](double v) {
    constexpr double most = 0x7FFFFF00;
    return int32_t(std::floor((v > -most ? std::min(v, most) : -most) + 0.5));  // also for what is not a number
  };
  std::vector<Placed> sorted(at.size());
  for (uint32_t i = 0; i < at.size(); ++i) sorted[i] = {{nearest(at[i].x), nearest(at[i].y)}, i};
  std::ranges::sort(
      sorted, [](const Placed& a, const Placed& b) { return a.grid != b.grid ? a.grid < b.grid : a.given < b.given; });

  // A square joins the point of a neighbour before it in the order, if that is no joined one itself.
  points.clear(), points.reserve(at.size()), places.resize(at.size());
  given.clear(), given.reserve(at.size());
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

void Arrangement::sortEdges(uint32_t ArrangedEdge::*end) {
  std::vector<uint32_t> next(points.size() + 1);
  for (const ArrangedEdge& e : edges) ++next[e.*end + 1];
  std::partial_sum(next.begin(), next.end(), next.begin());
  std::vector<ArrangedEdge> sorted(edges.size());
  for (const ArrangedEdge& e : edges) sorted[next[e.*end]++] = e;
  edges = std::move(sorted);
}

void Arrangement::joinEdges() {
  sortEdges(&ArrangedEdge::right), sortEdges(&ArrangedEdge::left);
  size_t kept = 0;
  for (const ArrangedEdge& e : edges)
    if (ArrangedEdge* const same = kept ? &edges[kept - 1] : nullptr;
        same && same->left == e.left && same->right == e.right)
      same->forth += e.forth, same->back += e.back, same->source = std::min(same->source, e.source),
                                                    same->last = std::max(same->last, e.last);
    else
      edges[kept++] = e;
  edges.resize(kept);
}

bool Arrangement::isTangled(size_t times) {
  joinEdges();
  return !Cutter(points, edges, true, mostCuts(times * edges.size()) / times).run();
}

bool Arrangement::resolve() {
  joinEdges();
  Cutter cutter(points, edges, std::exchange(asGiven_, false), mostCuts(edges.size()));
  if (!cutter.run()) return false;
  if (cutter.cuts.empty()) return true;
  const std::vector<uint32_t> places = addPoints(cutter.crossings);

  // The points that each edge passes.
  std::vector<uint32_t> ends(edges.size() + 1);
  for (const Cutter::Cut& cut : cutter.cuts) ++ends[cut.edge + 1];
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  std::vector<uint32_t> passed(cutter.cuts.size());
  for (const Cutter::Cut& cut : cutter.cuts) passed[ends[cut.edge]++] = places[cut.point];

  std::vector<ArrangedEdge> parts;
  parts.reserve(edges.size() + passed.size());
  auto next = passed.begin();
  for (uint32_t i = 0; i < edges.size(); ++i) {
    ArrangedEdge e = edges[i];
    e.left = places[e.left], e.right = places[e.right];
    const auto add = [&](uint32_t from, uint32_t to) {
      if (from < to) parts.push_back({from, to, e.forth, e.back, e.source, e.last});
      if (to < from) parts.push_back({to, from, e.back, e.forth, e.source, e.last});
    };
    // From column to column, and within a column upwards or downwards.
    const auto end = passed.begin() + ptrdiff_t(ends[i]);
    const bool falls = points[e.right].y < points[e.left].y;
    std::sort(next, end, [&](uint32_t a, uint32_t b) { return falls && points[a].x == points[b].x ? a > b : a < b; });
    uint32_t from = e.left;
    for (; next != end; from = *next++) add(from, *next);
    add(from, e.right);
  }
  edges = std::move(parts);
  joinEdges();
  return true;
}

std::vector<uint32_t> Arrangement::addPoints(const std::vector<GridPoint>& added) {
  const auto old = uint32_t(points.size());
  std::vector<std::pair<GridPoint, uint32_t>> order;
  order.reserve(added.size());
  for (const GridPoint p : added) order.push_back({p, uint32_t(old + order.size())});
  std::ranges::sort(order);

  std::vector<uint32_t> places(old + added.size()), allGiven;
  std::vector<GridPoint> all;
  all.reserve(places.size()), allGiven.reserve(places.size());
  const auto place = [&](GridPoint p, uint32_t number) {
    if (all.empty() || all.back() != p)
      all.push_back(p), allGiven.push_back(number < old ? given[number] : SweepLine::none);
    places[number] = uint32_t(all.size() - 1);
  };
  uint32_t next = 0;
  for (const auto& [at, number] : order) {
    for (; next < old && points[next] <= at; ++next) place(points[next], next);
    place(at, number);
  }
  for (; next < old; ++next) place(points[next], next);
  points = std::move(all), given = std::move(allGiven);
  return places;
}
