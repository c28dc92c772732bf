/*
 * Keeps marks in a hash grid of square cells, chained through next_, so that a search looks only
 * at the cells within reach. Different cells may share a slot, which is why hasLike still checks
 * the distance of each mark it finds.
 */
#include "fx/line_marks.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "fx/edge_hash.h"

size_t LineMarks::slotOf(int64_t column, int64_t row) const {
  return mixBits(mixBits(uint64_t(column)) + uint64_t(row)) & (first_.size() - 1);
}

void LineMarks::link(uint32_t i) {
  const Vec2f at = marks_[i].at * (1 / cell);
  uint32_t& first = first_[slotOf(int64_t(std::floor(at.x)), int64_t(std::floor(at.y)))];
  next_[i] = std::exchange(first, i);
}

void LineMarks::add(const Mark& mark) {
  marks_.push_back(mark), next_.push_back(none);
  if (marks_.size() <= first_.size()) return link(uint32_t(marks_.size() - 1));
  // The size stays a power of two, as the mask in slotOf needs. Slots depend on the size, so all
  // marks are linked anew: the 1025th makes the table grow to 2048.
  first_.assign(std::max(first_.size() * 2, size_t(1024)), none);
  for (uint32_t i = 0; i < marks_.size(); ++i) link(i);
}

bool LineMarks::hasLike(const Mark& mark) const {
  constexpr float aside = 0.75f, reach = 1.5f, turn = 0.25f;
  // Without marks the table may have no slots to look into.
  if (marks_.empty()) return false;
  const auto isLike = [&](const Mark& other) {
    // As along has the length 1, the cross products are the distance to the side and the sine of
    // the angle between the lines. A sine of 0.25 is about 14 degrees, and its absolute value lets
    // opposite directions match.
    const Vec2f way = mark.at - other.at;
    return other.looks == mark.looks && std::abs(cross(mark.along, way)) < aside && length(way) < reach &&
           std::abs(cross(mark.along, other.along)) < turn;
  };
  // It may lie in the cells beside that of the place, where this is close to their border.
  const auto cellOf = [](float x) { return int64_t(std::floor(x / cell)); };
  // For x = 4.5 the search runs from 3 to 6, which takes in cells 0 and 1.
  for (int64_t row = cellOf(mark.at.y - reach); row <= cellOf(mark.at.y + reach); ++row)
    for (int64_t column = cellOf(mark.at.x - reach); column <= cellOf(mark.at.x + reach); ++column)
      for (uint32_t i = first_[slotOf(column, row)]; i != none; i = next_[i])
        if (isLike(marks_[i])) return true;
  return false;
}
