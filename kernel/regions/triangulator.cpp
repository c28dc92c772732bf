#include "kernel/regions/triangulator.h"

#include <algorithm>

namespace {

double area(Vec2d a, Vec2d b, Vec2d c) { return cross(b - a, c - a); }

}  // namespace

void Triangulator::point(float x, float y, uint32_t index) {
  const Vec2d at{x, y};
  if (!ring_.empty()) {
    const Vec2d step = at - ring_.back().at;
    if (dot(step, step) < tolerance2_) return;
  }
  ring_.push_back({at, index, 0, 0, false});
}

void Triangulator::closeRing() {
  while (ring_.size() > 1) {
    const Vec2d step = ring_.back().at - ring_.front().at;
    if (!(dot(step, step) < tolerance2_)) break;
    ring_.pop_back();
  }
  const auto n = uint32_t(ring_.size());
  for (uint32_t i = 0; i < n; ++i) ring_[i].previous = (i + n - 1) % n, ring_[i].next = (i + 1) % n;
}

double Triangulator::turn(const Vertex& v) const { return area(ring_[v.previous].at, v.at, ring_[v.next].at); }

// Convex, and no other corner of the ring lies in its triangle.
bool Triangulator::isEar(uint32_t i) const {
  const Vertex& v = ring_[i];
  if (!(turn(v) > 0)) return false;
  const Vec2d a = ring_[v.previous].at, b = v.at, c = ring_[v.next].at;
  const auto [left, right] = std::minmax({a.x, b.x, c.x});
  const auto [low, high] = std::minmax({a.y, b.y, c.y});
  for (const uint32_t k : reflex_) {
    const Vec2d p = ring_[k].at;
    if (p.x < left || p.x > right || p.y < low || p.y > high || p == a || p == b || p == c) continue;
    if (area(a, b, p) >= 0 && area(b, c, p) >= 0 && area(c, a, p) >= 0) return false;
  }
  return true;
}

// Takes a vertex out of the ring and returns the one before it.
uint32_t Triangulator::removeVertex(uint32_t i) {
  const uint32_t previous = ring_[i].previous, next = ring_[i].next;
  ring_[previous].next = next, ring_[next].previous = previous;
  const auto update = [this](uint32_t k, bool gone) {
    Vertex& v = ring_[k];
    if (v.reflex && (gone || turn(v) > 0)) v.reflex = false, std::erase(reflex_, k);
  };
  update(i, true), update(previous, false), update(next, false);
  return previous;
}

size_t Triangulator::triangulate(std::vector<uint16_t>& indices) {
  const size_t start = indices.size();
  reflex_.clear();
  size_t left = ring_.size();
  if (left < 3) return 0;
  for (uint32_t i = 0; i < left; ++i)
    if ((ring_[i].reflex = !(turn(ring_[i]) > 0))) reflex_.push_back(i);

  // A vertex on a straight line goes only when no ear is left, so that it stays a corner of some triangle.
  uint32_t i = 0;
  for (size_t tried = 0; left > 2;) {
    const Vertex& v = ring_[i];
    const bool straight = tried >= left && turn(v) == 0;
    if (straight || isEar(i)) {
      if (!straight)
        for (const uint32_t k : {v.previous, i, v.next}) indices.push_back(uint16_t(ring_[k].index));
      // Going on two vertices further makes fans into strips of better shaped triangles.
      i = ring_[ring_[removeVertex(i)].next].next;
      --left, tried = 0;
    } else if (++tried > 2 * left) {
      indices.resize(start);
      break;
    } else {
      i = v.next;
    }
  }
  ring_.clear();
  return (indices.size() - start) / 3;
}
