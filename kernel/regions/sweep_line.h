// A vertical line that passes over a drawing of straight edges from left to right, and knows the edges that it crosses
// from bottom to top. All decisions are exact.
#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

// Coordinates up to 2^30, so that areas fit 64 bits. Points are ordered by x, then by y.
struct GridPoint {
  int32_t x = 0, y = 0;
  auto operator<=>(const GridPoint&) const = default;
};

// Twice the area of a triangle: positive when it turns left.
inline int64_t turn(GridPoint a, GridPoint b, GridPoint c) {
  return (int64_t(b.x) - a.x) * (int64_t(c.y) - a.y) - (int64_t(b.y) - a.y) * (int64_t(c.x) - a.x);
}

// By the places of its ends in the order of points.
struct SweepEdge {
  uint32_t left, right;
};

// Edges in blocks, so that one of a million is found and replaced in little time.
class EdgeStack {
 public:
  struct Place {
    size_t block = 0, offset = 0;
  };

  bool empty() const { return blocks_.empty(); }
  // Behind all edges for which `below` holds.
  template <class Below>
  Place find(Below&& below) const {
    const auto block = std::partition_point(blocks_.begin(), blocks_.end(), [&](const auto& b) { return below(b[0]); });
    if (block == blocks_.begin()) return {};
    const std::vector<uint32_t>& edges = block[-1];
    return {size_t(block - blocks_.begin()) - 1,
            size_t(std::partition_point(edges.begin() + 1, edges.end(), below) - edges.begin())};
  }
  // Calls f with the edges from a place upwards until it says no.
  template <class F>
  void climb(Place at, F&& f) const {
    for (; at.block < blocks_.size(); ++at.block, at.offset = 0)
      for (; at.offset < blocks_[at.block].size(); ++at.offset)
        if (!f(blocks_[at.block][at.offset])) return;
  }
  const uint32_t* before(Place at) const { return at.offset ? &blocks_[at.block][at.offset - 1] : nullptr; }
  void replace(Place at, size_t removed, std::span<const uint32_t> added);

 private:
  static constexpr size_t blockSize = 512;
  std::vector<std::vector<uint32_t>> blocks_;  // none is empty
};

// Points in order, each once; edges in the order of their left ends. Calls event(point, below, ended, begun) at each
// point: the edge under it or `none`, and the edges that end and begin there from bottom to top. One that passes
// through the point does both. False when edges cross: then what was told so far means nothing.
class SweepLine {
 public:
  static constexpr uint32_t none = std::numeric_limits<uint32_t>::max();

  explicit SweepLine(bool mayPass) : mayPass_(mayPass) {}

  template <class Event>
  bool run(std::span<const GridPoint> points, std::span<const SweepEdge> edges, Event&& event) {
    size_t next = 0;
    for (uint32_t p = 0; p < points.size(); ++p) {
      const auto side = [&](uint32_t e) { return turn(points[edges[e].left], points[edges[e].right], points[p]); };
      ended_.clear(), begun_.clear();
      const EdgeStack::Place place = active_.find([&](uint32_t e) { return side(e) > 0; });
      const uint32_t* below = active_.before(place);
      bool inOrder = !below || side(*below) > 0;
      active_.climb(place, [&](uint32_t e) {
        const int64_t s = side(e);
        if (s) return inOrder = inOrder && s < 0, false;
        ended_.push_back(e);
        if (edges[e].right != p) begun_.push_back(e);
        return true;
      });
      const bool isFree = ended_.size() <= begun_.size() && (next == edges.size() || edges[next].left != p);
      if (!inOrder || (begun_.size() > size_t(isFree) && !mayPass_)) return false;
      if (isFree && !begun_.empty()) continue;  // a point without edges of its own, on another one
      for (; next < edges.size() && edges[next].left == p; ++next) begun_.push_back(uint32_t(next));
      if (begun_.size() > 1)
        std::ranges::sort(begun_, [&](uint32_t a, uint32_t b) {
          return turn(points[p], points[edges[a].right], points[edges[b].right]) > 0;
        });
      const uint32_t under = below ? *below : none;
      active_.replace(place, ended_.size(), begun_);
      event(p, under, std::span<const uint32_t>(ended_), std::span<const uint32_t>(begun_));
    }
    return active_.empty();
  }

 private:
  const bool mayPass_;
  EdgeStack active_;
  std::vector<uint32_t> ended_, begun_;
};
