// The way that most of an outline runs, back or forth: along it, boxes around its sides overlap least.
#pragma once

#include <cmath>

#include "base/vec.h"

class MainDirection {
 public:
  // Turned twice as far, a side and its opposite are the same.
  void add(Vec2d side) { twice_ = twice_ + Vec2d{side.x * side.x - side.y * side.y, 2 * side.x * side.y}; }
  Vec2d get() const {
    const double angle = std::atan2(twice_.y, twice_.x) / 2;
    return {std::cos(angle), std::sin(angle)};
  }

 private:
  Vec2d twice_;
};
