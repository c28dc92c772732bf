#include "geometry/meshes/stretched_mesh.h"

#include <algorithm>
#include <bit>
#include <new>
#include <utility>

#include "base/restore.h"
#include "displaylist/builder.h"
#include "geometry/meshes/creases.h"
#include "geometry/meshes/tri_face_builder.h"
#include "platform/os.h"

// A ring: paints ask for them in the same order again and again.
struct StretchedMesh {
  Mat3d shape;
  TriFace* mesh;  // or that of the element itself, where it looks the same
  StretchedMesh* next = this;
};

namespace {

// Vertices. Among more nobody sees single creases, but each step in which heights grow would take its time.
constexpr uint32_t largest = 1 << 16;
// Of the largest meshes, and of small ones, which cost less.
constexpr uint32_t fewestKept = 8, mostKept = 256;

bool areAlike(const Mat3d& a, const Mat3d& b) {
  for (size_t i = 0; i < 3; ++i)
    for (size_t k = i; k < 3; ++k)
      if (!(std::abs(a[i][k] - b[i][k]) <= 1e-5 * b[k][k])) return false;
  return true;
}

// Whether the mesh has few sides, each with its own normal, and keeps them: as boxes do, of which a drawing may have
// thousands of different sizes.
bool keepsSides(const TriFace& mesh, const Mat3d& shape) {
  if (!mesh.normals || mesh.vertexCount > TriFace::smallMesh) return false;
  const Mat3d stretch = {{cross(shape[1], shape[2]), cross(shape[2], shape[0]), cross(shape[0], shape[1])}};
  constexpr size_t most = 8;
  Vec3f sides[most], seen[most];
  size_t count = 0;
  bool own = true;
  forEachTriangle(mesh, [&](uint32_t a, uint32_t b, uint32_t c) {
    const Vec3f& side = mesh.normals[a];
    const Vec3f *const p = mesh.positions, across = normalized(cross(p[b] - p[a], p[c] - p[a]));
    own = own && side == mesh.normals[b] && side == mesh.normals[c] && std::abs(dot(across, side)) > 0.99999f;
    if (!own || std::find(sides, sides + count, side) != sides + count) return;
    own = count < most;
    if (own) sides[count] = side, seen[count++] = to<float>(normalized(stretch * to<double>(side)));
  });
  for (size_t i = 0; own && i < count; ++i)
    for (size_t k = 0; k < i; ++k) own = own && dot(seen[i], seen[k]) < mesh.smoothCosine;
  return own;
}

// The edges of a batch, which lie in the order of its triangles.
class ShownEdges {
 public:
  ShownEdges(const TriFaceGroup* faces, const TriFaceGroup* end) {
    for (const TriFaceGroup* group = faces + 1; group != end && group->isPairs(); ++group) lists_[count_++] = {group};
  }
  // Whether the next one joins these vertices.
  bool take(uint32_t a, uint32_t b) {
    for (auto& [group, next] : std::span(lists_, count_)) {
      const uint16_t* const pair = group->indices + next;
      if (next == group->count || group->firstVertex + pair[0] != a || group->firstVertex + pair[1] != b) continue;
      next += 2;
      return true;
    }
    return false;
  }

 private:
  struct List {
    const TriFaceGroup* group;
    size_t next = 0;
  };
  List lists_[2] = {};
  size_t count_ = 0;
};

// The triangles of a finished mesh, as the host gave them.
struct Given {
  Numbering<Vec3f> positions;
  MeshTriangles triangles;
  std::pmr::vector<size_t> ends;  // of the batches

