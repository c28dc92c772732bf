#include "kernel/regions/triangulator.h"

#include <algorithm>
#include <cmath>
#include <utility>

void Triangulator::point(double x, double y, uint32_t index) {
  const Vec2d at{x, y};
  if (vertices_.size() > (ringEnds_.empty() ? 0 : ringEnds_.back())) {
    const Vec2d step = at - vertices_.back().at;
    if (dot(step, step) < tolerance2_) return;
  }
  vertices_.push_back({at, index});
}

void Triangulator::closeRing() {
  const size_t start = ringEnds_.empty() ? 0 : ringEnds_.back();
  while (vertices_.size() > start + 1) {
    const Vec2d step = vertices_.back().at - vertices_[start].at;
    if (!(dot(step, step) < tolerance2_)) break;
    vertices_.pop_back();
  }
  if (vertices_.size() < start + 3)
    vertices_.resize(start);
  else
    ringEnds_.push_back(uint32_t(vertices_.size()));
}

// Puts the vertices on a grid so fine that nothing is lost, sorts them and joins those in one place.
void Triangulator::placePoints() {
  Vec2d low = vertices_[0].at, high = low;
  for (const Vertex& v : vertices_)
    for (size_t k = 0; k < 2; ++k) low[k] = std::min(low[k], v.at[k]), high[k] = std::max(high[k], v.at[k]);
  const double size = std::max(high.x - low.x, high.y - low.y);
  points_.clear(), names_.clear(), edges_.clear();
  if (!(size > 0) || !std::isfinite(size)) return;
  const double scale = std::ldexp(1, 28 - std::ilogb(size));

  std::vector<std::pair<GridPoint, uint32_t>> sorted(vertices_.size());
  for (uint32_t i = 0; i < vertices_.size(); ++i) {
    const Vec2d at = (vertices_[i].at - low) * scale;
    sorted[i] = {{int32_t(std::llround(at.x)), int32_t(std::llround(at.y))}, i};
  }
  std::ranges::sort(sorted);
  std::vector<uint32_t> places(vertices_.size());
  for (const auto& [at, i] : sorted) {
    if (points_.empty() || points_.back() != at) points_.push_back(at), names_.push_back(vertices_[i].index);
    places[i] = uint32_t(points_.size()) - 1;
  }

  // Edges by their left ends.
  std::vector<uint32_t> firsts(points_.size() + 1);
  const auto eachEdge = [&](auto&& f) {
    for (uint32_t ring = 0, start = 0; ring < ringEnds_.size(); start = ringEnds_[ring++])
      for (uint32_t i = start, before = ringEnds_[ring] - 1; i < ringEnds_[ring]; before = i++)
        if (places[before] != places[i]) f(std::min(places[before], places[i]), std::max(places[before], places[i]));
  };
  eachEdge([&](uint32_t left, uint32_t) { ++firsts[left + 1]; });
  for (size_t i = 1; i < firsts.size(); ++i) firsts[i] += firsts[i - 1];
  edges_.resize(firsts.back());
  eachEdge([&](uint32_t left, uint32_t right) { edges_[firsts[left]++] = {left, right}; });
}

void Triangulator::triangle(uint32_t a, uint32_t b, uint32_t c) {
  if (turn(points_[a], points_[b], points_[c]) <= 0) return;
  for (const uint32_t p : {a, b, c}) indices_->push_back(names_[p]);
}

Triangulator::Chain Triangulator::startChain(uint32_t point) {
  links_.push_back({point, SweepLine::none});
  return {uint32_t(links_.size()) - 1};
}

// Cuts off what the point can see of the chain; the point becomes its last one.
void Triangulator::extend(Chain& chain, uint32_t point, bool upper) {
  const uint32_t last = chain.last;
  if (links_[last].before == SweepLine::none) chain.upper = upper;
  if (chain.upper != upper) {
    finish(chain, point);
    links_.push_back({links_[last].point, SweepLine::none});
    chain = {uint32_t(links_.size()) - 1, upper};
  } else {
    for (uint32_t before; (before = links_[chain.last].before) != SweepLine::none; chain.last = before) {
      const uint32_t a = links_[before].point, b = links_[chain.last].point;
      const int64_t bend = turn(points_[a], points_[b], points_[point]);
      if (upper ? bend >= 0 : bend <= 0) break;
      upper ? triangle(a, point, b) : triangle(a, b, point);
    }
  }
  links_.push_back({point, chain.last});
  chain.last = uint32_t(links_.size()) - 1;
}

// The point lies across from the whole chain.
void Triangulator::finish(Chain chain, uint32_t point) {
  for (uint32_t i = chain.last, before; (before = links_[i].before) != SweepLine::none; i = before) {
    const uint32_t a = links_[before].point, b = links_[i].point;
    chain.upper ? triangle(a, point, b) : triangle(a, b, point);
  }
}

// The point lies on one side of the gap.
void Triangulator::touch(Gap& gap, uint32_t point, bool upper) {
  if (gap.split) {
    finish(upper ? gap.upper : gap.lower, point);
    if (!upper) gap.lower = gap.upper;
    gap.split = false;
  }
  extend(gap.lower, point, upper);
}

// The point lies between the sides of the gap, where new edges begin.
void Triangulator::divide(const Gap& gap, uint32_t point, Chain& lower, Chain& upper) {
  if (gap.split)
    lower = gap.lower, upper = gap.upper;
  else
    (gap.lower.upper ? lower : upper) = gap.lower,
                               (gap.lower.upper ? upper : lower) = startChain(links_[gap.lower.last].point);
  extend(lower, point, true);
  extend(upper, point, false);
}

void Triangulator::passPoint(uint32_t point, uint32_t below, std::span<const uint32_t> ended,
                             std::span<const uint32_t> begun) {
  Gap under = below == SweepLine::none ? Gap{} : gaps_[below], over = under;
  if (!ended.empty()) {
    over = gaps_[ended.back()];
    if (under.inside) touch(under, point, true);
    if (over.inside) touch(over, point, false);
    for (const uint32_t e : ended.first(ended.size() - 1))
      if (gaps_[e].inside) {
        finish(gaps_[e].lower, point);
        if (gaps_[e].split) finish(gaps_[e].upper, point);
      }
    if (begun.empty() && under.inside && over.inside) under.split = true, under.upper = over.lower;
  } else if (under.inside && !begun.empty()) {
    Chain lower, upper;
    divide(under, point, lower, upper);
    under = {true, false, lower, {}}, over = {true, false, upper, {}};
  }
  if (below != SweepLine::none) gaps_[below] = under;
  bool inside = under.inside;
  for (const uint32_t e : begun) {
    inside = !inside;
    if (e == begun.back())
      gaps_[e] = over;
    else
      gaps_[e] = {inside, false, inside ? startChain(point) : Chain{}, {}};
  }
}

size_t Triangulator::triangulate(std::vector<uint32_t>& indices) {
  const size_t start = indices.size();
  covered_ = true;
  if (!vertices_.empty()) placePoints();
  indices_ = &indices;
  gaps_.assign(edges_.size(), {}), links_.clear();
  links_.reserve(2 * points_.size());
  covered_ = SweepLine(true).run(points_, edges_, [this](auto... a) { passPoint(a...); });
  if (!covered_) indices.resize(start);
  vertices_.clear(), ringEnds_.clear();
  return (indices.size() - start) / 3;
}
