#include "geometry/meshes/shared_edges.h"

#include <algorithm>
#include <new>

#include "base/edge_hash.h"
#include "displaylist/cache.h"
#include "draw/tri_face_adjacency.h"
#include "geometry/meshes/mesh_triangles.h"

namespace {

struct DrawnEdge {
  const Vec3f *first, *second;
};
using DrawnEdges = EdgeHash<DrawnEdge>;

bool isEdgeGroup(const TriFaceGroup& group) { return group.isPairs() && !(group.kind & TriFaceGroup::OnSilhouette); }

void forget(TriFace& mesh) {
  mesh.groupCount = mesh.ownedGroupCount;
  mesh.flags &= ~uint32_t(TriFace::SomeDisabled);
  for (uint32_t i = 0; i < mesh.groupCount; ++i) mesh.groups[i].kind &= uint16_t(~TriFaceGroup::Disabled);
  if (!mesh.adjacency) return;
  for (MeshEdge& edge : mesh.adjacency->plainEdges) edge.seam = false;
}

// Boundaries that go on in a mesh whose edges are among the drawn ones.
void markSeams(TriFace& mesh, DrawnEdges& drawn) {
  if (!mesh.adjacency) return;
  for (MeshEdge& edge : mesh.adjacency->plainEdges) {
    if (edge.firstFace == MeshEdge::None || edge.secondFace != MeshEdge::None) continue;
    const Vec3f &a = mesh.positions[edge.firstVertex], &b = mesh.positions[edge.secondVertex];
    edge.seam = edge.seam || drawn.peek(a, b) || drawn.peek(b, a);
  }
}

// Moves the pairs that are drawn already to the end of the group and gives back how many indices remain.
uint16_t takeDrawn(const TriFace& mesh, TriFaceGroup& group, DrawnEdges& drawn) {
  uint16_t kept = group.count;
  for (uint16_t i = group.count; i > 1;) {
    i = uint16_t(i - 2);
    const Vec3f* points = group.part(mesh.positions);
    uint16_t* pair = group.indices + i;
    const Vec3f &a = points[pair[0]], &b = points[pair[1]];
    if (!drawn.find(a, b)) {
      drawn.push({&a, &b});
      continue;
    }
    kept = uint16_t(kept - 2);
    std::swap_ranges(pair, pair + 2, group.indices + kept);
  }
  return kept;
}

void shareAnew(ElementRecord& head) {
  BuildMemory memory;
  std::pmr::vector<TriFace*> meshes(&memory);
  for (ElementRecord& record : records(&head))
    for (RDGeom* g = record.geometry; g; g = g->next)
      if (TriFace* mesh = faceStripMesh(g)) meshes.push_back(mesh);
  std::ranges::for_each(meshes, [](TriFace* mesh) { forget(*mesh); });
  if (meshes.size() < 2) return;
  std::ranges::reverse(meshes);  // an edge is that of the face that is painted last

  GenericPool& pool = head.cache->geometryPool;
  DrawnEdges drawn(&memory);
  std::pmr::vector<TriFaceGroup> groups(&memory);
  for (TriFace* mesh : meshes) {
    markSeams(*mesh, drawn);
    // In a mesh with shared edges all edge groups are marked, and what remains of each stands behind them.
    groups.assign(mesh->groups, mesh->groups + mesh->groupCount);
    bool shares = false;
    for (uint32_t i = 0; i < mesh->groupCount; ++i) {
      if (!isEdgeGroup(groups[i])) continue;
      TriFaceGroup rest = groups[i];
      groups[i].kind |= TriFaceGroup::Disabled;
      rest.count = takeDrawn(*mesh, rest, drawn);
      shares |= rest.count < groups[i].count;
      if (rest.count == 0) continue;
      rest.lastVertex = rest.firstVertex + *std::max_element(rest.indices, rest.indices + rest.count);
      groups.push_back(rest);
    }
    if (!shares) continue;
    auto* block = pool.array<TriFaceGroup>(groups.size());
    std::ranges::copy(groups, block);
    pool.free(std::exchange(mesh->groups, block));
    mesh->groupCount = uint32_t(groups.size());
    mesh->flags |= TriFace::SomeDisabled;
  }
}

}  // namespace

TriFace* faceStripMesh(RDGeom* geometry) {
  GeomByType as;
  return geometry->classify(as) == GeomCode::TriFace && as.triFace->flags & TriFace::FaceStrips ? as.triFace : nullptr;
}

// Without memory it is tried again the next time.
void shareEdges(ElementRecord& head) {
  if (!head.facesChanged) return;
  try {
    shareAnew(head);
    head.facesChanged = false;
  } catch (const std::bad_alloc&) {}
}
