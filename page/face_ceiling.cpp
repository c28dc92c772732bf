#include "page/face_ceiling.h"

#include <algorithm>
#include <cmath>

#include "draw/edge_rule.h"
#include "page/pixel_face.h"

namespace {

constexpr float nothing = -1e30f;
constexpr float around = 1 / 8.0f;  // pixels by which faces reach beyond their sides

}  // namespace

FaceCeiling::FaceCeiling(std::span<const PageFace> faces) : grid_(faces) {
  constexpr float coarsest = 4;
  if (!(grid_.size < coarsest)) return;
  depths_.assign(grid_.count(), nothing);
  for (const PageFace& face : faces) add(face);
}

void FaceCeiling::add(const PageFace& face) {
  const PixelFace plane(face);
  if (!plane.hasArea()) return;
  const auto [farthest, nearest] = depthsOf(face);
  const float least = 0.999f * edgeRule::pixelsOfRise * plane.slope() + edgeRule::rounding / 2 * std::abs(nearest);
  // One that is seen from its side rises by more than its whole height over a pixel.
  const bool isSteep = plane.slope() > nearest - farthest;
  const float change = isSteep ? 0 : plane.change() * grid_.size;
  grid_.forRowsUnder(face, around, [&](int row, int first, int end) {
    for (const int corner : {row, row + 1}) {
      const float start =
          isSteep ? nearest - edgeRule::rounding / 2 * std::abs(nearest)
                  : plane.depthAt(grid_.low.x + float(first) * grid_.size, grid_.low.y + float(corner) * grid_.size) -
                        least;
      float* const depths = &depths_[grid_.at(first, corner)];
      for (int i = 0; i <= end - first; ++i) depths[i] = std::max(depths[i], start + float(i) * change);
    }
  });
}

FaceGrid::Part FaceCeiling::below(const Vec3f& a, const Vec3f& b) const {
  constexpr FaceGrid::Part none{1, 0};
  if (depths_.empty()) return {0, 1};
  const Vec3d start = grid_.inCells(a), way = grid_.inCells(b) - start;
  const auto [from, to] = grid_.over(start, way);
  if (from > to) return none;

  FaceGrid::Part found = none;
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
