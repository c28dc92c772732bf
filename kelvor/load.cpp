// Loads vertices in every form that callers have them.
#include <algorithm>

#include "draw/tess_lists.h"
#include "kelvor/rdkelvor.h"

void RDKelvor::load(const kelvor::VertexSet& set) {
  vertices_.load(context_ && set.positions ? set : kelvor::VertexSet());
}

// In element coordinates.
void RDKelvor::load(const PointArray& points, const Vec3f* normals, const kelvor::VertexSet& set) {
  if (!context_ || points.empty()) return vertices_.load({});
  vertices_.load(points, normals, set, *context_);
}

void RDKelvor::project() {
  vertices_.project(seen_);
  if (detail_) detail_->addVertices(vertices_.count);
}

void RDKelvor::setVertexArrays(size_t count, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                               const Vec2f* texCoords) {
  if (normals) hasConstantNormal_ = false;
  load({.count = count, .positions = positions, .normals = normals, .colours = colours, .texCoords = texCoords});
}
void RDKelvor::setVerticesByteColours(size_t count, const Vec3f* positions, const uint8_t* rgb) {
  guarded([&] { load({.count = count, .positions = positions, .colours = vertices_.expand(count, rgb, byteToUnit)}); });
}
void RDKelvor::setPlainVertices(size_t count, const Vec3f* positions, const Vec3f* projective) {
  hasConstantNormal_ = false;
  load({.count = count, .positions = positions, .projectiveTexCoords = projective});
}

void RDKelvor::loadMeshVertices(size_t count, const Vec3f* positions, const Vec3f* normals, const Vec3f* colours,
                                const Vec2f* texCoords) {
  if (normals) hasConstantNormal_ = false;
  guarded([&] { load({count, positions}, normals, {.colours = colours, .texCoords = texCoords}); });
}
void RDKelvor::loadLineVertices(const PointArray& positions, const Vec3f* colours) {
  guarded([&] { load(positions, nullptr, {.colours = colours}); });
}
void RDKelvor::loadPointVertices(const PointArray& positions, const uint8_t* rgb) {
  guarded([&] { load(positions, nullptr, {.colours = vertices_.expand(positions.size(), rgb, byteToUnit)}); });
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
  const kelvor::Vertices::Room room = vertices_.makeRoom(count, faces);
  std::fill_n(room.positions, count, Vec3f{});
  forEachVertex(lists, [&](const TessVertex& v) {
    if (v.sequence >= count) return;
    room.positions[v.sequence] = v.position;
    if (faces) room.normals[v.sequence] = v.normal, room.texCoords[v.sequence] = {v.u, v.v};
  });
  load({.count = count, .positions = room.positions, .normals = room.normals, .texCoords = room.texCoords});
  return true;
}
