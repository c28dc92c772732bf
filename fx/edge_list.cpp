#include "fx/edge_list.h"

#include <new>
#include <stdexcept>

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

void EdgeList::append(const Vec3f& a, const Vec3f& b, const Vec3f* colours) try {
  makeRoom(points_, 2);
  if (colours) makeRoom(colours_, 2);
  points_.insert(points_.end(), {a, b});
  if (colours) colours_.insert(colours_.end(), colours, colours + 2);
} catch (const std::bad_alloc&) { rd_log("Rendara Error: Cannot allocate space for silhouette edges.\n"); }
