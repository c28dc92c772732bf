#include "geometry/meshes/smooth_normals.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr uint32_t None = ~0u;

// Finds which of the corners at one place share a normal.
class Corners {
 public:
  Corners(const std::pmr::vector<uint32_t>& places, const std::pmr::vector<Vec3f>& faceNormals, float smoothCosine)
      : places_(places),
        faceNormals_(faceNormals),
        smooth_(smoothCosine),
        narrow_(std::sqrt(std::max(0.0f, (1 + smoothCosine) / 2))),
        sides_(places.get_allocator().resource()),
        parent_(places.get_allocator().resource()) {}

  // A number for each, the same for those that share one; null when all do.
  const uint32_t* group(std::span<const uint32_t> corners) {
    const auto first = std::ranges::find_if(corners, [&](uint32_t c) { return normal(c) != Vec3f(); });
    if (first == corners.end()) return nullptr;
    float least = 1;
    for (const uint32_t c : corners)
      if (normal(c) != Vec3f()) least = std::min(least, dot(normal(c), normal(*first)));
    if (least >= narrow_) return nullptr;  // no two of them are farther apart than twice that angle

    parent_.resize(corners.size());
    std::iota(parent_.begin(), parent_.end(), 0u);
    if (!joinAcrossEdges(corners)) {
      // Wider than this the mean direction of the faces says little, as at the tip of a cone.
      constexpr float smallestMean = 0.92f;
      Vec3f sum;
      float faces = 0;
      for (const uint32_t c : corners) sum += normal(c), faces += normal(c) != Vec3f();
      if (least > smooth_ || length(sum) > smallestMean * faces) return nullptr;
      std::iota(parent_.begin(), parent_.end(), 0u);
    }
    for (uint32_t i = 0; i < corners.size(); ++i) parent_[i] = root(i);
    return parent_.data();
  }

 private:
  struct Side {
    uint32_t to, corner;  // a place, and one of the corners
  };

  const Vec3f& normal(uint32_t corner) const { return faceNormals_[corner / 3]; }
  uint32_t root(uint32_t i) {
    while (parent_[i] != i) i = parent_[i] = parent_[parent_[i]];
    return i;
  }
  // Joins those whose faces meet smoothly at an edge. Returns whether others meet at a crease.
  bool joinAcrossEdges(std::span<const uint32_t> corners) {
    sides_.clear();
    for (uint32_t i = 0; i < corners.size(); ++i) {
      const uint32_t c = corners[i], next = nextCorner(c);
      if (normal(c) != Vec3f()) sides_.insert(sides_.end(), {{places_[next], i}, {places_[nextCorner(next)], i}});
    }
    std::ranges::sort(sides_,
                      [](const Side& a, const Side& b) { return a.to != b.to ? a.to < b.to : a.corner < b.corner; });
    bool hasCrease = false;
    const Side* first = nullptr;
    for (const Side& side : sides_) {
      if (!first || side.to != first->to) {
        first = &side;
        continue;
      }
      if (dot(normal(corners[side.corner]), normal(corners[first->corner])) < smooth_)
        hasCrease = true;
      else
        parent_[root(side.corner)] = root(first->corner);
    }
    return hasCrease;
  }

  const std::pmr::vector<uint32_t>& places_;
  const std::pmr::vector<Vec3f>& faceNormals_;
  const float smooth_, narrow_;
  std::pmr::vector<Side> sides_;
  std::pmr::vector<uint32_t> parent_;  // by corner: a forest, in which those that share a normal have one root
};

}  // namespace

Vec3f faceNormal(const Vec3d& a, const Vec3d& b) {
  const Vec3d normal = cross(a, b);
  return length(normal) > 1e-9 * std::max(dot(a, a), dot(b, b)) ? to<float>(normalized(normal)) : Vec3f();
}

SmoothNormals generateSmoothNormals(const std::pmr::vector<uint32_t>& places, size_t placeCount,
                                    const std::pmr::vector<Vec3f>& faceNormals, float smoothCosine) {
  std::pmr::memory_resource* memory = places.get_allocator().resource();
  // The corners by their places.
  std::pmr::vector<uint32_t> ends(placeCount + 1, memory), corners(places.size(), memory);
  for (const uint32_t place : places) ++ends[place + 1];
  std::partial_sum(ends.begin(), ends.end(), ends.begin());
  for (uint32_t c = 0; c < places.size(); ++c) corners[ends[places[c]]++] = c;

  SmoothNormals result{std::pmr::vector<Vec3d>(memory), std::pmr::vector<uint32_t>(places.size(), None, memory)};
  result.values.reserve(placeCount + placeCount / 4);
  Corners finder(places, faceNormals, smoothCosine);
  uint32_t start = 0;
  for (size_t place = 0; place < placeCount; ++place) {
    const std::span around(corners.data() + start, corners.data() + ends[place]);
    start = ends[place];
    const uint32_t* const groups = finder.group(around);
    for (size_t i = 0; i < around.size(); ++i) {
      uint32_t& first = result.ofCorners[around[groups ? groups[i] : 0]];
      if (first == None) first = uint32_t(result.values.size()), result.values.emplace_back();
      result.ofCorners[around[i]] = first;
      result.values[first] += to<double>(faceNormals[around[i] / 3]);
    }
  }
  for (Vec3d& normal : result.values) normal = normalized(normal);
  return result;
}
