#include "fx/edge_list.h"

#include <algorithm>
#include <new>

#include "base/edge_hash.h"
#include "base/left_out.h"
#include "base/make_room.h"
#include "system/log.h"

static constexpr size_t leastRoom = 1024;

bool EdgeList::fillColours(const Vec3f& colour) try {
  colours_.reserve(points_.capacity());
  colours_.assign(points_.size(), colour);
  return true;
} catch (const std::bad_alloc&) {
  rd_log("Rendara Warning: Cannot allocate space for silhouette edge colors.\n");
  return false;
}

size_t EdgeList::slotOf(const Vec3f& a, const Vec3f& b) const {
  const auto differs = [&](uint32_t other) {
    const WholeEdge key = keyOf(other - 1);
    return !(*key.a == a && *key.b == b);
  };
  size_t slot = EdgeHash<int>::hash(a, b);
  while (slots_[slot &= slots_.size() - 1] && differs(slots_[slot])) ++slot;
  return slot;
}

void EdgeList::append(const Vec3f& a, const Vec3f& b, const Vec3f* colours, WholeEdge whole) try {
  makeRoom(points_, 2, leastRoom);
  if (whole.a && wholes_.empty()) wholes_ = points_;
  const bool wholes = whole.a || !wholes_.empty();
  if (wholes) makeRoom(wholes_, 2, leastRoom);
  if (colours) makeRoom(colours_, 2, leastRoom);
  if (points_.size() >= slots_.size()) {
    constexpr size_t fewest = 256;
    slots_.assign(std::max(fewest, 2 * slots_.size()), 0);
    for (size_t i = 0; i < points_.size() / 2; ++i) slots_[slotOf(*keyOf(i).a, *keyOf(i).b)] = uint32_t(i + 1);
  }
  const size_t slot = whole.a && a == b ? slotOf(*whole.b, *whole.a) : slotOf(a, b);
  points_.insert(points_.end(), {a, b});
  if (wholes) whole.a ? wholes_.insert(wholes_.end(), {*whole.a, *whole.b}) : wholes_.insert(wholes_.end(), {a, b});
  if (colours) colours_.insert(colours_.end(), colours, colours + 2);
  slots_[slot] = uint32_t(points_.size() / 2);
} catch (const std::bad_alloc&) {
  leftSomethingOut = true;
  rd_log("Rendara Error: Cannot allocate space for silhouette edges.\n");
}
