// Makes the TriFace of an element: takes vertices, faces and edges in batches that fit 16-bit indices.
#pragma once

#include <array>

#include "displaylist/builder.h"
#include "draw/rdfx.h"
#include "geometry/meshes/index_hash.h"
#include "geometry/meshes/mesh_triangles.h"
#include "geometry/meshes/tri_face.h"

inline uint64_t hashOf(const MeshVertex& v) { return hashOf(v.position, v.normal, v.texture, v.colour); }

class TriFaceBuilder {
 public:
  // Has room for about so many triangles.
  TriFaceBuilder(std::pmr::memory_resource* memory, size_t triangleCount);

  // The number of a vertex in the open batch, which takes up to 65,536 of them.
  uint16_t vertex(const MeshVertex& v);
  void triangle(uint16_t a, uint16_t b, uint16_t c) { add(triangles, {a, b, c}); }
  void triangle(const MeshCorner* corners);  // with its edges
  void quad(uint16_t a, uint16_t b, uint16_t c, uint16_t d) { add(quads, {a, b, c, d}); }
  void edge(uint16_t a, uint16_t b, MeshEdgeKind kind = MeshEdgeKind::Visible);
  // How much the open batch holds.
  size_t vertexCount() const { return vertices_.size() - batchStart_; }
  size_t largestList() const;
  // Further vertices are numbered afresh.
  void closeBatch();

  // Links the mesh to the open element and grows its range; null without faces, or when a position does not fit a
  // float.
  TriFace* finish(OpenElementState& element, const MeshArrays& arrays, uint32_t flags);

 private:
  enum List { triangles, quads, pairs, smoothPairs, listCount };
  void add(List list, std::initializer_list<uint16_t> indices) { open_[list].insert(open_[list].end(), indices); }
  void takeArrays(TriFace& mesh, OpenElementState& element, const MeshArrays& arrays) const;

  std::pmr::vector<MeshVertex> vertices_;
  std::pmr::vector<TriFaceGroup> groups_;  // their indices follow from those of the groups before
  std::pmr::vector<uint16_t> indices_;
  // Of the open batch.
  size_t batchStart_ = 0;
  IndexHash numbers_;
  std::array<std::pmr::vector<uint16_t>, listCount> open_;
};
