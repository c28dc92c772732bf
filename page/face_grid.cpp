#include "page/face_grid.h"

#include <algorithm>
#include <cmath>

float FaceGrid::cellsUnder(const PageFace& face) {
  const auto [low, high] = boxOf(face);
  const Vec3f &a = face.corners[0], area = cross(face.corners[1] - a, face.corners[2] - a);
  return std::abs(area.z) / 2 + 2 * (high.x - low.x + high.y - low.y) + 4;
}

FaceGrid::FaceGrid(std::span<const PageFace> faces) {
  constexpr float mostCells = 1 << 24;
  const float mostFilled = std::max(float(1 << 26), 512 * float(faces.size()));
  PageBox all;
  float filled = 0;
  for (const PageFace& face : faces) {
    const auto [from, to] = boxOf(face);
    all.add(from), all.add(to);
    filled += cellsUnder(face);
  }
  const Vec2f extent = all.high - all.low + Vec2f{4, 4};
  size = std::sqrt(std::max({extent.x * extent.y / mostCells, filled / mostFilled, 1.0f}));
  while (extent.x / size > mostCells || extent.y / size > mostCells) size *= 2;  // a page that is millions of them long
  place(all);
}

FaceGrid::FaceGrid(std::span<const PageFace> faces, size_t cells) {
  constexpr float smallest = 2;  // pixels
  PageBox all;
  for (const PageFace& face : faces) all.unite(boxOf(face));
  const Vec2f extent = all.high - all.low + Vec2f{4, 4};
  const float most = 4 * float(cells) + 1024;
  size = std::max(std::sqrt(extent.x * extent.y / float(cells)), smallest);
  const auto filled = [&] {
    float count = 0;
    for (const PageFace& face : faces) {
      const auto [from, to] = boxOf(face);
      const Vec3f &a = face.corners[0], area = cross(face.corners[1] - a, face.corners[2] - a);
      count += std::abs(area.z) / 2 / (size * size) + (to.x - from.x + to.y - from.y) / size + 1;
    }
    return count;
  };
  while (filled() > most || extent.x / size > most || extent.y / size > most) size *= 1.5f;
  place(all);
}

void FaceGrid::place(const PageBox& all) {
  const Vec2f extent = all.high - all.low + Vec2f{4, 4};
  low = all.low - Vec2f{size, size};
  columns = int(extent.x / size) + 3, rows = int(extent.y / size) + 3;
}

FaceGrid::Part FaceGrid::over(const Vec3d& start, const Vec3d& way) const {
  Part part{0, 1};
  for (size_t i = 0; i < 2; ++i) {
    const double most = (i == 0 ? columns : rows) - 1.001;
    if (way[i] == 0) {
      if (start[i] < 0 || start[i] > most) return {1, 0};
      continue;
    }
    const auto [enters, leaves] = std::minmax({-start[i] / way[i], (most - start[i]) / way[i]});
    part.from = std::max(part.from, enters), part.to = std::min(part.to, leaves);
  }
  return part;
}
