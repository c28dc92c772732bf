#include "geometry/meshes/face_textures.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

#include "base/vertex_arena.h"
#include "draw/draw_context.h"
#include "fx/texcoords/mapping_state.h"
#include "geometry/meshes/index_hash.h"
#include "geometry/meshes/mesh_triangles.h"
#include "geometry/meshes/tri_face.h"
#include "geometry/shapes/texture_frame.h"
#include "resources/material.h"

namespace {

constexpr float sameDirection = 0.99996f;

// Triangles in their order, with the corners as the host has named them.
struct Faces {
  std::span<const std::array<Vec3f, 3>> corners;
  std::array<Vec2f, 3>* texCoords;

  // Nothing for one whose corners lie on a line.
  Vec3f normal(size_t t) const {
    const auto& p = corners[t];
    const Vec3f a = p[1] - p[0], b = p[2] - p[0], n = cross(a, b);
    return dot(n, n) > 1e-8f * dot(a, a) * dot(b, b) ? normalized(n) : Vec3f{};
  }
  // Where the next triangle is the other half of a quad: its corner from which the diagonal runs on to its next one.
  std::optional<size_t> otherHalf(size_t t) const {
    for (size_t k = 0; t + 1 < corners.size() && k < 3; ++k)
      if (corners[t + 1][k] == corners[t][0] && corners[t + 1][(k + 1) % 3] == corners[t][2]) return k;
    return {};
  }
};

// Each way to lay a texture tells which triangles share it, and then lays it over these.
template <class Way>
void lay(const Faces& faces, Way&& way) {
  for (size_t begin = 0, end; begin < faces.corners.size(); begin = end) {
    end = begin + 1;
    while (end < faces.corners.size() && way.goesOn(begin, end)) ++end;
    way.lay(begin, end);
  }
}

// Once over a triangle or a quad, whatever its form.
struct FromCornerToCorner {
  const Faces& faces;

  bool goesOn(size_t begin, size_t t) const { return t == begin + 1 && faces.otherHalf(begin); }
  void lay(size_t begin, size_t end) const {
    faces.texCoords[begin] = {{{0, 0}, {1, 0}, {1, 1}}};
    if (end == begin + 1) return;
    const size_t k = *faces.otherHalf(begin);
    std::array<Vec2f, 3>& half = faces.texCoords[begin + 1];
    half[k] = {0, 0}, half[(k + 1) % 3] = {1, 1}, half[(k + 2) % 3] = {0, 1};
  }
};

// In units of the points, along the first edge and away from it.
struct InTheirPlane {
  const Faces& faces;
  Vec3f normal{};  // known where more than a quad lies in it

  bool goesOn(size_t begin, size_t t) {
    if (t == begin + 1) {
      normal = {};
      if (faces.otherHalf(begin)) return true;  // a quad may be bent
    }
    const auto& last = faces.corners[t - 1];
    const auto isShared = [&](const Vec3f& p) { return std::ranges::find(last, p) != last.end(); };
    if (std::ranges::count_if(faces.corners[t], isShared) != 2) return false;
    for (size_t i = begin; normal == Vec3f{} && i <= t; ++i) normal = faces.normal(i);
    const Vec3f own = faces.normal(t);
    return own == Vec3f{} || dot(normal, own) > sameDirection;
  }
  void lay(size_t begin, size_t end) const {
    const Vec3f first = faces.corners[begin][0], along = normalized(faces.corners[begin][1] - first),
                away = cross(normal, along);
    const size_t quad = begin + 1 + (end > begin + 1 && faces.otherHalf(begin));
    for (size_t t = begin; t < end; ++t)
      for (size_t k = 0; k < 3; ++k) {
        const Vec3f d = faces.corners[t][k] - first;
        faces.texCoords[t][k] = {dot(along, d), t < quad ? length(cross(along, d)) : dot(away, d)};
      }
  }
};

// The edges that a mesh draws, gathered when the first is asked for.
class DrawnEdges {
 public:
  explicit DrawnEdges(const MeshView& mesh) : groups_(mesh.groups, mesh.groupCount) {}

  bool has(uint32_t a, uint32_t b) {
    if (edges_.values.empty())
      for (const TriFaceGroup& group : groups_)
        for (size_t i = 0; group.isPairs() && i + 1 < group.count; i += 2)
          edges_(edge(group.firstVertex + group.indices[i], group.firstVertex + group.indices[i + 1]));
    return edges_.has(edge(a, b));
  }

 private:
  static Vec2<uint32_t> edge(uint32_t a, uint32_t b) { return {std::min(a, b), std::max(a, b)}; }

  const std::span<const TriFaceGroup> groups_;
  BuildMemory memory_;
  Numbering<Vec2<uint32_t>> edges_{&memory_};
};

// Over each polygon as over a shape. Its triangles follow each other over edges that are not drawn.
struct OncePerPolygon {
  const Faces& faces;
  const std::array<uint32_t, 3>* vertices;  // of each triangle
  DrawnEdges& drawn;

  bool goesOn(size_t begin, size_t t) const {
    const auto &last = vertices[t - 1], &next = vertices[t];
    uint32_t shared[3];
    size_t n = 0;
    for (const uint32_t vertex : last)
      if (std::ranges::find(next, vertex) != next.end()) shared[n++] = vertex;
    if (n != 2) return false;
    const float cosine = bendAt(t);
    const bool isQuad = t == begin + 1 && faces.otherHalf(begin), runsOn = !drawn.has(shared[0], shared[1]);
    if (cosine <= sameDirection) return isQuad && runsOn && cosine != 0;  // bent, but with two areas
    return isQuad || (runsOn && bendAt(begin + 1) > sameDirection);
  }
  void lay(size_t begin, size_t end) const {
    if (end == begin + 1 || bendAt(begin + 1) <= sameDirection) return FromCornerToCorner{faces}.lay(begin, end);
    const PointArray corners(3 * (end - begin), faces.corners[begin].data());
    const TexturePlaneRecord plane = textureFrame(faces.normal(begin), {{}, 0, corners});
    for (size_t t = begin; t < end; ++t)
      for (size_t k = 0; k < 3; ++k) {
        const Vec3f d = faces.corners[t][k] - plane.origin;
        faces.texCoords[t][k] = {dot(plane.uAxis, d), dot(plane.vAxis, d)};
      }
  }

