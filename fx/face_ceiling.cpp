#include "fx/face_ceiling.h"

#include <algorithm>
#include <cmath>

#include "draw/edge_rule.h"
#include "fx/pixel_face.h"

namespace {

constexpr float nothing = -1e30f;
constexpr float around = 1 / 8.0f;  // pixels by which faces reach beyond their sides

}  // namespace

float FaceCeiling::cellsUnder(const PageFace& face) {
  const auto [low, high] = boxOf(face);
  const Vec3f &a = face.corners[0], area = cross(face.corners[1] - a, face.corners[2] - a);
  return std::abs(area.z) / 2 + 2 * (high.x - low.x + high.y - low.y) + 4;
}

FaceCeiling::FaceCeiling(std::span<const PageFace> faces) {
  constexpr float mostCells = 1 << 24, coarsest = 4;
  const float mostFilled = std::max(float(1 << 26), 512 * float(faces.size()));
  PageBox all;
  float filled = 0;
  for (const PageFace& face : faces) {
    const auto [low, high] = boxOf(face);
    all.add(low), all.add(high);
    filled += cellsUnder(face);
  }
  const Vec2f extent = all.high - all.low + Vec2f{4, 4};
  size_ = std::sqrt(std::max({extent.x * extent.y / mostCells, filled / mostFilled, 1.0f}));
  if (!(size_ < coarsest)) return;
  low_ = all.low - Vec2f{size_, size_};
  columns_ = int(extent.x / size_) + 3, rows_ = int(extent.y / size_) + 3;
  depths_.assign(size_t(columns_) * size_t(rows_), nothing);
  for (const PageFace& face : faces) add(face);
}

void FaceCeiling::add(const PageFace& face) {
  const PixelFace plane(face);
  if (!plane.hasArea()) return;
  const auto [farthest, nearest] = depthsOf(face);
  const float least = 0.999f * edgeRule::pixelsOfRise * plane.slope() + edgeRule::rounding / 2 * std::abs(nearest);
  // One that is seen from its side rises by more than its whole height over a pixel.
  const bool isSteep = plane.slope() > nearest - farthest;
  const float change = isSteep ? 0 : plane.change() * size_;
  Vec2f corners[3];
  for (size_t i = 0; i < 3; ++i) corners[i] = (Vec2f{face.corners[i].x, face.corners[i].y} - low_) * (1 / size_);
  const auto [bottom, top] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
  const float wide = around / size_;
  for (int row = int(bottom - wide); row <= int(top + wide); ++row) {
    // What of the face lies in these cells.
    float left = float(columns_), right = 0;
    for (size_t i = 0; i < 3; ++i) {
      const Vec2f a = corners[i], b = corners[(i + 1) % 3];
      const float from = float(row) - wide, to = float(row + 1) + wide;
      if (std::max(a.y, b.y) < from || std::min(a.y, b.y) > to) continue;
      const auto place = [&](float y) {
        const float within = std::clamp(y, from, to);
        return within == y ? (y == a.y ? a.x : b.x) : a.x + (within - a.y) / (b.y - a.y) * (b.x - a.x);
      };
      const auto [first, last] = std::minmax({place(a.y), place(b.y)});
      left = std::min(left, first), right = std::max(right, last);
    }
    const int first = int(left - wide), end = int(right + wide) + 2;
    for (const int corner : {row, row + 1}) {
      const float start = isSteep
                              ? nearest - edgeRule::rounding / 2 * std::abs(nearest)
                              : plane.depthAt(low_.x + float(first) * size_, low_.y + float(corner) * size_) - least;
      float* const depths = &at(first, corner);
      for (int i = 0; i < end - first; ++i) depths[i] = std::max(depths[i], start + float(i) * change);
    }
  }
}

FaceCeiling::Part FaceCeiling::below(const Vec3f& a, const Vec3f& b) const {
  constexpr Part none{1, 0};
  if (depths_.empty()) return {0, 1};
  const auto inCells = [&](const Vec3f& p) { return Vec3d{(p.x - low_.x) / size_, (p.y - low_.y) / size_, p.z}; };
  const Vec3d start = inCells(a), way = inCells(b) - start;
  double from = 0, to = 1;  // what lies over the cells
  for (size_t i = 0; i < 2; ++i) {
    const double most = (i == 0 ? columns_ : rows_) - 1.001;
    if (way[i] == 0) {
      if (start[i] < 0 || start[i] > most) return none;
      continue;
    }
    const auto [enters, leaves] = std::minmax({-start[i] / way[i], (most - start[i]) / way[i]});
    from = std::max(from, enters), to = std::min(to, leaves);
  }
  if (from > to) return none;

  Part found = none;
  const auto note = [&](double place) {
    found.from = std::min(found.from, place), found.to = std::max(found.to, place);
  };
  const auto between = [](double p, double q, double k) { return p + (q - p) * k; };
  for (const double place : {from, to}) {
    const Vec3d p = start + way * place;
    const int column = std::max(int(p.x), 0), row = std::max(int(p.y), 0);
    const double x = p.x - column, y = p.y - row;
    if (between(between(at(column, row), at(column + 1, row), x),
                between(at(column, row + 1), at(column + 1, row + 1), x), y) > p.z)
      note(place);
  }
  // Where it crosses the sides of cells. Between two such places the ceiling is no higher than a straight line.
  for (const size_t i : {0, 1}) {
    if (way[i] == 0) continue;
    const size_t other = 1 - i;
    const auto [first, last] = std::minmax({start[i] + way[i] * from, start[i] + way[i] * to});
    const int low = int(std::ceil(first)), count = int(std::floor(last)) + 1 - low;
    const auto placeOf = [&](int k) { return ((way[i] > 0 ? low + k : low + count - 1 - k) - start[i]) / way[i]; };
    const auto isBelow = [&](int k) {
      const double place = placeOf(k), beside = std::max(start[other] + way[other] * place, 0.0);
      const int line = way[i] > 0 ? low + k : low + count - 1 - k, cell = int(beside);
      const double p = i == 0 ? at(line, cell) : at(cell, line), q = i == 0 ? at(line, cell + 1) : at(cell + 1, line);
      return between(p, q, beside - cell) > start.z + way.z * place;
    };
    int k = 0, end = count;
    while (k < end && !isBelow(k)) ++k;
    if (k == end) continue;
    note(placeOf(k));
    while (!isBelow(end - 1)) --end;
    note(placeOf(end - 1));
  }
  if (found.empty()) return none;
  const double cell = 1.5 / std::hypot(way.x, way.y);
  return {std::max(found.from - cell, 0.0), std::min(found.to + cell, 1.0)};
}
