/*
 * Counts how many segment ends lie at each point, then walks from segment to segment wherever
 * exactly two meet. draw fills places_, ends_ and drawn_ before follow may use them.
 */
#include "fx/line_chains.h"

#include <bit>

#include "fx/edge_hash.h"

LineChains::End& LineChains::endAt(const Vec3f* points, size_t i) {
  // Probes from slot to slot, where 0 means free. The table has more than twice as many slots as
  // points, so a free one is always found: 6 points get 16.
  for (size_t slot = hashOfPoint(points[i]) >> 32;; ++slot) {
    uint32_t& first = places_[slot &= places_.size() - 1];
    if (first == 0) first = uint32_t(i + 1);
    if (points[first - 1] == points[i]) return ends_[first - 1];
  }
}

// Takes up all segments from a point on; the other point of a segment is i ^ 1.
void LineChains::follow(const Vec3f* points, size_t from) {
  line_.assign(1, points[from]);
  for (size_t i = from;;) {
    drawn_[i / 2] = true;
    i ^= 1;
    line_.push_back(points[i]);
    const End& end = endAt(points, i);
    if (end.count != 2) return;
    // Goes on with the other of the two points here. For segments AB and BC, B holds 2 and 3;
    // arriving at index 1 leads to index 2, and the line becomes A, B, C.
    i = (end.first == i + 1 ? end.last : end.first) - 1;
    if (drawn_[i / 2]) return;
  }
}

void LineChains::draw(size_t count, const Vec3f* points, Draw draw) {
  count &= ~size_t(1);
  places_.assign(std::bit_ceil(2 * count + 2), 0);
  ends_.assign(count, {});
  drawn_.assign(count / 2, false);
  for (size_t i = 0; i < count; ++i) {
    // A NaN does not even equal itself, so endAt would never return for it.
    if (!isFinite(points[i & ~size_t(1)]) || !isFinite(points[i | 1]) || points[i] == points[i ^ 1]) {
      drawn_[i / 2] = true;
      continue;
    }
    End& end = endAt(points, i);
    (end.count++ ? end.last : end.first) = uint32_t(i + 1);
  }
  // Lines that start at a free end or a junction come first; what is left after them can only be
  // closed loops.
  for (const bool loops : {false, true})
    for (size_t i = 0; i < count; ++i) {
      if (drawn_[i / 2] || (!loops && endAt(points, i).count == 2)) continue;
      follow(points, i);
      draw(line_.size(), line_.data(), loops);
    }
}