  Given(const TriFace& mesh, std::pmr::memory_resource* memory)
      : positions(memory, mesh.vertexCount), triangles(memory), ends(memory) {
    const std::span groups(mesh.groups, mesh.groupCount);
    std::pmr::vector<uint32_t> place(mesh.vertexCount, memory);
    for (uint32_t v = 0; v < mesh.vertexCount; ++v) place[v] = positions(mesh.positions[v]);
    size_t count = 0;
    for (const TriFaceGroup& group : groups) count += group.isFaces() ? group.count : 0;
    triangles.reserve(count);

    const size_t second = mesh.flags & TriFace::Mirrored ? 2 : 1;  // its corners were turned round
    for (const TriFaceGroup& group : groups) {
      if (!group.isFaces()) continue;
      ShownEdges edges(&group, groups.data() + groups.size());
      for (const uint16_t* t = group.indices; t != group.indices + group.count; t += 3) {
        const uint32_t first = group.firstVertex, v[] = {first + t[0], first + t[second], first + t[3 - second]};
        for (size_t k = 0; k < 3; ++k)
          triangles.push_back({{place[v[k]], 0, mesh.texCoords ? v[k] : 0, mesh.colours ? v[k] : 0},
                               edges.take(v[k], v[(k + 1) % 3]) ? MeshEdgeKind::Visible : MeshEdgeKind::Hidden});
      }
      ends.push_back(triangles.size());
    }
  }
};

TriFace* build(const TriFace& mesh, const Mat3d& shape) {
  BuildMemory memory;
  Given given(mesh, &memory);
  std::pmr::vector<Vec3d> positions(&memory), seen(&memory), normals(&memory);
  positions.reserve(given.positions.values.size()), seen.reserve(given.positions.values.size());
  for (const Vec3f& p : given.positions.values)
    positions.push_back(to<double>(p)), seen.push_back(shape * to<double>(p));
  findCreases(given.triangles, seen, normals, mesh.smoothCosine, mesh.flags & TriFace::Mirrored);
  for (Vec3d& normal : normals) normal = transposed(shape) * normal;
  std::pmr::vector<Vec2d> texCoords(&memory);
  if (mesh.texCoords)
    for (const Vec2f& uv : std::span(mesh.texCoords->at, mesh.vertexCount))
      texCoords.push_back(Vec2d{uv.x, uv.y} + mesh.texCoords->start);

  TriFaceBuilder builder(&memory, given.triangles.size() / 3);
  size_t c = 0;
  for (const size_t end : given.ends) {
    for (; c < end; c += 3) builder.triangle(&given.triangles[c]);
    builder.closeBatch();
  }
  // Finished in an element of its own, which nobody lists.
  ElementRecord alone;
  OpenElementState element;
  element.cache = mesh.home, element.head = &alone, element.originSet = true;
  const Restore newest(newestGeometry);
  return builder.finish(element,
                        {positions.data(), normals.data(), mesh.texCoords ? texCoords.data() : nullptr, mesh.colours},
                        mesh.flags | TriFace::EdgesLater);
}

// Boxes, say, mostly keep their creases, and their normals with them.
bool looksAlike(const TriFace& a, const TriFace& b) {
  const auto haveSameSize = [](const TriFaceGroup& g, const TriFaceGroup& h) {
    return g.kind == h.kind && g.count == h.count;
  };
  const auto areSame = [](const Vec3f& n, const Vec3f& m) { return length(n - m) < 1e-5f; };
  return std::ranges::equal(std::span(a.groups, a.groupCount), std::span(b.groups, b.groupCount), haveSameSize) &&
         std::ranges::equal(std::span(a.normals, a.vertexCount), std::span(b.normals, b.vertexCount), areSame);
}

// Gives back the one behind the last that was asked for.
void dropNext(TriFace& mesh) {
  StretchedMesh* const last = mesh.stretched;
  StretchedMesh* const old = std::exchange(last->next, last->next->next);
  if (old == last) mesh.stretched = nullptr;
  if (old->mesh != &mesh) old->mesh->releaseStorage(mesh.home->geometryPool);
  mesh.home->geometryPool.free(old);
}

// Makes place for another one. Any may go: of more than there is place for, the next paint finds some as they were.
void dropAny(TriFace& mesh, size_t kept, const Mat3d& shape) {
  const uint64_t any = std::bit_cast<uint64_t>(shape[0][0] + shape[1][1] + shape[2][2]) * 0x9E3779B97F4A7C15;
  for (size_t steps = (any >> 32) % kept; steps; --steps) mesh.stretched = mesh.stretched->next;
  dropNext(mesh);
}

}  // namespace

TriFace& asPlaced(TriFace& mesh, const Placement& placement) {
  if (placement.orthonormal || mesh.smoothCosine > 1 || mesh.flags & TriFace::Flat || mesh.vertexCount > largest)
    return mesh;
  StretchedMesh*& last = mesh.stretched;
  size_t kept = 0;
  for (StretchedMesh* known = last; known; known = known->next == last ? nullptr : known->next, ++kept)
    if (areAlike(known->shape, placement.shape)) return *(last = known)->mesh;
  if (keepsSides(mesh, placement.shape)) return mesh;
  GenericPool& pool = mesh.home->geometryPool;
  StretchedMesh* made = nullptr;
  try {
    const uint32_t most =
        isMemoryScarce() ? 1 : std::clamp(fewestKept * largest / mesh.vertexCount, fewestKept, mostKept);
    for (; kept >= most; --kept) dropAny(mesh, kept, placement.shape);
    made = pool.make<StretchedMesh>(placement.shape, &mesh);
    TriFace* const stretched = build(mesh, placement.shape);
    if (stretched && looksAlike(mesh, *stretched))
      stretched->releaseStorage(pool);
    else if (stretched)
      made->mesh = stretched;
  } catch (const std::bad_alloc&) {
    pool.free(made);
    return mesh;
  }
  if (last) made->next = std::exchange(last->next, made);
  last = made;
  return *made->mesh;
}

void releaseStretched(TriFace& mesh) {
  while (mesh.stretched) dropNext(mesh);
}
