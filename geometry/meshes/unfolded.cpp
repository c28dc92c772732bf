#include "geometry/meshes/unfolded.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "base/vertex_arena.h"
#include "draw/draw_context.h"
#include "fx/texcoords/unfolding.h"
#include "geometry/meshes/index_hash.h"
#include "geometry/meshes/mesh_triangles.h"
#include "resources/material.h"

namespace {

// The triangles of one polygon follow each other over edges that are not drawn. Two that may be halves of a quad count
// as one whatever is drawn.
class Polygons {
 public:
  Polygons(const MeshView& mesh, std::pmr::memory_resource* memory) : mesh_(mesh), drawn_(memory) {}

  // Whether the triangle belongs to the polygon of the one before it, which may be the only one so far.
  bool goesOn(const size_t* before, bool isOnly, const size_t* triangle) {
    size_t shared[3], n = 0;
    for (size_t k = 0; k < 3; ++k)
      if (std::find(triangle, triangle + 3, before[k]) != triangle + 3) shared[n++] = k;
    if (n != 2 || !(dot(normalOf(before), normalOf(triangle)) > 0.9999f)) return false;
    return (isOnly && shared[0] == 0 && shared[1] == 2) || !isDrawn(before[shared[0]], before[shared[1]]);
  }

 private:
  static Vec2<uint32_t> edge(size_t a, size_t b) { return {uint32_t(std::min(a, b)), uint32_t(std::max(a, b))}; }
  // Most meshes never ask.
  bool isDrawn(size_t a, size_t b) {
    if (drawn_.values.empty())
      for (const TriFaceGroup& group : std::span(mesh_.groups, mesh_.groupCount))
        for (size_t i = 0; group.isPairs() && i + 1 < group.count; i += 2)
          drawn_(edge(group.firstVertex + group.indices[i], group.firstVertex + group.indices[i + 1]));
    return drawn_.has(edge(a, b));
  }
  Vec3f normalOf(const size_t* t) const {
    const Vec3f* const p = mesh_.positions;
    return normalized(cross(p[t[1]] - p[t[0]], p[t[2]] - p[t[0]]));
  }

  const MeshView& mesh_;
  Numbering<Vec2<uint32_t>> drawn_;
};

// The texture over a polygon once, as over a shape: along its first edge and away from that.
void layOver(std::span<const Vec3f> corners, size_t second, Vec2f* texCoords) {
  const Vec3f u = normalized(corners[second] - corners[0]);
  Vec3f v;
  for (const Vec3f& p : corners) {
    const Vec3f d = p - corners[0], away = d - u * dot(d, u);
    if (dot(away, away) > dot(v, v)) v = away;
  }
  v = normalized(v);
  Vec2f low{HUGE_VALF, HUGE_VALF}, high{-HUGE_VALF, -HUGE_VALF};
  for (size_t i = 0; i < corners.size(); ++i) {
    texCoords[i] = {dot(corners[i] - corners[0], u), dot(corners[i] - corners[0], v)};
    for (size_t k = 0; k < 2; ++k)
      low[k] = std::min(low[k], texCoords[i][k]), high[k] = std::max(high[k], texCoords[i][k]);
  }
  for (size_t i = 0; i < corners.size(); ++i)
    for (size_t k = 0; k < 2; ++k)
      texCoords[i][k] = high[k] > low[k] ? (texCoords[i][k] - low[k]) / (high[k] - low[k]) : 0;
}

}  // namespace

bool laysTexturesOnce(const RDDrawContext& context) {
  return context.textureMapping && context.textureMapping->kind == MappingKind::Parametric;
}

bool unfoldsTextures(const RDDrawContext& context) {
  constexpr uint32_t byFace = MappingKind::WorldSize | MappingKind::FacePlane;
  return context.fillTexture && context.textureMapping && !(context.textureMapping->kind & ~byFace);
}

