#include "geometry/meshes/adjacency.h"

#include <memory>

#include "base/edge_hash.h"
#include "draw/tri_face_adjacency.h"

namespace {

constexpr float sameCosine = 0.9999999f;  // but for rounding

struct EdgeRecord {
  const Vec3f *first, *second;
  uint32_t edge;
};

}  // namespace

void buildAdjacency(TriFace& mesh, GenericPool& pool, std::pmr::memory_resource* memory, AdjacencyOptions options) {
  constexpr size_t limit = 0xFFFF;
  size_t triangles = 0;
  forEachTriangle(mesh, [&](uint32_t, uint32_t, uint32_t) { ++triangles; });
  if (mesh.vertexCount >= limit || triangles == 0 || triangles >= limit) return;

  // Both halves of each edge.
  const Vec3f* p = mesh.positions;
  std::pmr::vector<Vec3f> faceNormals(memory);
  faceNormals.reserve(triangles);
  std::pmr::vector<MeshEdge> edges(memory);
  edges.reserve(2 * triangles);
  EdgeHash<EdgeRecord> halves(memory);
  halves.resize(2 * triangles);
  forEachTriangle(mesh, [&](uint32_t a, uint32_t b, uint32_t c) {
    const auto face = uint16_t(faceNormals.size());
    faceNormals.push_back(normalized(cross(p[b] - p[a], p[c] - p[a])));
    const uint32_t v[] = {a, b, c};
    if (faceNormals.back() == Vec3f()) return;
    for (size_t k = 0; k < 3; ++k) {
      const uint32_t from = v[k], to = v[(k + 1) % 3];
      if (const EdgeRecord* other = halves.peek(p[from], p[to])) {
        edges[other->edge].secondFace = face;
      } else {
        halves.push({&p[from], &p[to], uint32_t(edges.size())});
        edges.push_back({uint16_t(from), uint16_t(to), face, MeshEdge::None});
      }
    }
  });

  // One for each pair that is drawn; what remains lies in no group.
  TriFaceAdjacency result;
  result.closed = true;
  const auto take = [&](std::pmr::vector<MeshEdge>& out, uint32_t a, uint32_t b) {
    const EdgeRecord* found = halves.find(p[a], p[b]);
    if (!found) found = halves.find(p[b], p[a]);
    if (!found) return out.push_back({uint16_t(a), uint16_t(b)});
    MeshEdge& edge = edges[found->edge];
    result.closed &= edge.secondFace != MeshEdge::None;
    out.push_back(edge);
    edge.firstVertex = MeshEdge::None;
  };
  std::pmr::vector<MeshEdge> plain(memory), silhouettes(memory), open(memory);
  for (uint32_t i = 0; i < mesh.groupCount; ++i) {
    const TriFaceGroup& group = mesh.groups[i];
    if (!group.isPairs()) continue;
    for (size_t k = 0; k + 1 < group.count; k += 2)
      take(group.kind & TriFaceGroup::OnSilhouette ? silhouettes : plain, group.firstVertex + group.indices[k],
           group.firstVertex + group.indices[k + 1]);
  }
  for (const MeshEdge& edge : edges) {
    if (edge.firstVertex == MeshEdge::None) continue;
    const bool isBoundary = edge.secondFace == MeshEdge::None;
    result.closed &= !isBoundary;
    if (options.openEdges &&
        (isBoundary ? options.boundaries : dot(faceNormals[edge.firstFace], faceNormals[edge.secondFace]) < sameCosine))
      open.push_back(edge);
  }

  // The record and its arrays are one block.
  auto* block = static_cast<std::byte*>(
      pool.alloc(sizeof result + (plain.size() + silhouettes.size() + open.size()) * sizeof(MeshEdge)));
  std::byte* end = block + sizeof result;
  const auto store = [&](std::span<MeshEdge>& out, const std::pmr::vector<MeshEdge>& list) {
    out = {reinterpret_cast<MeshEdge*>(end), list.size()};
    std::uninitialized_copy(list.begin(), list.end(), out.data());
    end += out.size_bytes();
  };
  store(result.plainEdges, plain);
  store(result.silhouetteEdges, silhouettes);
  store(result.openEdges, open);
  mesh.adjacency = ::new (block) TriFaceAdjacency(result);
}
