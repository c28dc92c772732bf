// Loads vertices in every form that callers have them, and projects them.
#include <algorithm>
#include <cmath>

#include "base/packed.h"
#include "draw/tess_lists.h"
#include "kelvor/rdkelvor.h"

namespace {

// Room for n records in storage that is kept; they hold anything.
template <class T>
T* room(std::vector<T>& store, size_t n) {
  if (store.size() < n) store.resize(n);
  return store.data();
}

}  // namespace

void RDKelvor::load(const VertexSet& set) {
  set_ = set;
  if (!context_ || !set.positions) set_ = {};
}

void RDKelvor::project() {
  projection_.define(view_, ownMatrix_ ? matrixStore_ : view_.projection, viewport_);
  Vec3f* out = room(projected_, set_.count);
  set_.isProjected = true, ++load_;
  if (detail_) detail_->addVertices(set_.count);
  set_.clipCodesValid = !view_.insideView || !projection_.project(set_.count, set_.positions, out);
  if (set_.clipCodesValid) projection_.clip(set_.count, set_.positions, out, room(clipCodes_, set_.count));
}

const Vec3f* RDKelvor::expandByteColours(size_t count, const uint8_t* rgb) {
  if (!rgb || !count) return nullptr;
  Vec3f* out = room(colourStore_, count);
  for (size_t i = 0; i < count; ++i, rgb += 3) out[i] = {byteToUnit[rgb[0]], byteToUnit[rgb[1]], byteToUnit[rgb[2]]};
  return out;
}

// Takes points in element coordinates as the positions of the set.
void RDKelvor::loadTransformed(const PointArray& points, VertexSet set) {
  set.count = points.size();
  if (!context_ || points.empty()) return load({});
  const kelvor::KelvorPlacement place = kelvor::readPlacement(*context_);
  Vec3f* out = room(positionStore_, set.count);
  set.positions = out;
  const PackedPlacement toView(place.rotation, place.origin);
  points.visit([&](const auto* from) {
    for (size_t i = 0; i < set.count; ++i)
      if constexpr (sizeof(from->x) == sizeof(double))
        out[i] = to<float>(place.rotationD * PointArray::widened(from[i]) + place.translation);
      else
        store(out[i], toView(from[i]));
  });
  load(set);
}

void RDKelvor::setVertexArrays(size_t count, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                               const Vec2f* texCoords) {
  if (normals) hasConstantNormal_ = false;
  guarded([&] {
    load({.count = count, .positions = positions, .normals = normals, .colours = colours, .texCoords = texCoords});
  });
}
void RDKelvor::setVerticesByteColours(size_t count, const Vec3f* positions, const uint8_t* rgb) {
  guarded([&] { load({.count = count, .positions = positions, .colours = expandByteColours(count, rgb)}); });
}
void RDKelvor::setPlainVertices(size_t count, const Vec3f* positions, const Vec3f* projective) {
  hasConstantNormal_ = false;
  guarded([&] { load({.count = count, .positions = positions, .projectiveTexCoords = projective}); });
}

void RDKelvor::loadMeshVertices(size_t count, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                                const Vec2f* texCoords) {
  if (normals) hasConstantNormal_ = false;
  guarded([&] {
    VertexSet set{.colours = colours, .texCoords = texCoords};
    if (normals && context_) {
      const PackedTurn toView(kelvor::readPlacement(*context_).normals);
      Vec3f* out = room(normalStore_, count);
      for (size_t i = 0; i < count; ++i) store(out[i], toView(normals[i]));
      set.normals = out;
    }
    loadTransformed({count, positions}, set);
  });
}
void RDKelvor::loadLineVertices(const PointArray& positions, const Vec3f* colours) {
  guarded([&] { loadTransformed(positions, {.colours = colours}); });
}
void RDKelvor::loadPointVertices(const PointArray& positions, const uint8_t* rgb) {
  guarded([&] { loadTransformed(positions, {.colours = expandByteColours(positions.size(), rgb)}); });
}

void RDKelvor::setConstantNormal(const Vec3f* normal) {
  hasConstantNormal_ = normal != nullptr;
  if (normal) constantNormal_ = *normal;
}
void RDKelvor::setConstantNormalTransformed(const Vec3f* normal) {
  if (!normal || !context_) return setConstantNormal(nullptr);
  const Vec3f n = kelvor::readPlacement(*context_).normals * *normal;
  setConstantNormal(&n);
}

// Loads the vertices that the lists name; false when there is nothing to draw.
bool RDKelvor::loadLists(const TessLists& lists) {
  unload();
  const size_t count = lists.vertexCount;
  if (!context_ || !count) return false;
  const bool faces = lists.triangles || lists.quads;
  VertexSet set{.count = count, .positions = room(positionStore_, count)};
  std::fill_n(positionStore_.begin(), count, Vec3f{});
  if (faces) set.normals = room(normalStore_, count), set.texCoords = room(texCoordStore_, count);
  forEachVertex(lists, [&](const TessVertex& v) {
    if (v.sequence >= count) return;
    positionStore_[v.sequence] = v.position;
    if (faces) normalStore_[v.sequence] = v.normal, texCoordStore_[v.sequence] = {v.u, v.v};
  });
  load(set);
  return true;
}
