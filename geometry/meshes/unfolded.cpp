#include "geometry/meshes/unfolded.h"

#include <algorithm>

#include "base/vertex_arena.h"
#include "draw/draw_context.h"
#include "fx/texcoords/unfolding.h"
#include "resources/material.h"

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
    for (size_t t = 0; t < trianglesOf(given); ++t) {
      const uint16_t* const face = given.indices + (quads ? t / 2 * 4 : t * 3);
      const size_t second = quads && t % 2 ? 2 : 1;
      const size_t vertices[] = {given.firstVertex + face[0], given.firstVertex + face[second],
                                 given.firstVertex + face[second + 1]};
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
