#include "fx/drawn_edges.h"

#include <algorithm>
#include <bit>

void DrawnEdges::begin(size_t count, const Vec3f* points) {
  points_ = points;
  edges_.clear();
  heads_.assign(count, 0);
  places_.resize(count);
  slots_.assign(std::bit_ceil(2 * count), 0);
  for (size_t i = 0; i < count; ++i) {
    size_t slot = hashOfPoint(points[i]) >> 32;
    for (;; ++slot) {
      uint32_t& first = slots_[slot &= slots_.size() - 1];
      if (first == 0) first = uint32_t(i + 1);
      places_[i] = first - 1;
      if (places_[i] == i || points[places_[i]] == points[i]) break;
    }
  }
}

DrawnEdges::Edge* DrawnEdges::find(size_t a, size_t b) {
  const auto [low, high] = std::minmax(places_[a], places_[b]);
  for (uint32_t e = heads_[low]; e != 0; e = edges_[e - 1].next)
    if (edges_[e - 1].end == high) return &edges_[e - 1];
  return nullptr;
}

void DrawnEdges::add(size_t a, size_t b) {
  if (find(a, b)) return;
  const auto [low, high] = std::minmax(places_[a], places_[b]);
  edges_.push_back({high, heads_[low]});
  heads_[low] = uint32_t(edges_.size());
}

void DrawnEdges::face(const size_t* vertices, size_t corners, bool perspective) {
  for (size_t k = 0; k < corners; ++k) {
    const size_t a = vertices[k], b = vertices[(k + 1) % corners];
    Edge* edge = find(a, b);
    if (!edge) continue;
    // A quad is two triangles that share the diagonal from its first corner.
    const Vec3f &p = points_[a], &q = points_[b],
                &third = points_[vertices[corners == 3 ? (k + 2) % 3
                                          : k % 3 == 0 ? 2
                                                       : 0]];
    const float facing = faceFacing(p, q, third, perspective).value_or(0);
    edge->front |= facing > 0, edge->back |= facing < 0;
  }
}

const DrawnEdges::Edge* DrawnEdges::take(size_t a, size_t b) {
  Edge* edge = find(a, b);
  if (!edge || edge->taken) return nullptr;
  edge->taken = true;
  return edge;
}