MeshView unfolded(const RDDrawContext& context, const MeshView& mesh, bool turnedOver, size_t& vertexCount,
                  VertexArena& memory) {
  constexpr size_t mostCorners = 65535 / 6 * 6;  // of a group
  const auto trianglesOf = [](const TriFaceGroup& g) -> size_t {
    return g.kind == TriFaceGroup::Quads ? g.count / 4 * 2 : g.isFaces() ? g.count / 3 : 0;
  };
  size_t corners = 0, groupCount = 0;
  for (size_t g = 0; g < mesh.groupCount; ++g) {
    const size_t n = 3 * trianglesOf(mesh.groups[g]);
    corners += n;
    groupCount += std::max((n + mostCorners - 1) / mostCorners, size_t(1));
  }
  const size_t all = vertexCount + corners;
  auto* const positions = memory.array<Vec3f>(all);
  auto* const normals = memory.array<Vec3f>(all);
  auto* const colours = mesh.colours ? memory.array<Vec3f>(all) : nullptr;
  auto* const texCoords = memory.array<Vec2f>(all);
  auto* const groups = memory.array<TriFaceGroup>(groupCount);
  auto* const numbers = memory.array<uint16_t>(mostCorners);
  for (size_t i = 0; i < mostCorners; ++i) numbers[i] = uint16_t(i);
  std::copy_n(mesh.positions, vertexCount, positions);
  std::copy_n(mesh.normals, vertexCount, normals);
  if (colours) std::copy_n(mesh.colours, vertexCount, colours);
  std::fill_n(texCoords, vertexCount, Vec2f{});

  const bool worldSize = context.textureMapping->kind & MappingKind::WorldSize;
  const TextureMappingState plain;  // what a material does with the coordinates comes later
  BuildMemory own;
  std::optional<Polygons> polygons;
  if (!worldSize) polygons.emplace(mesh, &own);
  size_t count = vertexCount;
  TriFaceGroup* group = groups;
  for (size_t g = 0; g < mesh.groupCount; ++g) {
    const TriFaceGroup& given = mesh.groups[g];
    if (!given.isFaces()) {
      *group++ = given;
      continue;
    }
    Unfolding unfolding(plain, worldSize ? 1 : 0);
    const bool quads = given.kind == TriFaceGroup::Quads;
    const size_t first = count;
    size_t start = first, before[3] = {};  // of the polygon; the last triangle
    const auto endPolygon = [&] {
      if (polygons && count - start > 3)
        layOver({positions + start, count - start}, turnedOver ? 2 : 1, texCoords + start);
      start = count;
    };
    for (size_t t = 0; t < trianglesOf(given); ++t) {
      const uint16_t* const face = given.indices + (quads ? t / 2 * 4 : t * 3);
      const size_t second = quads && t % 2 ? 2 : 1;
      const size_t vertices[] = {given.firstVertex + face[0], given.firstVertex + face[second],
                                 given.firstVertex + face[second + 1]};
      if (count == first || !polygons || !polygons->goesOn(before, count - start == 3, vertices)) endPolygon();
      std::copy_n(vertices, 3, before);
      const auto placeOf = [=](size_t k) { return turnedOver && k ? 3 - k : k; };
      SplitCorner triangle[3];
      for (size_t k = 0; k < 3; ++k)
        triangle[placeOf(k)].position = context.placement.rotation * mesh.positions[vertices[k]];
      unfolding.lay(triangle);
      for (size_t k = 0; k < 3; ++k, ++count) {
        positions[count] = mesh.positions[vertices[k]], texCoords[count] = triangle[placeOf(k)].texCoord;
        normals[count] = mesh.normals[vertices[k]];
        if (colours) colours[count] = mesh.colours[vertices[k]];
      }
    }
    endPolygon();
    for (size_t at = first; at < count; at += mostCorners) {
      const size_t n = std::min(mostCorners, count - at);
      *group++ = {TriFaceGroup::Triangles, uint16_t(n), numbers, uint32_t(at), uint32_t(at + n - 1)};
    }
  }
  vertexCount = count;
  MeshView result = mesh;
  result.flags &= ~uint32_t(MeshView::Stored);
  result.groupCount = size_t(group - groups), result.groups = groups;
  result.positions = positions, result.normals = normals, result.colours = colours, result.texCoords = texCoords;
  return result;
}
