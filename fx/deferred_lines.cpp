#include "fx/deferred_lines.h"

#include <algorithm>
#include <new>

#include "base/batch_limits.h"
#include "base/left_out.h"
#include "base/point_array.h"
#include "system/log.h"

static bool touch(const Vec3f& a, const Vec3f& b, float tolerance) {
  const Vec3f gap = a - b;
  return dot(gap, gap) < tolerance * tolerance;
}

void DeferredLines::add(uint32_t flags, size_t count, const Vec3f* points, const Vec3f* colours, float tolerance) try {
  if (count == 0) return;
  // All room first: a strip that does not fit leaves the list as it was.
  if (records_.size() == records_.capacity()) records_.reserve(records_.size() * 2 + 64);
  if (points_.capacity() - points_.size() < count) points_.reserve(points_.size() * 2 + count);
  if (!points_.empty() && colours_.empty()) colours = nullptr;
  if (colours && colours_.capacity() < points_.capacity()) colours_.reserve(points_.capacity());
  if (!colours) colours_.clear();

  bool touches = false, joined = false;
  if (!records_.empty()) {
    const Record& last = records_.back();
    touches = touch(points[0], points_.back(), tolerance);
    joined = touches && ((flags ^ last.flags) & LineFlag::Unseen) == 0 && last.count + count < batchLimits::vertices &&
             (!colours || colours[0] == colours_.back());
  }
  if (joined) {
    records_.back().count += count - 1;
  } else {
    const uint32_t goesOn = touches ? uint32_t(LineFlag::GoesOn) : 0;
    records_.push_back({flags | LineFlag::Closed | goesOn, points_.size(), count});
  }
  points_.insert(points_.end(), points + joined, points + count);
  if (colours) colours_.insert(colours_.end(), colours + joined, colours + count);
  isClosed_ = touch(points_.front(), points_.back(), tolerance);
} catch (const std::bad_alloc&) {
  leftSomethingOut = true;
  rd_log("Rendara Error: Cannot allocate space for deferred lines.\n");
}

// What is left on both sides of the start becomes one strip: halves of a joint would cover each other.
void DeferredLines::close() {
  const size_t first = records_.front().count;
  const bool fits = first + records_.back().count < batchLimits::vertices;
  if (records_.size() == 1 || !fits || (!colours_.empty() && colours_.front() != colours_.back())) return markJoins();
  records_.erase(records_.begin());
  for (Record& r : records_) r.first -= first;
  records_.back().count += first - 1;
  for (std::vector<Vec3f>* const list : {&points_, &colours_}) {
    if (list->empty()) continue;
    std::rotate(list->begin(), list->begin() + ptrdiff_t(first), list->end());
    list->erase(list->end() - ptrdiff_t(first));  // both ended there
  }
}

void DeferredLines::markJoins() {
  records_.front().flags |= LineFlag::JoinStart;
  records_.back().flags |= LineFlag::JoinEnd;
}
