// The faces between rings: the side of a cone or a surface of revolution, and its caps.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/vec.h"
#include "draw/rdfx.h"

// The ring to use for the last one: that of a closed surface is the first again, where it lies nearly there.
size_t ringOf(const RingStack& stack, size_t ring);

// Keeps its memory from one solid to the next.
class RingMesh {
 public:
  // The first ring of a cone has no fewer segments than the second. `blendsNormals`: those between corners count.
  void build(const ConeSet& set, bool blendsNormals = false);
  void build(const RingStack& stack);

  // Of all vertices, those of the caps after the side's. Null when the rings had none.
  size_t vertexCount() const { return positions_.size(); }
  const Vec3f* positions() const { return positions_.data(); }
  const Vec3f* normals() const { return normals_.empty() ? nullptr : normals_.data(); }
  const Vec3f* sideNormals() const { return sideNormals_.empty() ? normals() : sideNormals_.data(); }  // of its faces
  const Vec2f* texCoords() const { return texCoords_.empty() ? nullptr : texCoords_.data(); }

  const std::vector<TriFaceGroup>& side() const { return groups_; }
  struct Cap {
    TriFaceGroup faces;  // no indices: there is none
    Vec3f normal;
    float width = 0, height = 0;  // of the texture
    std::vector<uint16_t> indices;
  };
  const Cap& cap(bool last) const { return caps_[last]; }

  // Calls f for the segments of the first and the last ring, by the vertices of a cap where there is one, unless one
  // ring lies on the other.
  template <class F>
  void forEachRimEdge(F f) const {
    const auto edge = [&](size_t i, size_t j) {
      if (positions_[i] != positions_[j]) f(i, j);
    };
    for (const bool last : {false, true}) {
      if (!hasRims_) return;
      const TriFaceGroup& cap = caps_[last].faces;  // its last vertex is the middle
      const size_t row = last ? rows_.size() - 2 : 0, first = cap.indices ? cap.firstVertex : rows_[row],
                   end = cap.indices ? cap.lastVertex : rows_[row + 1];
      for (size_t i = first; i + 1 < end; ++i) edge(i, i + 1);
      if (cap.indices) edge(end - 1, first);
    }
  }
  std::span<const Vec3f> rim(bool last) const {
    if (!hasRims_) return {};
    const size_t row = last ? rows_.size() - 2 : 0;
    return {&positions_[rows_[row]], rows_[row + 1] - rows_[row]};
  }
  // Whether nobody can see the faces from inside.
  bool closed() const { return closed_; }

 private:
  void begin(size_t faces);
  void addAttributes(const RingSurface& surface, const Ring* normals, size_t segments, float v);
  void join();
  void addFace(size_t firstVertex, size_t lastVertex, FaceKind kind, const size_t* vertices);
  void buildCap(bool last, const Ring& ring, const Vec3f& other);
  size_t segments(size_t row) const { return rows_[row + 1] - rows_[row] - 1; }

  std::vector<Vec3f> positions_, normals_, sideNormals_;
  std::vector<Vec2f> texCoords_;
  std::vector<size_t> rows_;                 // first vertices, and the end
  std::vector<uint16_t> triangles_, quads_;  // the groups lead into them
  std::vector<TriFaceGroup> groups_;
  size_t open_[2] = {};  // one past the group of triangles and of quads that takes more
  Cap caps_[2];
  bool closed_ = false, hasRims_ = true;
};
