#include "geometry/meshes/spatial_split.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "base/batch_limits.h"
#include "geometry/meshes/index_hash.h"

namespace {

// Whether a triangle goes on with the polygon of the one before it, across the edge that this one had last.
template <class PointOf>
bool continuesPolygon(uint32_t triangle, PointOf pointOf) {
  const auto first = pointOf(triangle - 1, 0), last = pointOf(triangle - 1, 2);
  for (size_t k = 0; k < 3; ++k)
    if (pointOf(triangle, k) == first && pointOf(triangle, (k + 1) % 3) == last) return true;
  return false;
}

// Puts the triangles that lie below first, all in their order, and tells how many they are. A polygon is a fan, whose
// triangles go where its first one lies: a texture lies on all of it. `above` is empty memory.
template <class PointOf, class LiesBelow>
size_t partTriangles(std::span<uint32_t> triangles, std::pmr::vector<uint32_t>& above, PointOf pointOf,
                     LiesBelow liesBelow) {
  above.clear();
  size_t below = 0;
  uint32_t next = UINT32_MAX;
  for (bool goesBelow = false; const uint32_t t : triangles) {
    if (t != next || !continuesPolygon(t, pointOf)) goesBelow = liesBelow(t);
    next = t + 1;
    if (goesBelow)
      triangles[below++] = t;
    else
      above.push_back(t);
  }
  std::ranges::copy(above, triangles.begin() + ptrdiff_t(below));
  return below;
}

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
  MeshSplitter(const MeshTriangles& corners, const std::pmr::vector<Vec3d>& positions)
      : corners_(corners), positions_(positions), above_(corners.get_allocator().resource()) {}

  // Puts those below a plane first, and tells how many they are; or half of all where no plane parts the triangles.
  size_t split(std::span<uint32_t> part) {
    Frame frame{centreOf(part), {}};
    Tally tally = tallyOf(part, frame);
    if (!tally.hasBalancedAxis()) {
      frame.axes = along(tally.across);
      tally = tallyOf(part, frame);
    }
    const Vec3d& axis = frame.axes[tally.bestAxis()];
    const auto pointOf = [&](uint32_t t, size_t k) { return corners_[3 * t + k].position; };
    const size_t below = partTriangles(part, above_, pointOf, [&](uint32_t t) {
      double low = 0, high = 0;
      for (size_t k = 0; k < 3; ++k) {
        const double height = dot(axis, at(t, k) - frame.centre);
        low = std::min(low, height), high = std::max(high, height);
      }
      // Whole, on the side where it reaches further: a corner on the cut would have a light of its own.
      return low < 0 && high <= -low;
    });
    return below > 0 && below < part.size() ? below : part.size() / 2;
  }

 private:
  const Vec3d& at(uint32_t triangle, size_t k) const { return positions_[corners_[3 * triangle + k].position]; }

  // Some thousand triangles tell where to cut.
  template <class Visit>
  static void forSample(std::span<const uint32_t> part, Visit visit) {
    const size_t step = 1 + part.size() / 8192;
    for (size_t i = 0; i < part.size(); i += step) visit(part[i]);
  }

  Vec3d centreOf(std::span<const uint32_t> part) const {
    Vec3d sum;
    size_t n = 0;
    forSample(part, [&](uint32_t t) {
      for (size_t k = 0; k < 3; ++k, ++n) sum += at(t, k);
    });
    return sum * (1 / double(n));
  }

  Tally tallyOf(std::span<const uint32_t> part, const Frame& frame) const {
    Tally tally;
    forSample(part, [&](uint32_t t) {
      Vec3d p[3], seen[3];
      for (size_t k = 0; k < 3; ++k) p[k] = at(t, k) - frame.centre, seen[k] = frame.axes * p[k];
      for (size_t k = 0; k < 3; ++k) {
        const size_t next = (k + 1) % 3;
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
  std::pmr::vector<uint32_t> above_;
};

}  // namespace

void splitMesh(const MeshTriangles& triangles, const std::pmr::vector<Vec3d>& positions, size_t limit,
               FunctionRef<void(std::span<const uint32_t> part)> take) {
  std::pmr::memory_resource* memory = triangles.get_allocator().resource();
  std::pmr::vector<uint32_t> order(triangles.size() / 3, memory);
  std::iota(order.begin(), order.end(), 0u);
  MeshSplitter splitter(triangles, positions);
  std::pmr::vector<std::span<uint32_t>> waiting({std::span(order)}, memory);
  while (!waiting.empty()) {
    const std::span<uint32_t> part = waiting.back();
    waiting.pop_back();
    if (3 * part.size() < limit) {
      take(part);
      continue;
    }
    const size_t below = splitter.split(part);
    waiting.push_back(part.subspan(below));
    waiting.push_back(part.first(below));
  }
}

void splitTriangleList(std::span<const int32_t> indices, const Vec3d* positions, std::pmr::memory_resource* memory,
                       FunctionRef<void(std::span<const uint32_t> cell)> take) {
  struct Cell {
    Vec3d low, high;
    size_t begin, end;
    int failures = 0;  // of halving the box
  };
  const auto indexOf = [&](uint32_t t, size_t k) { return indices[3 * t + k]; };
  const auto corner = [&](uint32_t t, size_t k) -> const Vec3d& { return positions[indexOf(t, k) - 1]; };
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
      const auto liesBelow = [&](uint32_t t) {
        size_t below = 0;
        for (size_t k = 0; k < 3; ++k) below += corner(t, k)[axis] < middle;
        return below > 1;
      };
      const std::span part(order.data() + cell.begin, cell.end - cell.begin);
      cell.end = rest.begin = cell.begin + partTriangles(part, above, indexOf, liesBelow);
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
