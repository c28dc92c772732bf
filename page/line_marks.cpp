#include "page/line_marks.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/edge_hash.h"

int64_t LineMarks::placeOf(float x) { return int64_t(std::floor(x / pitch)); }

LineMarks::Cell& LineMarks::cellAt(int64_t column, int64_t row, size_t looks) {
  return cells_[mixBits(mixBits(mixBits(uint64_t(column)) + uint64_t(row)) + looks) & (cells_.size() - 1)];
}

void LineMarks::link(uint32_t i) {
  Cell& cell = cellAt(placeOf(marks_[i].at.x), placeOf(marks_[i].at.y), marks_[i].looks);
  next_[i] = std::exchange(cell.first, i), cell.alike = 0;
}

void LineMarks::add(const Mark& mark) {
  marks_.push_back(mark), next_.push_back(none);
  if (marks_.size() <= cells_.size()) return link(uint32_t(marks_.size() - 1));
  cells_.assign(std::max(cells_.size() * 2, size_t(1024)), {});
  for (uint32_t i = 0; i < marks_.size(); ++i) link(i);
}

bool LineMarks::hasLike(const Mark& mark) {
  constexpr float aside = 0.75f, reach = 1.5f, turn = 0.25f;
  constexpr uint32_t many = 512;
  if (marks_.empty()) return false;
  Cell& own = cellAt(placeOf(mark.at.x), placeOf(mark.at.y), mark.looks);
  if (own.alike >= many) return true;
  const auto isLike = [&](const Mark& other) {
    const Vec2f way = mark.at - other.at;
    return other.looks == mark.looks && std::abs(cross(mark.along, way)) < aside && length(way) < reach &&
           std::abs(cross(mark.along, other.along)) < turn;
  };
  // It may lie in the cells beside that of the place, where this is close to their border.
  for (int64_t row = placeOf(mark.at.y - reach); row <= placeOf(mark.at.y + reach); ++row)
    for (int64_t column = placeOf(mark.at.x - reach); column <= placeOf(mark.at.x + reach); ++column)
      for (uint32_t i = cellAt(column, row, mark.looks).first; i != none; i = next_[i])
        if (isLike(marks_[i])) return ++own.alike, true;
  return false;
}
