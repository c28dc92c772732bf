#include "base/line_chains.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/edge_hash.h"

uint32_t LineChains::firstAt(const Vec3f* points, size_t i) {
  for (size_t slot = hashOfPoint(points[i]) >> 32;; ++slot) {
    uint32_t& first = places_[slot &= places_.size() - 1];
    if (first == 0) first = uint32_t(i + 1);
    if (points[first - 1] == points[i]) return first - 1;
  }
}

// Of the segments that meet in a place, those that run on into each other.
void LineChains::joinStraight(const Vec3f* points, uint32_t first) {
  constexpr size_t most = 8;
  constexpr float bend = -0.64f;  // some 50 degrees
  uint32_t ends[most];
  Vec3f away[most];
  size_t n = 0;
  for (uint32_t i = first; i != none; i = next_[i]) {
    if (n == most) return;
    ends[n] = i;
    away[n++] = normalized(points[i ^ 1] - points[i]);
  }
  while (n >= 2) {
    size_t a = 0, b = 0;
    float straightest = bend;
    for (size_t i = 1; i < n; ++i)
      for (size_t k = 0; k < i; ++k)
        if (const float d = dot(away[i], away[k]); d < straightest) straightest = d, a = i, b = k;
    if (a == b) return;
    join(ends[a], ends[b]);
    for (const size_t joined : {a, b}) --n, ends[joined] = ends[n], away[joined] = away[n];
  }
}

// Takes up all segments from a point on; the other point of a segment is i ^ 1.
void LineChains::follow(const Vec3f* points, size_t from) {
  line_.assign(1, points[from]);
  starts_.clear();
  for (size_t i = from;;) {
    drawn_[i / 2] = true;
    starts_.push_back(i);
    i ^= 1;
    line_.push_back(points[i]);
    i = partners_[i];
    if (i == none || drawn_[i / 2]) return;
  }
}

// Turns the line that was taken up.
void LineChains::beginLeft(bool closed) {
  // Aslant: most lines run straight up or across, where rounding must not decide.
  const auto isBefore = [](const Vec3f& a, const Vec3f& b) { return a.x + 0.3f * a.y < b.x + 0.3f * b.y; };
  if (closed) {
    line_.pop_back();
    const auto first = std::ranges::min_element(line_, isBefore) - line_.begin();
    std::ranges::rotate(line_, line_.begin() + first);
    std::ranges::rotate(starts_, starts_.begin() + first);
    line_.push_back(line_[0]);
  }
  const Vec3f &first = line_[0], &second = line_[1], &last = line_.back(), &before = line_[line_.size() - 2];
  if (closed ? cross(second - first, before - first).z >= 0 : !isBefore(last, first)) return;
  std::ranges::reverse(line_), std::ranges::reverse(starts_);
  for (size_t& start : starts_) start ^= 1;
}

void LineChains::draw(size_t count, const Vec3f* points, Crossings crossings, Start start, Draw draw) {
  count &= ~size_t(1);
  places_.assign(std::bit_ceil(2 * count + 2), 0);
  next_.assign(count, none);
  partners_.assign(count, none);
  meetings_.clear();
  drawn_.assign(count / 2, false);
  for (size_t i = 0; i < count; ++i) {
    if (!isFinite(points[i & ~size_t(1)]) || !isFinite(points[i | 1]) || points[i] == points[i ^ 1]) {
      drawn_[i / 2] = true;
      continue;
    }
    const uint32_t first = firstAt(points, i);
    if (first == i) continue;
    if (next_[first] == none) meetings_.push_back(first);
    next_[i] = std::exchange(next_[first], uint32_t(i));
  }
  for (const uint32_t first : meetings_)
    if (const uint32_t second = next_[first]; next_[second] == none)
      join(first, second);
    else if (crossings == Crossings::RunOn)
      joinStraight(points, first);
  for (const bool loops : {false, true})
    for (size_t i = 0; i < count; ++i) {
      if (drawn_[i / 2] || (!loops && partners_[i] != none)) continue;
      follow(points, i);
      if (start == Start::Left) beginLeft(loops);
      draw(line_.size(), line_.data(), loops);
    }
}
