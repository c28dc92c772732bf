#include "geometry/meshes/adjacency.h"

#include <algorithm>
#include <cstring>

#include "base/batch_limits.h"
#include "draw/tri_face_adjacency.h"
#include "fx/edge_hash.h"
#include "geometry/meshes/flatness.h"

namespace {

constexpr float sameCosine = 0.9999999f;  // but for rounding

struct EdgeRecord {
  const Vec3f *first, *second;
  uint32_t edge;
};

// The vertices farthest out along each axis, and whether their normals point inwards.
class InsideOutTest {
 public:
  explicit InsideOutTest(const TriFace& mesh) : mesh_(mesh) {}
  void take(uint32_t vertex) {
    for (size_t axis = 0; axis < 3; ++axis) {
      const float x = mesh_.positions[vertex][axis], n = mesh_.normals[vertex][axis];
      const int sign = n > 0.0004f ? 1 : n < -0.0004f ? -1 : 0;
      take(highest_[axis], x, sign);
      take(lowest_[axis], -x, sign);
    }
  }
  bool isInsideOut() const {
    const auto sum = [](const Extreme(&e)[3]) {
      int total = 0;
      for (const Extreme& axis : e) total += (axis.signs > 0) - (axis.signs < 0);
      return total;
    };
    return sum(highest_) < 0 && sum(lowest_) > 0;
  }

 private:
  struct Extreme {
    float x = -INFINITY;
    int signs = 0;
  };
  static void take(Extreme& e, float x, int sign) {
    if (x > e.x) e = {x, 0};
    if (x == e.x) e.signs += sign;
  }

  const TriFace& mesh_;
  Extreme highest_[3], lowest_[3];
};

}  // namespace

void buildAdjacency(TriFace& mesh, GenericPool& pool, std::pmr::memory_resource* memory, AdjacencyOptions options) {
  constexpr size_t limit = 0xFFFF;
  size_t triangles = 0;
  forEachTriangle(mesh, [&](uint32_t, uint32_t, uint32_t) { ++triangles; });
  if (mesh.vertexCount >= limit || triangles == 0 || triangles >= limit) return;

  TriFaceAdjacency result;
  if (options.oneBatch && mesh.vertexCount <= batchLimits::faceVertices && triangles <= batchLimits::triangles)
    result.flags |= TriFaceAdjacency::OneBatch;

  // Both halves of each edge.
  const Vec3f* p = mesh.positions;
  std::pmr::vector<Vec3f> faceNormals(memory);
  faceNormals.reserve(triangles);
  std::pmr::vector<MeshEdge> edges(memory);
  edges.reserve(2 * triangles);
  EdgeHash<EdgeRecord> halves(memory);
  halves.resize(2 * triangles);
  InsideOutTest insideOut(mesh);
  forEachTriangle(mesh, [&](uint32_t a, uint32_t b, uint32_t c) {
    const auto face = uint16_t(faceNormals.size());
    faceNormals.push_back(normalized(cross(p[b] - p[a], p[c] - p[a])));
    const uint32_t v[] = {a, b, c};
    if (mesh.normals) {
      for (const uint32_t i : v) insideOut.take(i);
      for (size_t k = 0; k < 3; ++k)
        if (dot(mesh.normals[v[k]], mesh.normals[v[(k + 1) % 3]]) < equalCosine)
          result.flags |= TriFaceAdjacency::NormalsDiffer;
    }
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
  bool closed = true;
  const auto take = [&](std::pmr::vector<MeshEdge>& out, uint32_t a, uint32_t b) {
    const EdgeRecord* found = halves.find(p[a], p[b]);
    if (!found) found = halves.find(p[b], p[a]);
    if (!found) return out.push_back({uint16_t(a), uint16_t(b)});
    MeshEdge& edge = edges[found->edge];
    closed &= edge.secondFace != MeshEdge::None;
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
    closed &= !isBoundary;
    if (options.openEdges &&
        (isBoundary ? options.boundaries : dot(faceNormals[edge.firstFace], faceNormals[edge.secondFace]) < sameCosine))
      open.push_back(edge);
  }
  if (closed) result.flags |= TriFaceAdjacency::Closed;
  if (closed && mesh.normals && insideOut.isInsideOut()) result.flags |= TriFaceAdjacency::InsideOut;

  // The record and its arrays are one block.
  auto* block =
      static_cast<std::byte*>(pool.alloc(sizeof result + triangles * sizeof(Vec3f) +
                                         (plain.size() + silhouettes.size() + open.size()) * sizeof(MeshEdge)));
  std::byte* end = block + sizeof result;
  const auto store = [&]<class T>(std::span<T>& out, const std::pmr::vector<T>& list) {
    out = {reinterpret_cast<T*>(end), list.size()};
    std::uninitialized_copy(list.begin(), list.end(), out.data());
    end += out.size_bytes();
  };
  store(result.faceNormals, faceNormals);
  store(result.plainEdges, plain);
  store(result.silhouetteEdges, silhouettes);
  store(result.openEdges, open);
  mesh.adjacency = ::new (block) TriFaceAdjacency(result);
}
