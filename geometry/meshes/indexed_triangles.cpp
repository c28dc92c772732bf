#include "geometry/meshes/indexed_triangles.h"

#include <algorithm>
#include <vector>

#include "geometry/meshes/spatial_split.h"
#include "geometry/meshes/tri_face_builder.h"

namespace {

TriFace* addPiece(OpenElementState& element, std::span<const int32_t> indices, const MeshArrays& arrays,
                  uint32_t flags) {
  BuildMemory memory;
  TriFaceBuilder builder(&memory, indices.size() / 3);
  Numbering<Vec2<uint32_t>> edges(&memory);
  splitTriangleList(indices, arrays.positions, &memory, [&](std::span<const uint32_t> cell) {
    edges.clear();
    for (const uint32_t t : cell) {
      uint16_t v[3];
      for (size_t k = 0; k < 3; ++k) {
        const auto i = uint32_t(indices[3 * t + k] - 1);
        v[k] = builder.vertex({i, i, i, i});
      }
      builder.triangle(v[0], v[1], v[2]);
      for (size_t k = 0; k < 3; ++k) {
        const uint32_t a = v[k], b = v[(k + 1) % 3];
        if (edges.add({std::min(a, b), std::max(a, b)})) builder.edge(uint16_t(a), uint16_t(b));
      }
    }
    builder.closeBatch();
  });
  return builder.finish(element, arrays, flags | TriFace::NoHiddenEdgePass | TriFace::TextureRange);
}

std::vector<int32_t> withoutEndless(std::span<const int32_t> indices, const MeshArrays& arrays) {
  std::vector<int32_t> sound;
  for (; indices.size() > 2; indices = indices.subspan(3))
    if (std::ranges::all_of(indices.first(3), [&](int32_t i) { return hasPlace(arrays.positions[i - 1]); }))
      sound.insert(sound.end(), indices.begin(), indices.begin() + 3);
  return sound;
}

}  // namespace

void addIndexedTriangles(OpenElementState& element, std::span<const int32_t> indices, const MeshArrays& arrays,
                         uint32_t flags) {
  constexpr size_t limit = 126000;  // indices of a mesh
  const size_t pieces = std::max<size_t>(1, (2 * indices.size() + limit) / (2 * limit));
  const size_t size = (indices.size() / pieces + 5) / 6 * 6;  // of pairs, which quads are
  std::vector<TriFace*> meshes;
  while (indices.size() > 2) {
    const size_t n = std::min(size, indices.size() / 3 * 3);
    TriFace* mesh = addPiece(element, indices.first(n), arrays, flags);
    if (!mesh)
      if (const std::vector<int32_t> sound = withoutEndless(indices.first(n), arrays);
          !sound.empty() && sound.size() < n)
        mesh = addPiece(element, sound, arrays, flags);
    if (mesh) meshes.push_back(mesh);
    indices = indices.subspan(n);
  }
  TriFace::shareTexture(meshes);
}
