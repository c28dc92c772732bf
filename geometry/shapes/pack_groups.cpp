#include "geometry/shapes/pack_groups.h"

#include <algorithm>
#include <limits>

#include "base/batch_limits.h"
#include "displaylist/generic_pool.h"
#include "geometry/curves/stored_points.h"

namespace {

class Packer {
 public:
  Packer(GenericPool& pool, std::vector<Vec3f>& points) : pool_(pool), points_(points), given_(points.size()) {}

  void triangles(std::span<const uint32_t> indices) {
    struct Near {
      uint32_t low, high;
      std::span<const uint32_t> corners;
    };
    std::vector<Near> all;
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
      const std::span<const uint32_t> corners = indices.subspan(i, 3);
      const auto [low, high] = std::ranges::minmax(corners);
      if (high - low < batchLimits::vertices)
        all.push_back({low, high, corners});
      else
        far_.insert(far_.end(), corners.begin(), corners.end());
    }
    // They may come from both ends of an outline by turns, which would take a group for each.
    if (given_ > batchLimits::vertices) std::ranges::stable_sort(all, {}, &Near::low);
    for (const Near& t : all) near(t.corners, t.low, t.high);
    close();
    copy();
  }

  std::span<TriFaceGroup> groups() { return {copied(pool_, groups_.data(), groups_.size()), groups_.size()}; }

 private:
  // Into the open group, unless it would reach over too many vertices.
  void near(std::span<const uint32_t> corners, uint32_t low, uint32_t high) {
    if (open_.size() == 3 * batchLimits::triangles ||
        std::max(high, last_) - std::min(low, first_) >= batchLimits::vertices)
      close();
    first_ = std::min(first_, low), last_ = std::max(last_, high);
    open_.insert(open_.end(), corners.begin(), corners.end());
  }

  void close() {
    if (open_.empty()) return;
    TriFaceGroup group{TriFaceGroup::Triangles, uint16_t(open_.size()), pool_.array<uint16_t>(open_.size()), first_,
                       last_};
    std::ranges::transform(open_, group.indices, [this](uint32_t i) { return uint16_t(i - first_); });
    groups_.push_back(group);
    open_.clear();
    first_ = std::numeric_limits<uint32_t>::max(), last_ = 0;
  }

  // What is left has its vertices repeated, once a group.
  void copy() {
    std::vector<uint32_t> copies(far_.empty() ? 0 : given_, 0);
    uint32_t start = uint32_t(points_.size());
    for (size_t i = 0; i < far_.size(); i += 3) {
      if (points_.size() - start + 3 > batchLimits::vertices || open_.size() == 3 * batchLimits::triangles)
        close(), start = uint32_t(points_.size());
      for (size_t k = 0; k < 3; ++k) {
        uint32_t& at = copies[far_[i + k]];
        if (at < start) at = uint32_t(points_.size()), points_.push_back(Vec3f(points_[far_[i + k]]));
        open_.push_back(at);
        first_ = std::min(first_, at), last_ = std::max(last_, at);
      }
    }
    close();
  }

  GenericPool& pool_;
  std::vector<Vec3f>& points_;
  size_t given_;
  std::vector<TriFaceGroup> groups_;
  std::vector<uint32_t> open_, far_;
  uint32_t first_ = std::numeric_limits<uint32_t>::max(), last_ = 0;
};

}  // namespace

std::span<TriFaceGroup> packGroups(GenericPool& pool, std::span<const uint32_t> triangles, std::vector<Vec3f>& points) {
  Packer packer(pool, points);
  packer.triangles(triangles);
  return packer.groups();
}