 private:
  // Between a triangle and the one before it.
  float bendAt(size_t t) const { return dot(faces.normal(t - 1), faces.normal(t)); }
};

constexpr size_t mostTriangles = 65535 / 3;  // of a group

size_t trianglesOf(const TriFaceGroup& group) {
  return group.kind == TriFaceGroup::Quads ? group.count / 4 * 2 : group.isFaces() ? group.count / 3 : 0;
}

// Those of triangle t, as the host has named them: in a mesh whose faces were turned over two have changed places.
std::array<uint32_t, 3> verticesOf(const TriFaceGroup& group, size_t t, bool turned) {
  const bool quads = group.kind == TriFaceGroup::Quads;
  const uint16_t* const face = group.indices + (quads ? t / 2 * 4 : t * 3);
  const size_t second = quads && t % 2 ? 2 : 1;
  return {group.firstVertex + face[0], group.firstVertex + face[second + turned],
          group.firstVertex + face[second + !turned]};
}

}  // namespace

bool asksForTexCoords(const RDDrawContext& context) {
  // On smooth faces the planes of faces do not count, but these coordinates.
  constexpr uint32_t byFace = MappingKind::WorldSize | MappingKind::FacePlane;
  return context.showsTexels() && context.textureMapping && !(context.textureMapping->kind & ~byFace);
}

MeshView withTexCoords(const RDDrawContext& context, const TriFace& mesh, const MeshView& drawn, size_t& vertexCount,
                       VertexArena& memory) {
  const std::span given(drawn.groups, drawn.groupCount);
  size_t most = 0, all = 0, groupCount = 0;
  for (const TriFaceGroup& group : given) {
    const size_t n = trianglesOf(group);
    most = std::max(most, n), all += n;
    groupCount += std::max((n + mostTriangles - 1) / mostTriangles, size_t(1));
  }
  const size_t vertices = vertexCount + 3 * all;
  const auto enlarged = [&](const Vec3f* values) -> Vec3f* {
    if (!values) return nullptr;
    auto* const own = memory.array<Vec3f>(vertices);
    std::copy_n(values, vertexCount, own);
    return own;
  };
  Vec3f *const positions = enlarged(drawn.positions), *const normals = enlarged(drawn.normals),
               *const colours = enlarged(drawn.colours);
  auto* const texCoords = memory.array<Vec2f>(vertices);
  std::fill_n(texCoords, vertexCount, Vec2f{});

  // Faces turn as they did, but their corners come as the host has named them: textures lie by those.
  const bool turned = mesh.flags & TriFace::Mirrored;
  const size_t mostCorners = 3 * std::min(most, mostTriangles);
  auto* const numbers = memory.array<uint16_t>(mostCorners);
  for (size_t i = 0; i < mostCorners; ++i) numbers[i] = uint16_t(turned && i % 3 ? i / 3 * 3 + 3 - i % 3 : i);

  const bool worldSize = context.hasWorldSizeTexture();
  auto* const placed = worldSize ? memory.array<std::array<Vec3f, 3>>(most) : nullptr;  // in the view
  auto* const triangles = memory.array<std::array<uint32_t, 3>>(most);                  // their vertices
  auto* const groups = memory.array<TriFaceGroup>(groupCount);
  TriFaceGroup* group = groups;
  DrawnEdges edges(drawn);
  for (const TriFaceGroup& from : given) {
    if (!from.isFaces()) {
      *group++ = from;
      continue;
    }
    const size_t count = trianglesOf(from), first = vertexCount;
    for (size_t t = 0; t < count; ++t) {
      triangles[t] = verticesOf(from, t, turned);
      for (size_t k = 0; k < 3; ++k, ++vertexCount) {
        const uint32_t v = triangles[t][k];
        positions[vertexCount] = drawn.positions[v];
        if (normals) normals[vertexCount] = drawn.normals[v];
        if (colours) colours[vertexCount] = drawn.colours[v];
        if (placed) placed[t][k] = context.placement.rotation * drawn.positions[v];
      }
    }
    const auto* const own = reinterpret_cast<const std::array<Vec3f, 3>*>(positions + first);
    const Faces faces{{placed ? placed : own, count}, reinterpret_cast<std::array<Vec2f, 3>*>(texCoords + first)};
    if (worldSize)
      lay(faces, InTheirPlane{faces});
    else if (mesh.flags & TriFace::Areas)
      lay(faces, OncePerPolygon{faces, triangles, edges});
    else
      lay(faces, FromCornerToCorner{faces});
    for (size_t t = 0; t < count; t += mostTriangles) {
      const size_t n = 3 * std::min(mostTriangles, count - t), at = first + 3 * t;
      *group++ = {TriFaceGroup::Triangles, uint16_t(n), numbers, uint32_t(at), uint32_t(at + n - 1)};
    }
  }
  MeshView result = drawn;
  result.flags &= ~uint32_t(MeshView::Stored);
  result.groupCount = size_t(group - groups), result.groups = groups;
  result.positions = positions, result.normals = normals, result.colours = colours, result.texCoords = texCoords;
  return result;
}
