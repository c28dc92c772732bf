// Areas to draw as characters.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "draw/glyph_run.h"

// One loop of straight lines.
struct Loop final : GlyphShape {
  explicit Loop(std::pmr::vector<Vec2f> corners, bool stays = true) : GlyphShape(stays), points(std::move(corners)) {
    low = high = points.empty() ? Vec2f() : points[0];
    for (const Vec2f p : points) {
      low = {std::min(low.x, p.x), std::min(low.y, p.y)};
      high = {std::max(high.x, p.x), std::max(high.y, p.y)};
    }
  }
  void makeLoops(float, Loops& out) const override { out = {points, {uint32_t(points.size())}}; }
  std::pmr::vector<Vec2f> points;
};
