#include "fx/edge_list.h"

#include <bit>
#include <new>
#include <stdexcept>

#include "fx/edge_hash.h"
#include "system/log.h"

namespace {

// Room for n more elements, growing by half so that a steady frame allocates nothing.
template <class T>
void makeRoom(std::vector<T>& list, size_t n) {
  if (list.capacity() - list.size() < n)
    list.reserve(list.size() + std::max(list.size() / 2, std::max(n, size_t(1024))));
}

}  // namespace

bool EdgeList::fillColours(const Vec3f& colour) try {
  colours_.reserve(points_.capacity());
  colours_.assign(points_.size(), colour);
  return true;
} catch (const std::bad_alloc&) {
  rd_log("Rendara Warning: Cannot allocate space for silhouette edge colors.\n");
  return false;
}

void EdgeList::dropDoubles() try {
  if (!colours_.empty()) return;
  slots_.assign(std::bit_ceil(points_.size()), 0);
  size_t kept = 0, drawn = 0;
  for (size_t i = 0; i + 1 < points_.size(); i += 2) {
    const Vec3f a = points_[i], b = points_[i + 1];
    size_t slot = EdgeHash<int>::hash(a, b);
    const auto differs = [&](uint32_t other) { return !(points_[2 * other - 2] == a && points_[2 * other - 1] == b); };
    while (slots_[slot &= slots_.size() - 1] && differs(slots_[slot])) ++slot;
    if (slots_[slot]) continue;
    points_[kept] = a, points_[kept + 1] = b, kept += 2;
    slots_[slot] = uint32_t(kept / 2);
    if (i < 2 * drawn_) drawn = kept;
  }
  points_.resize(kept);
  points_.erase(points_.begin(), points_.begin() + ptrdiff_t(drawn));
  drawn_ = 0;
} catch (const std::bad_alloc&) {}  // then they stay

void EdgeList::append(const Vec3f& a, const Vec3f& b, const Vec3f* colours) try {
  makeRoom(points_, 2);
  if (colours) makeRoom(colours_, 2);
  points_.insert(points_.end(), {a, b});
  if (colours) colours_.insert(colours_.end(), colours, colours + 2);
} catch (const std::bad_alloc&) { rd_log("Rendara Error: Cannot allocate space for silhouette edges.\n"); }
