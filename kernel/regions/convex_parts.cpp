#include "kernel/regions/convex_parts.h"

#include <algorithm>
#include <numeric>
#include <tuple>

namespace {

class Joiner {
 public:
  explicit Joiner(const BuiltRegion& region) : region_(region), parts_(region.triangles.size() / 3) {
    for (size_t t = 0; t < parts_.size(); ++t) {
      const uint32_t* const corners = &region.triangles[3 * t];
      if (isRoundedAway(corners)) continue;
      for (size_t k = 0; k < 3; ++k) {
        const uint32_t a = corners[k], b = corners[(k + 1) % 3];
        const bool isOutline = region.outline[t] >> k & 1;
        parts_[t].corners.push_back({a, isOutline});
        if (!isOutline) sides_.push_back({std::min(a, b), std::max(a, b), uint32_t(t)});
      }
    }
    std::ranges::sort(sides_, {}, [](const Side& s) { return std::tie(s.low, s.high, s.triangle); });
    owner_.resize(parts_.size());
    std::iota(owner_.begin(), owner_.end(), 0u);
  }

  std::vector<ConvexPart> run() {
    for (size_t i = 1; i < sides_.size(); ++i)
      if (sides_[i - 1].low == sides_[i].low && sides_[i - 1].high == sides_[i].high)
        join(ownerOf(sides_[i - 1].triangle), ownerOf(sides_[i].triangle), sides_[i]);
    std::erase_if(parts_, [](const ConvexPart& part) { return part.corners.empty(); });
    return std::move(parts_);
  }

 private:
  struct Side {
    uint32_t low, high, triangle;
  };
  using Corners = std::vector<ConvexPart::Corner>;

  uint32_t ownerOf(uint32_t triangle) {
    while (owner_[triangle] != triangle) triangle = owner_[triangle] = owner_[owner_[triangle]];
    return triangle;
  }
  // Or goes straight on, but not back.
  bool turnsLeft(uint32_t a, uint32_t b, uint32_t c) const {
    const Vec3d p = to<double>(region_.points[a]), q = to<double>(region_.points[b]), r = to<double>(region_.points[c]);
    const double turn = cross(q - p, r - q).z;
    return turn > 0 || (turn == 0 && dot(q - p, r - q) > 0);
  }
  // Between outlines that nearly touch a triangle may have no width any more, or be turned over.
  bool isRoundedAway(const uint32_t* c) const {
    return !turnsLeft(c[0], c[1], c[2]) || !turnsLeft(c[1], c[2], c[0]) || !turnsLeft(c[2], c[0], c[1]);
  }
  // Over the side that both have, if what comes of it is convex.
  void join(uint32_t first, uint32_t second, const Side& side) {
    if (first == second) return;
    Corners &a = parts_[first].corners, &b = parts_[second].corners;
    const auto find = [&](const Corners& of) {
      for (size_t i = 0; i < of.size(); ++i) {
        const uint32_t from = of[i].point, to = of[(i + 1) % of.size()].point;
        if (std::min(from, to) == side.low && std::max(from, to) == side.high) return i;
      }
      return of.size();
    };
    const size_t i = find(a), j = find(b), n = a.size(), m = b.size();
    if (i == n || j == m || a[i].point == b[j].point) return;
    // The side leads from a[i] to a[i + 1], and back from b[j] to b[j + 1].
    if (!turnsLeft(a[(i + n - 1) % n].point, a[i].point, b[(j + 2) % m].point) ||
        !turnsLeft(b[(j + m - 1) % m].point, b[j].point, a[(i + 2) % n].point))
      return;
    Corners joined;
    for (size_t k = 1; k < n; ++k) joined.push_back(a[(i + k) % n]);
    for (size_t k = 1; k < m; ++k) joined.push_back(b[(j + k) % m]);
    a = std::move(joined), b.clear();
    owner_[second] = first;
  }

  const BuiltRegion& region_;
  std::vector<ConvexPart> parts_;
  std::vector<Side> sides_;  // that two triangles share
  std::vector<uint32_t> owner_;
};

}  // namespace

std::vector<ConvexPart> convexParts(const BuiltRegion& region) { return Joiner(region).run(); }
