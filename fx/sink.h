// Where primitives end: painted, tested against the cursor or exported.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "draw/rdfx.h"
#include "draw/tess_lists.h"
#include "fx/edge_list.h"

// How the following primitives are drawn. Every draw operation leaves the options as it found them.
struct DrawOptions {
  bool transformPoints = false;
  TextureRecord* texture = nullptr;
  Role role = Role::Area;
  bool lineState = false, softRims = false, meshFlag = false;
  bool extractEdges = false, fillFaces = true;
  bool outlineMode = false, sideFlag = false, normalsOut = false, solid = false, deferPolygons = false;
};

class Sink {
 public:
  virtual ~Sink() = default;
  // The context of a paint, and the options that hold for each call.
  void bind(RDDrawContext* context, const DrawOptions* options) { context_ = context, options_ = options; }

  // Points in floats are transformed when the options say so, points in doubles always.
  virtual void points(const PointArray& points, const uint8_t* colours) = 0;
  virtual void lines(const LineSet& set) = 0;
  virtual void faces(const FaceSet& set) = 0;
  virtual void lists(const TessLists& lists) = 0;  // the faces of numbered lists in view coordinates
  // Characters, where it fills their areas; else they come as faces.
  virtual bool fillsGlyphs() const { return false; }
  virtual void glyphs(const GlyphRun&) {}

 protected:
  bool transforms(const PointArray& points) const { return !points.isFloat() || options_->transformPoints; }
  // The points in view coordinates: where they are when they are that already, else in `store`.
  const Vec3f* inView(const PointArray& points, std::vector<Vec3f>& store) const;

  RDDrawContext* context_ = nullptr;
  const DrawOptions* options_ = nullptr;
};

// Any points in view coordinates; floats as they are unless `transform` is set.
void toView(const RDDrawContext& context, const PointArray& points, bool transform, std::vector<Vec3f>& out);

// Colours of two points of a line string.
inline EndColours coloursOf(const LineSet& set, size_t i, size_t j) {
  return set.colours ? EndColours{&set.colours[i], &set.colours[j]} : EndColours{};
}

// Calls visit(i, j) for each segment of a line string that names existing points.
template <class Visit>
void forEachSegment(const LineSet& set, Visit visit) {
  const size_t n = set.points.size();
  if (set.indices) {
    for (size_t k = 0; k + 1 < set.indexCount; k += 2)
      if (set.indices[k] < n && set.indices[k + 1] < n) visit(size_t(set.indices[k]), size_t(set.indices[k + 1]));
  } else {
    const size_t step = set.flags & LineFlag::Segments ? 2 : 1;
    for (size_t i = 0; i + 1 < n; i += step) visit(i, i + 1);
  }
}

// Calls visit(indices, corners) for each whole face whose vertices exist.
template <class Visit>
void forEachFace(FaceKind kind, size_t indexCount, const uint16_t* indices, size_t vertexCount, Visit visit) {
  const auto corners = size_t(kind);
  for (size_t k = 0; k + corners <= indexCount; k += corners) {
    bool exists = true;
    for (size_t c = 0; c < corners; ++c) exists &= indices[k + c] < vertexCount;
    if (exists) visit(indices + k, corners);
  }
}

// A convex polygon in view coordinates: a triangle or quad, and what is left of it inside the six planes. A quad that
// crosses itself can gain a corner for each of its sides that a plane cuts.
struct ConvexFace {
  static constexpr size_t Capacity = 42;
  size_t count = 0;
  Vec3f corners[Capacity];

  // Cuts the polygon to the inside of the planes. False when nothing is left, or when a corner is not finite.
  bool clip(const Plane* planes);
};

// Calls visit(corners, normals, count) for each face of the lists, with the positions and normals of its vertices.
template <class Visit>
void forEachFace(const TessLists& lists, Visit visit) {
  const auto visitNode = [&](const auto& node) {
    Vec3f corners[4], normals[4];
    size_t n = 0;
    for (const TessVertex* v : node.vertex) corners[n] = v->position, normals[n++] = v->normal;
    visit(corners, normals, n);
  };
  forEachNode(lists.triangles, lists.triangleCount, visitNode);
  forEachNode(lists.quads, lists.quadCount, visitNode);
}
