#include "geometry/meshes/tri_face_builder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <span>
#include <type_traits>
#include <utility>

#include "base/restore.h"
#include "draw/project.h"

TriFaceBuilder::TriFaceBuilder(std::pmr::memory_resource* memory, size_t triangleCount)
    : vertices_(memory),
      groups_(memory),
      indices_(memory),
      numbers_(memory),
      open_{std::pmr::vector<uint16_t>(memory), std::pmr::vector<uint16_t>(memory), std::pmr::vector<uint16_t>(memory),
            std::pmr::vector<uint16_t>(memory)} {
  vertices_.reserve(triangleCount * 2 / 3);
  indices_.reserve(triangleCount * 6);
}

uint16_t TriFaceBuilder::vertex(const MeshVertex& v) {
  const MeshVertex* batch = vertices_.data() + batchStart_;
  const uint32_t number = numbers_.findOrAdd(hashOf(v), vertexCount(), [&](uint32_t i) { return batch[i] == v; });
  if (number == vertexCount()) vertices_.push_back(v);
  return uint16_t(number);
}

void TriFaceBuilder::triangle(const MeshCorner* c) {
  const uint16_t v[] = {vertex(c[0]), vertex(c[1]), vertex(c[2])};
  triangle(v[0], v[1], v[2]);
  for (size_t k = 0; k < 3; ++k) edge(v[k], v[(k + 1) % 3], c[k].edge);
}

void TriFaceBuilder::edge(uint16_t a, uint16_t b, MeshEdgeKind kind) {
  if (kind != MeshEdgeKind::Hidden) add(kind == MeshEdgeKind::Smooth ? smoothPairs : pairs, {a, b});
}

size_t TriFaceBuilder::largestList() const {
  size_t largest = 0;
  for (const auto& list : open_) largest = std::max(largest, list.size());
  return largest;
}

void TriFaceBuilder::closeBatch() {
  constexpr uint16_t kinds[] = {TriFaceGroup::Triangles, TriFaceGroup::Quads, TriFaceGroup::Pairs,
                                TriFaceGroup::Pairs | TriFaceGroup::OnSilhouette};
  for (size_t i = 0; i < listCount; ++i) {
    if (open_[i].empty()) continue;
    const auto [low, high] = std::ranges::minmax(open_[i]);
    groups_.push_back(
        {kinds[i], uint16_t(open_[i].size()), nullptr, uint32_t(batchStart_ + low), uint32_t(batchStart_ + high)});
    for (const uint16_t index : open_[i]) indices_.push_back(uint16_t(index - low));
    open_[i].clear();
  }
  numbers_.clear();
  batchStart_ = vertices_.size();
}

TriFace* TriFaceBuilder::finish(OpenElementState& element, const MeshArrays& arrays, uint32_t flags) {
  closeBatch();
  if (groups_.empty()) return nullptr;
  const auto fits = [&](const MeshVertex& v) { return hasPlace(arrays.positions[v.position]); };
  if (!std::ranges::all_of(vertices_, fits)) return nullptr;
  const auto points =
      std::views::transform(vertices_, [&](const MeshVertex& v) { return arrays.positions[v.position]; });
  const Restore grid(element.toGrid, element.gridFor(points, HUGE_VAL));

  GenericPool& pool = element.cache->geometryPool;
  auto* indices = pool.array<uint16_t>(indices_.size());
  std::ranges::copy(indices_, indices);
  auto* groups = pool.array<TriFaceGroup>(groups_.size());
  TriFace& mesh = *element.add<TriFace>();  // mostly lies right before its groups: who draws it reads both
  mesh.flags = flags, mesh.home = element.cache, mesh.groups = groups;
  takeArrays(mesh, element, arrays);
  if (element.mirrors()) mesh.flags |= TriFace::Mirrored;
  for (TriFaceGroup group : groups_) {
    group.indices = indices;
    // They still turn counter-clockwise as they are seen from outside.
    if (const size_t corners = group.kind; mesh.flags & TriFace::Mirrored && group.isFaces())
      for (size_t i = 0; i < group.count; i += corners) std::swap(indices[i + 1], indices[i + corners - 1]);
    indices += group.count;
    mesh.groups[mesh.groupCount++] = group;
  }
  mesh.ownedGroupCount = mesh.groupCount;
  return &mesh;
}

