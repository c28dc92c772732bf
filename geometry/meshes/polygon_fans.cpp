#include "geometry/meshes/polygon_fans.h"

#include <algorithm>

namespace {

void endFace(MeshTriangles& out) {
  const auto triangles = uint32_t(out.corners.size() / 3);
  if (triangles > (out.faceEnds.empty() ? 0 : out.faceEnds.back())) out.faceEnds.push_back(triangles);
}

// A fan around the first corner of a polygon that names no corner 0.
void addFan(const MeshInput& input, std::vector<uint32_t>& polygon, MeshTriangles& out) {
  const auto vertex = [&](uint32_t corner) { return input.position(corner); };
  const auto visible = [&](uint32_t corner) { return input.startsVisibleEdge(corner); };
  size_t centre = 0, end = polygon.size();
  while (end - centre > 2 && vertex(polygon[centre + 1]) == vertex(polygon[centre])) ++centre;
  while (end - centre > 2 && (vertex(polygon[end - 1]) == vertex(polygon[centre]) ||
                              input.positionIndices[polygon[end - 1]] == input.positionIndices[polygon[end - 2]]))
    --end;

  const uint32_t a = polygon[centre];
  const size_t start = out.corners.size();
  for (size_t k = centre + 1; k + 1 < end; ++k) {
    const uint32_t b = polygon[k], c = polygon[k + 1];
    const bool first = k == centre + 1, last = k + 2 == end;
    if (vertex(b) == vertex(c)) {
      // A corner that repeats the last one with another sign: the polygon closes here.
      if (last && visible(b) != visible(c) && out.corners.size() > start) out.corners.back().visible = true;
      continue;
    }
    if (vertex(a) == vertex(b) || vertex(a) == vertex(c)) continue;
    out.corners.insert(out.corners.end(), {{a, first && visible(a)}, {b, visible(b)}, {c, last && visible(c)}});
  }
  endFace(out);
}

}  // namespace

MeshTriangles expandPolygonFans(const MeshInput& input, size_t polygonSize, size_t indexCount) {
  MeshTriangles out;
  out.corners.reserve(3 * indexCount);
  std::vector<uint32_t> polygon;
  const auto take = [&] {
    if (polygon.size() > 2) addFan(input, polygon, out);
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

MeshTriangles expandFixedPolygons(size_t polygonSize, size_t pointCount) {
  MeshTriangles out;
  if (polygonSize < 3) return out;
  out.corners.reserve(pointCount / polygonSize * (polygonSize - 2) * 3);
  for (size_t first = 0; first + polygonSize <= pointCount; first += polygonSize) {
    for (size_t j = 2; j < polygonSize; ++j)
      out.corners.insert(
          out.corners.end(),
          {{uint32_t(first), j == 2}, {uint32_t(first + j - 1), true}, {uint32_t(first + j), j + 1 == polygonSize}});
    endFace(out);
  }
  return out;
}
