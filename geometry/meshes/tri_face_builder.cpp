#include "geometry/meshes/tri_face_builder.h"

#include <algorithm>
#include <bit>

#include "base/batch_limits.h"
#include "draw/rdfx.h"

TriFaceBuilder::TriFaceBuilder()
    // At most half full, so that a search ends soon.
    : slots_(std::bit_ceil(2 * batchLimits::vertices)) {}

uint16_t TriFaceBuilder::number(const MeshVertex& v) {
  uint64_t key = v.position;
  for (const uint32_t part : {v.normal, v.texture, v.colour}) key = key * 0x9E3779B97F4A7C15 + part;
  key = key * 0x9E3779B97F4A7C15 >> 32;
  for (size_t i = key & (slots_.size() - 1);; i = (i + 1) & (slots_.size() - 1)) {
    if (slots_[i] == 0) {
      vertices_.push_back(v);
      slots_[i] = uint32_t(vertices_.size() - batchStart_);
    } else if (!(vertices_[batchStart_ + slots_[i] - 1] == v)) {
      continue;
    }
    return uint16_t(slots_[i] - 1);
  }
}

void TriFaceBuilder::triangle(const MeshVertex (&corner)[3], const bool (&visible)[3]) {
  if (vertices_.size() - batchStart_ + 3 > batchLimits::vertices || triangles_.size() / 3 >= batchLimits::triangles ||
      edges_.size() + 6 > 65535)
    closeBatch();
  const uint16_t index[] = {number(corner[0]), number(corner[1]), number(corner[2])};
  triangles_.insert(triangles_.end(), std::begin(index), std::end(index));
  for (size_t i = 0; i < 3; ++i)
    if (visible[i]) edges_.insert(edges_.end(), {index[i], index[(i + 1) % 3]});
}

void TriFaceBuilder::addGroup(uint16_t kind, std::vector<uint16_t>& indices) {
  if (indices.empty()) return;
  const auto [low, high] = std::ranges::minmax(indices);
  for (uint16_t& index : indices) index = uint16_t(index - low);
  groups_.push_back({kind, indices, uint32_t(batchStart_ + low), uint32_t(batchStart_ + high)});
  indices.clear();
}

void TriFaceBuilder::closeBatch() {
  addGroup(TriFaceGroup::Triangles, triangles_);
  addGroup(TriFaceGroup::Pairs, edges_);
  std::ranges::fill(slots_, 0);
  batchStart_ = vertices_.size();
}

TriFace* TriFaceBuilder::finish(OpenElementState& element, const MeshArrays& arrays, uint32_t flags) {
  closeBatch();
  if (groups_.empty()) return nullptr;
  const auto fits = [&](const MeshVertex& v) { return isFinite(to<float>(arrays.positions[v.position])); };
  if (!std::ranges::all_of(vertices_, fits)) return nullptr;
  element.setOriginOnce(arrays.positions[vertices_[0].position]);

  GenericPool& pool = element.cache->geometryPool;
  const size_t n = vertices_.size();
  TriFace& mesh = *element.add<TriFace>();
  mesh.flags = flags;
  const size_t floats = 3 + (arrays.normals ? 3 : 0) + (arrays.colours ? 3 : 0) + (arrays.texCoords ? 2 : 0);
  auto* block = pool.array<float>(n * floats);
  const auto next = [&]<class T>(T*& array) {
    array = reinterpret_cast<T*>(block);
    block += n * sizeof(T) / sizeof(float);
  };
  next(mesh.positions);
  mesh.vertexCount = uint32_t(n);
  for (size_t i = 0; i < n; ++i) mesh.positions[i] = element.toLocal(arrays.positions[vertices_[i].position]);
  if (arrays.normals) {
    next(mesh.normals);
    for (size_t i = 0; i < n; ++i) mesh.normals[i] = element.toLocalNormal(arrays.normals[vertices_[i].normal]);
  }
  if (arrays.colours) {
    next(mesh.colours);
    for (size_t i = 0; i < n; ++i) mesh.colours[i] = arrays.colours[vertices_[i].colour];
  }
  if (arrays.texCoords) {
    next(mesh.texCoords);
    for (size_t i = 0; i < n; ++i) {
      const Vec2d uv = arrays.texCoords[vertices_[i].texture];
      mesh.texCoords[i] = {float(uv.x), float(uv.y)};
    }
  }
  mesh.groups = pool.array<TriFaceGroup>(groups_.size());
  for (const Group& group : groups_) {
    auto* indices = pool.array<uint16_t>(group.indices.size());
    std::ranges::copy(group.indices, indices);
    mesh.groups[mesh.groupCount++] = {group.kind, uint16_t(group.indices.size()), indices, group.firstVertex,
                                      group.lastVertex};
  }
  element.head->growRange(n, mesh.positions);
  return &mesh;
}