void TriFaceBuilder::takeArrays(TriFace& mesh, OpenElementState& element, const MeshArrays& arrays) const {
  const size_t n = vertices_.size();
  constexpr size_t large = 256;  // smaller ones are mostly the whole element, whose range is asked
  const size_t boxed = n > large ? 6 : 0;
  const bool sharesNormals = n <= TriFace::smallMesh;
  const size_t floats =
      3 + (arrays.normals && !sharesNormals ? 3 : 0) + (arrays.colours ? 3 : 0) + (arrays.texCoords ? 2 : 0);
  auto* block = element.cache->geometryPool.array<float>(n * floats + boxed);
  const auto fill = [&](auto*& array, auto value) {
    using T = std::remove_cvref_t<decltype(*array)>;
    auto* const values = reinterpret_cast<T*>(block);
    block += n * sizeof(T) / sizeof(float);
    for (size_t i = 0; i < n; ++i) values[i] = value(vertices_[i]);
    array = values;
  };
  fill(mesh.positions, [&](const MeshVertex& v) { return element.toLocal(arrays.positions[v.position]); });
  mesh.vertexCount = uint32_t(n);
  const auto [low, high] = floatBounds({mesh.vertexCount, mesh.positions});
  element.head->growRange(2, std::array{low, high}.data());
  if (boxed) {
    auto* const corners = reinterpret_cast<Vec3f*>(std::exchange(block, block + boxed));
    corners[0] = low, corners[1] = high, mesh.box = corners;
  }
  const double outwards = element.mirrors() ? -1 : 1;
  const auto normalOf = [&](const MeshVertex& v) { return element.toLocalNormal(arrays.normals[v.normal] * outwards); };
  if (arrays.normals && sharesNormals) {
    std::array<Vec3f, TriFace::smallMesh> normals;
    std::ranges::transform(vertices_, normals.begin(), normalOf);
    mesh.normals = element.cache->geometryPool.keepAlike(std::span<const Vec3f>(normals.data(), n));
  } else if (arrays.normals) {
    fill(mesh.normals, normalOf);
  }
  if (arrays.colours) fill(mesh.colours, [&](const MeshVertex& v) { return arrays.colours[v.colour]; });
  if (!arrays.texCoords) {
    mesh.flags &= ~uint32_t(TriFace::TextureRange);
    return;
  }
  mesh.texCoords = element.cache->geometryPool.make<MeshTexCoords>();
  Vec2f*& at = mesh.texCoords->at;
  Vec2d& start = mesh.texCoords->start;
  for (size_t k = 0; k < 2; ++k) {
    constexpr double far = 64, endless = 1e15;
    const auto one = [&](const MeshVertex& v) { return arrays.texCoords[v.texture][k]; };
    const double first = std::floor(std::ranges::min(vertices_ | std::views::transform(one)));
    if (std::abs(first) >= far && std::abs(first) < endless) start[k] = first;
  }
  fill(at, [&](const MeshVertex& v) {
    const Vec2d uv = arrays.texCoords[v.texture];
    return Vec2f{float(uv.x - start.x), float(uv.y - start.y)};
  });
  Vec2f least = at[0], most = least;
  for (size_t i = 0; i < n; ++i)
    for (size_t k = 0; k < 2; ++k) least[k] = std::min(least[k], at[i][k]), most[k] = std::max(most[k], at[i][k]);
  mesh.texCoords->offset = least;
  for (size_t k = 0; k < 2; ++k) mesh.texCoords->scale[k] = most[k] > least[k] ? 1 / (most[k] - least[k]) : 0;
}
