#include "geometry/meshes/polygon_fans.h"

#include <algorithm>

namespace {

// A fan around the first corner of a polygon that names no corner 0.
void addFan(const MeshInput& input, const std::pmr::vector<uint32_t>& polygon, MeshTriangles& out) {
  const auto vertex = [&](uint32_t corner) { return input.position(corner); };
  const auto visible = [&](uint32_t corner) { return input.startsVisibleEdge(corner); };
  size_t centre = 0, end = polygon.size();
  while (end - centre > 2 && vertex(polygon[centre + 1]) == vertex(polygon[centre])) ++centre;
  while (end - centre > 2 && (vertex(polygon[end - 1]) == vertex(polygon[centre]) ||
                              input.positionIndices[polygon[end - 1]] == input.positionIndices[polygon[end - 2]]))
    --end;

  const uint32_t a = polygon[centre];
  const size_t start = out.size();
  for (size_t k = centre + 1; k + 1 < end; ++k) {
    const uint32_t b = polygon[k], c = polygon[k + 1];
    const bool first = out.size() == start, last = k + 2 == end;
    if (vertex(b) == vertex(c)) {
      // A corner that repeats the last one with another sign: the polygon closes here.
      if (last && visible(b) != visible(c) && out.size() > start) out.back().edge = MeshEdgeKind::Visible;
      continue;
    }
    if (vertex(a) == vertex(b) || vertex(a) == vertex(c)) continue;
    out.push_back(input(a, first && visible(a)));
    out.push_back(input(b, visible(b)));
    out.push_back(input(c, last && visible(c)));
  }
}

}  // namespace

MeshTriangles expandPolygonFans(const MeshInput& input, size_t polygonSize, size_t indexCount,
                                std::pmr::memory_resource* memory) {
  MeshTriangles out(memory);
  out.reserve(polygonSize ? indexCount / polygonSize * (polygonSize - 2) * 3 : indexCount);
  std::pmr::vector<uint32_t> polygon(memory);
  const auto exists = [&](uint32_t corner) { return input.position(corner) < input.pointCount; };
  const auto take = [&] {
    if (polygon.size() > 2 && std::ranges::all_of(polygon, exists)) addFan(input, polygon, out);
    polygon.clear();
  };
  for (size_t i = 0; i < indexCount; ++i) {
    if (input.positionIndices[i] != 0)
      polygon.push_back(uint32_t(i));
    else if (polygonSize == 0)
      take();
    if (polygonSize > 0 && (i + 1) % polygonSize == 0) take();
  }
  take();
  return out;
}

MeshTriangles expandFixedPolygons(const MeshInput& input, size_t polygonSize, size_t pointCount,
                                  std::pmr::memory_resource* memory) {
  MeshTriangles out(memory);
  if (polygonSize < 3) return out;
  out.reserve(pointCount / polygonSize * (polygonSize - 2) * 3);
  for (size_t first = 0; first + polygonSize <= pointCount; first += polygonSize)
    for (size_t j = first + 2; j < first + polygonSize; ++j) {
      out.push_back(input(uint32_t(first), j == first + 2));
      out.push_back(input(uint32_t(j - 1), true));
      out.push_back(input(uint32_t(j), j + 1 == first + polygonSize));
    }
  return out;
}

MeshTriangles expandQuadGrid(const MeshInput& input, size_t columns, size_t pointCount,
                             std::pmr::memory_resource* memory) {
  MeshTriangles out(memory);
  if (columns < 2) return out;
  out.reserve(6 * pointCount);
  for (size_t below = columns; below + 1 < pointCount; ++below) {
    if (below % columns + 1 == columns) continue;  // the last point of a row
    const auto i = uint32_t(below - columns), j = uint32_t(below);
    const bool firstRow = i < columns, firstColumn = i % columns == 0;
    for (const MeshCorner& c : {input(i, firstRow), input(i + 1, true), input(j + 1, false), input(j + 1, true),
                                input(j, firstColumn), input(i, false)})
      out.push_back(c);
  }
  return out;
}
