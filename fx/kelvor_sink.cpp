/*
 * Hands each primitive to the soft target of the context, first its vertices and then the call
 * that draws them. Points that still need the transform are loaded through the target, and the
 * others are given as arrays that are already in view. Points, lines, faces, lists and glyphs do
 * nothing without a target, but cone and ringStack need one to be there.
 */
#include "fx/kelvor_sink.h"

#include "draw/draw_context.h"
#include "fx/ring_mesh.h"
#include "kelvor/rdkelvor.h"

void KelvorSink::points(const PointArray& points, const uint8_t* colours) {
  RDKelvor* kelvor = context_->softTarget;
  if (!kelvor || points.empty()) return;
  // The target is shared by all primitives, so a constant normal that faces set earlier must not
  // stay in force here.
  kelvor->setConstantNormal(nullptr);
  if (transforms(points))
    kelvor->loadPointVertices(points, colours);
  else
    kelvor->setVerticesByteColours(points.size(), inView(points, widened_), colours);
  kelvor->drawPoints();
}

void KelvorSink::lines(const LineSet& set) {
  RDKelvor* kelvor = context_->softTarget;
  if (!kelvor || set.points.size() < 2) return;
  kelvor->setConstantNormal(nullptr);
  if (transforms(set.points))
    kelvor->loadLineVertices(set.points, set.colours);
  else
    kelvor->setVertexArrays(set.points.size(), inView(set.points, widened_), nullptr, set.colours);
  if (set.indices)
    kelvor->drawIndexedLines(set.flags, set.indexCount, set.indices);
  else
    kelvor->drawLineStrings(set.flags);
}

void KelvorSink::faces(const FaceSet& set) {
  RDKelvor* kelvor = context_->softTarget;
  if (!kelvor) return;
  const bool transform = options_->transformPoints;
  // Normals of the vertices take precedence over a constant one.
  const Vec3f* normal = set.normals ? nullptr : set.constantNormal;
  // Faces without colours or texture data go down in a single call, which is also the only one
  // that passes on areStored.
  if (transform && !set.colours && set.texKind == TexKind::None)
    return kelvor->drawElementFaces({set.vertexCount, set.positions, set.normals, normal, int(set.kind), set.indexCount,
                                     set.indices, set.areStored});
  if (transform)
    kelvor->setConstantNormalTransformed(normal);
  else
    kelvor->setConstantNormal(normal);

  // The type behind texData depends on texKind: Vec2f for coordinates, Vec3f for wide lines. The
  // latter are used only when nothing is to be transformed; otherwise texCoords stays null for
  // them.
  const auto* texCoords = set.texKind == TexKind::Coordinates ? static_cast<const Vec2f*>(set.texData) : nullptr;
  if (transform)
    kelvor->loadMeshVertices(set.vertexCount, set.positions, set.normals, set.colours, texCoords);
  else if (set.texKind == TexKind::WideLine && set.texData)
    kelvor->setPlainVertices(set.vertexCount, set.positions, static_cast<const Vec3f*>(set.texData));
  else
    kelvor->setVertexArrays(set.vertexCount, set.positions, set.normals, set.colours, texCoords);
  kelvor->drawIndexed(int(set.kind), set.indexCount, set.indices);
}

void KelvorSink::lists(const TessLists& lists) {
  if (RDKelvor* kelvor = context_->softTarget) kelvor->drawMesh(0, lists);
}

void KelvorSink::glyphs(const GlyphRun& run) {
  if (RDKelvor* kelvor = context_->softTarget) kelvor->drawGlyphs(run);
}

void KelvorSink::cone(const ConeSet& set) { context_->softTarget->drawSolid(set); }

// Needs at least one ring, as the index of the last would wrap around otherwise.
void KelvorSink::ringStack(const RingStack& stack) {
  const size_t last = stack.rings.size() - 1, source = ringOf(stack, last);
  if (source == last) return context_->softTarget->drawSolid(stack);
  RingStack closed = stack;
  // The last ring becomes an exact copy of the one it repeats, so that no rounding is left between
  // them: if ringOf gives 0 for ring 8, ring 8 is overwritten with ring 0, and its normals
  // likewise. This happens in member copies, which leave the caller's stack as it was and last
  // until the solid is drawn.
  rings_.assign(stack.rings.begin(), stack.rings.end()), rings_[last] = rings_[source];
  closed.rings = rings_;
  if (stack.normals) {
    ringNormals_.assign(stack.normals, stack.normals + rings_.size()), ringNormals_[last] = ringNormals_[source];
    closed.normals = ringNormals_.data();
  }
  context_->softTarget->drawSolid(closed);
}
