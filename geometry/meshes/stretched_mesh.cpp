#include "geometry/meshes/stretched_mesh.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/restore.h"
#include "displaylist/builder.h"
#include "geometry/meshes/smooth_normals.h"
#include "geometry/meshes/tri_face_builder.h"

// In the order of their last use.
struct StretchedMesh {
  Mat3d shape;
  TriFace* mesh;  // or that of the element itself, where it looks the same
  StretchedMesh* next = nullptr;
};

namespace {

constexpr size_t mostKept = 4;

bool areAlike(const Mat3d& a, const Mat3d& b) {
  for (size_t i = 0; i < 3; ++i)
    for (size_t k = i; k < 3; ++k)
      if (!(std::abs(a[i][k] - b[i][k]) <= 1e-5 * b[k][k])) return false;
  return true;
}

// The triangles of a finished mesh, with the corners in the order in which the host named them.
template <class Visit>
void forEachGiven(const TriFace& mesh, const TriFaceGroup& group, Visit visit) {
  const size_t second = mesh.flags & TriFace::Mirrored ? 2 : 1;
  for (size_t i = 0; group.isFaces() && i < group.count; i += 3) {
    const uint16_t* const t = group.indices + i;
    const uint32_t v[] = {group.firstVertex + t[0], group.firstVertex + t[second], group.firstVertex + t[3 - second]};
    visit(v);
  }
}

// The edges of a batch, which lie in the order of its triangles.
class ShownEdges {
 public:
  ShownEdges(const TriFaceGroup* faces, const TriFaceGroup* end) {
    for (const TriFaceGroup* group = faces + 1; group != end && group->isPairs(); ++group) lists_[count_++] = {group};
  }
  MeshEdgeKind take(uint32_t a, uint32_t b) {
    for (List& list : std::span(lists_, count_)) {
      const TriFaceGroup& group = *list.group;
      const uint16_t* const pair = group.indices + list.next;
      if (list.next == group.count || group.firstVertex + pair[0] != a || group.firstVertex + pair[1] != b) continue;
      list.next += 2;
      return group.kind & TriFaceGroup::OnSilhouette ? MeshEdgeKind::Smooth : MeshEdgeKind::Visible;
    }
    return MeshEdgeKind::Hidden;
  }

 private:
  struct List {
    const TriFaceGroup* group;
    size_t next = 0;
  };
  List lists_[2] = {};
  size_t count_ = 0;
};

TriFace* build(const TriFace& mesh, const Mat3d& shape) {
  const std::span groups(mesh.groups, mesh.groupCount);
  BuildMemory memory;
  size_t cornerCount = 0;
  for (const TriFaceGroup& group : groups) cornerCount += group.isFaces() ? group.count : 0;
  std::pmr::vector<uint32_t> placeOf(mesh.vertexCount, &memory), places(&memory);
  Numbering<Vec3f> number(&memory, mesh.vertexCount);
  for (uint32_t v = 0; v < mesh.vertexCount; ++v) placeOf[v] = number(mesh.positions[v]);
  std::pmr::vector<Vec3f> faceNormals(&memory);
  places.reserve(cornerCount), faceNormals.reserve(cornerCount / 3);
  for (const TriFaceGroup& group : groups)
    forEachGiven(mesh, group, [&](const uint32_t(&v)[3]) {
      for (const uint32_t i : v) places.push_back(placeOf[i]);
      const auto side = [&](size_t k) { return shape * to<double>(mesh.positions[v[k + 1]] - mesh.positions[v[k]]); };
      faceNormals.push_back(mesh.flags & TriFace::Mirrored ? faceNormal(side(1), side(0))
                                                           : faceNormal(side(0), side(1)));
    });
  SmoothNormals normals = generateSmoothNormals(places, number.values.size(), faceNormals, mesh.smoothCosine);
  for (Vec3d& normal : normals.values) normal = transposed(shape) * normal;

  TriFaceBuilder builder(&memory, cornerCount / 3);
  const uint32_t* normalOf = normals.ofCorners.data();
  for (const TriFaceGroup& group : groups) {
    if (!group.isFaces()) continue;
    ShownEdges edges(&group, groups.data() + groups.size());
    forEachGiven(mesh, group, [&](const uint32_t(&v)[3]) {
      MeshCorner corners[3];
      for (size_t k = 0; k < 3; ++k)
        corners[k] = {{placeOf[v[k]], *normalOf++, mesh.texCoords ? v[k] : 0, mesh.colours ? v[k] : 0},
                      edges.take(v[k], v[(k + 1) % 3])};
      builder.triangle(corners);
    });
    builder.closeBatch();
  }
  std::pmr::vector<Vec3d> positions(&memory);
  positions.reserve(number.values.size());
  for (const Vec3f& p : number.values) positions.push_back(to<double>(p));
  std::pmr::vector<Vec2d> texCoords(&memory);
  if (mesh.texCoords)
    for (const Vec2f& uv : std::span(mesh.texCoords->at, mesh.vertexCount)) texCoords.push_back({uv.x, uv.y});

  // Finished in an element of its own, which nobody lists.
  ElementRecord alone;
  OpenElementState element;
  element.cache = mesh.home, element.head = &alone, element.originSet = true;
  const Restore newest(newestGeometry);
  return builder.finish(
      element, {positions.data(), normals.values.data(), mesh.texCoords ? texCoords.data() : nullptr, mesh.colours},
      mesh.flags | TriFace::EdgesLater);
}

// Boxes, say, mostly keep their creases, and their normals with them.
bool looksAlike(const TriFace& a, const TriFace& b) {
  const auto areSame = [](const Vec3f& n, const Vec3f& m) { return length(n - m) < 1e-5f; };
  return std::ranges::equal(std::span(a.normals, a.vertexCount), std::span(b.normals, b.vertexCount), areSame);
}

// Gives back the last one, if there are more.
void keepAtMost(size_t count, TriFace& mesh) {
  StretchedMesh** link = &mesh.stretched;
  while (*link && count) link = &(*link)->next, --count;
  while (StretchedMesh* const old = *link) {
    *link = old->next;
    if (old->mesh != &mesh) old->mesh->releaseStorage(mesh.home->geometryPool);
    mesh.home->geometryPool.free(old);
  }
}

}  // namespace

TriFace& asPlaced(TriFace& mesh, const Placement& placement) {
  if (placement.orthonormal || mesh.smoothCosine > 1 || mesh.flags & TriFace::Flat) return mesh;
  StretchedMesh** link = &mesh.stretched;
  while (*link && !areAlike((*link)->shape, placement.shape)) link = &(*link)->next;
  StretchedMesh* found = *link;
  if (found) {
    *link = found->next;
  } else {
    GenericPool& pool = mesh.home->geometryPool;
    try {
      keepAtMost(mostKept - 1, mesh);
      found = pool.make<StretchedMesh>(placement.shape, &mesh);
      TriFace* const stretched = build(mesh, placement.shape);
      if (stretched && looksAlike(mesh, *stretched))
        stretched->releaseStorage(pool);
      else if (stretched)
        found->mesh = stretched;
    } catch (const std::bad_alloc&) {
      pool.free(found);
      return mesh;
    }
  }
  found->next = std::exchange(mesh.stretched, found);
  return *found->mesh;
}

void releaseStretched(TriFace& mesh) { keepAtMost(0, mesh); }
