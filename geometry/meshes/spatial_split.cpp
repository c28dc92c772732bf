#include "geometry/meshes/spatial_split.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/batch_limits.h"
#include "geometry/meshes/index_hash.h"

namespace {

// Triangles that are chained through `next`.
struct Chain {
  uint32_t first = PartTriangle::None, last = PartTriangle::None;
  size_t count = 0;
};

// Three planes through a point; the sides of a point are those of its coordinates in the frame.
struct Frame {
  Vec3d centre;
  Mat3d axes;
};

// How the edges of a chain lie to the planes of a frame.
struct Tally {
  size_t edges = 0, below[3] = {}, above[3] = {};
  Vec3d across[3];  // sums of the edges that a plane cuts, all in the direction of its axis

  bool hasBalancedAxis() const {
    for (size_t k = 0; k < 3; ++k)
      if (4 * below[k] > edges && 4 * above[k] > edges) return true;
    return false;
  }
  size_t bestAxis() const {
    size_t best = 0;
    for (size_t k = 1; k < 3; ++k)
      if (below[k] * above[k] > below[best] * above[best]) best = k;
    return best;
  }
};

class MeshSplitter {
 public:
  MeshSplitter(const MeshTriangles& corners, const std::pmr::vector<Vec3d>& positions, MeshParts& parts)
      : corners_(corners), positions_(positions), parts_(parts) {}

  // Below and above a plane, or in two halves where no plane parts the triangles.
  std::pair<Chain, Chain> split(const Chain& chain) {
    Frame frame{centreOf(chain), {}};
    Tally tally = tallyOf(chain, frame);
    if (!tally.hasBalancedAxis()) {
      frame.axes = along(tally.across);
      tally = tallyOf(chain, frame);
    }
    const size_t axis = tally.bestAxis();
    std::pair<Chain, Chain> sides;
    const auto put = [&](uint32_t t, double low, double high) {
      append(low < 0 && high <= -low ? sides.first : sides.second, t);
    };
    for (uint32_t t = chain.first; t != PartTriangle::None;) {
      const PartTriangle triangle = parts_.triangles[t];
      double height[3], low = 0, high = 0;
      for (size_t k = 0; k < cornerCount(triangle); ++k) {
        height[k] = dot(frame.axes[axis], at(triangle.corners[k]) - frame.centre);
        low = std::min(low, height[k]), high = std::max(high, height[k]);
      }
      if (low < 0 && high > 0 && triangle.middle == PartTriangle::None) {
        const auto middle = uint32_t(parts_.cut.size());
        parts_.cut.push_back(triangle.corners[0]);
        for (size_t k = 0; k < 3; ++k) {
          const size_t next = (k + 1) % 3;
          const uint32_t piece = k == 0 ? t : uint32_t(parts_.triangles.size());
          if (k > 0) parts_.triangles.emplace_back();
          parts_.triangles[piece] = {{triangle.corners[k], triangle.corners[next], 0}, middle};
          put(piece, std::min({height[k], height[next], 0.0}), std::max({height[k], height[next], 0.0}));
        }
      } else {
        put(t, low, high);
      }
      t = triangle.next;
    }
    return sides.first.count && sides.second.count ? sides : halves(sides.first.count ? sides.first : sides.second);
  }

 private:
  static size_t cornerCount(const PartTriangle& t) { return t.middle == PartTriangle::None ? 3 : 2; }
  const Vec3d& at(uint32_t corner) const { return positions_[corners_[corner].position]; }

  // Some thousand triangles tell where to cut.
  template <class Visit>
  void forSample(const Chain& chain, Visit visit) const {
    const size_t step = 1 + chain.count / 8192;
    size_t i = 0;
    for (uint32_t t = chain.first; t != PartTriangle::None; t = parts_.triangles[t].next)
      if (i++ % step == 0) visit(parts_.triangles[t]);
  }

  void append(Chain& chain, uint32_t t) {
    (chain.count++ ? parts_.triangles[chain.last].next : chain.first) = t;
    chain.last = t;
    parts_.triangles[t].next = PartTriangle::None;
  }

  std::pair<Chain, Chain> halves(const Chain& chain) {
    Chain front{chain.first, chain.first, chain.count / 2};
    for (size_t i = 1; i < front.count; ++i) front.last = parts_.triangles[front.last].next;
    const uint32_t rest = std::exchange(parts_.triangles[front.last].next, PartTriangle::None);
    return {front, {rest, chain.last, chain.count - front.count}};
  }

  Vec3d centreOf(const Chain& chain) const {
    Vec3d sum;
    size_t n = 0;
    forSample(chain, [&](const PartTriangle& t) {
      for (size_t k = 0; k < cornerCount(t); ++k, ++n) sum += at(t.corners[k]);
    });
    return sum * (1 / double(n));
  }

  Tally tallyOf(const Chain& chain, const Frame& frame) const {
    Tally tally;
    forSample(chain, [&](const PartTriangle& t) {
      const size_t n = cornerCount(t);
      Vec3d p[3], seen[3];
      for (size_t k = 0; k < n; ++k) p[k] = at(t.corners[k]) - frame.centre, seen[k] = frame.axes * p[k];
      for (size_t k = 0; k < (n == 3 ? 3 : 1); ++k) {
        const size_t next = (k + 1) % n;
        ++tally.edges;
        for (size_t axis = 0; axis < 3; ++axis) {
          const double a = seen[k][axis], b = seen[next][axis];
          tally.below[axis] += a < 0 && b < 0;
          tally.above[axis] += a > 0 && b > 0;
          if (a < 0 && b > 0) tally.across[axis] += p[next] - p[k];
          if (a > 0 && b < 0) tally.across[axis] += p[k] - p[next];
        }
      }
    });
    return tally;
  }

  // A frame whose first axis is the direction in which most of the cut edges run.
  static Mat3d along(const Vec3d (&across)[3]) {
    size_t main = 0;
    for (size_t k = 1; k < 3; ++k)
      if (across[k][k] > across[main][main]) main = k;
    const Vec3d d = normalized(across[main]);
    Mat3d axes;
    std::swap(axes[0], axes[main]);
    axes[0] = d;
    for (size_t k = 1; k < 3; ++k) axes[k] = normalized(axes[k] - d * dot(axes[k], d));
    return axes;
  }

  const MeshTriangles& corners_;
  const std::pmr::vector<Vec3d>& positions_;
  MeshParts& parts_;
};

}  // namespace

MeshParts splitMesh(const MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions, size_t limit) {
  std::pmr::memory_resource* memory = triangles.get_allocator().resource();
  MeshParts parts{std::pmr::vector<PartTriangle>(memory), std::pmr::vector<uint32_t>(memory),
                  std::pmr::vector<uint32_t>(memory)};
  const auto n = uint32_t(triangles.size() / 3);
  parts.triangles.reserve(n + n / 4);
  for (uint32_t t = 0; t < n; ++t)
    parts.triangles.push_back(
        {{3 * t, 3 * t + 1, 3 * t + 2}, PartTriangle::None, t + 1 < n ? t + 1 : PartTriangle::None});

  MeshSplitter splitter(triangles, positions, parts);
  std::pmr::vector<Chain> waiting({{0, n - 1, n}}, memory);
  while (!waiting.empty()) {
    const Chain chain = waiting.back();
    waiting.pop_back();
    if (3 * chain.count < limit) {
      parts.first.push_back(chain.first);
      continue;
    }
    const auto [below, above] = splitter.split(chain);
    waiting.push_back(above);
    waiting.push_back(below);
  }
  return parts;
}

void splitTriangleList(std::span<const int32_t> indices, const Vec3d* positions, std::pmr::memory_resource* memory,
                       FunctionRef<void(std::span<const uint32_t> cell)> take) {
  struct Cell {
    Vec3d low, high;
    size_t begin, end;
    int failures = 0;  // of halving the box
  };
  const auto corner = [&](uint32_t t, size_t k) -> const Vec3d& { return positions[indices[3 * t + k] - 1]; };
  std::pmr::vector<uint32_t> order(indices.size() / 3, memory), above(memory);
  std::iota(order.begin(), order.end(), 0u);
  IndexHash seen(memory);
  const auto fits = [&](const Cell& cell) {
    const size_t n = cell.end - cell.begin;
    if (n > batchLimits::triangles || 3 * n < batchLimits::vertices) return n <= batchLimits::triangles;
    seen.clear();
    for (size_t i = cell.begin; i < cell.end; ++i)
      for (size_t k = 0; k < 3; ++k) {
        const auto index = uint32_t(indices[3 * order[i] + k]);
        seen.findOrAdd(hashOf(index), index, [&](uint32_t other) { return other == index; });
      }
    return seen.size() < batchLimits::vertices;
  };

  Cell whole{positions[indices[0] - 1], positions[indices[0] - 1], 0, order.size()};
  for (const int32_t index : indices)
    for (size_t axis = 0; axis < 3; ++axis) {
      const double x = positions[index - 1][axis];
      whole.low[axis] = std::min(whole.low[axis], x), whole.high[axis] = std::max(whole.high[axis], x);
    }
  std::pmr::vector<Cell> waiting({whole}, memory);
  while (!waiting.empty()) {
    Cell cell = waiting.back();
    waiting.pop_back();
    if (fits(cell)) {
      take({order.data() + cell.begin, cell.end - cell.begin});
      continue;
    }
    Cell rest = cell;
    if (cell.failures < 3) {
      const Vec3d size = cell.high - cell.low;
      const size_t axis = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
      const double middle = cell.low[axis] + size[axis] / 2;
      cell.high[axis] = rest.low[axis] = middle;
      // In the order of the host's list on both sides.
      above.clear();
      size_t end = cell.begin;
      for (size_t i = cell.begin; i < cell.end; ++i) {
        size_t below = 0;
        for (size_t k = 0; k < 3; ++k) below += corner(order[i], k)[axis] < middle;
        if (below > 1)
          order[end++] = order[i];
        else
          above.push_back(order[i]);
      }
      std::ranges::copy(above, order.begin() + ptrdiff_t(end));
      cell.end = rest.begin = end;
    } else {
      cell.end = rest.begin = cell.begin + (cell.end - cell.begin) / 2;
    }
    const bool parted = cell.begin < cell.end && rest.begin < rest.end;
    for (Cell* part : {&rest, &cell}) {
      part->failures = parted ? 0 : part->failures + 1;
      if (part->begin < part->end) waiting.push_back(*part);
    }
  }
}
