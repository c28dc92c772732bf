#include "fx/kelvor_sink.h"

#include "draw/draw_context.h"
#include "fx/ring_mesh.h"
#include "kelvor/rdkelvor.h"

void KelvorSink::points(const PointArray& points, const uint8_t* colours) {
  RDKelvor* kelvor = context_->softTarget;
  if (!kelvor || points.empty()) return;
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
  const bool transform = options_->transformPoints != 0;
  const Vec3f* normal = set.normals ? nullptr : set.constantNormal;
  if (transform)
    kelvor->setConstantNormalTransformed(normal);
  else
    kelvor->setConstantNormal(normal);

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

void KelvorSink::cone(const ConeSet& set) {
  RDKelvor& kelvor = *context_->softTarget;
  kelvor.setConstantNormal(nullptr);
  const Ring &near = set.rings[0], &far = set.rings[1];
  const size_t n = near.pointCount();
  kelvor.setMesh({.total = 2 * n, .ring = near, .normals = set.normals, .rawNormals = set.unitNormals});
  kelvor.offsetVertexRange(n, n, far, 0);
  kelvor.drawQuadStrip();
  if (set.caps[0]) kelvor.drawPolygonFan(0, n, near.centre, near.a, near.b);
  if (set.caps[1]) kelvor.drawPolygonFan(n, n, far.centre, far.a, far.b);
}

void KelvorSink::ringStack(const RingStack& stack) {
  RDKelvor& kelvor = *context_->softTarget;
  kelvor.setConstantNormal(nullptr);
  size_t total = 0, start = 0;
  for (size_t r = 0; r < stack.rings.size(); ++r) total += stack.rings[ringOf(stack, r)].pointCount();
  segments_.clear();
  for (size_t r = 0; r < stack.rings.size(); ++r) {
    const size_t source = ringOf(stack, r);
    const Ring& ring = stack.rings[source];
    kelvor.setMesh({.total = r ? 0 : total,
                    .start = start,
                    .ring = ring,
                    .normals = stack.normals ? &stack.normals[source] : nullptr,
                    .rawNormals = stack.unitNormals});
    segments_.push_back(int32_t(ring.segments));
    start += ring.pointCount();
  }
  kelvor.drawStitchedRows(segments_.size(), segments_.data());
  if (stack.closed) return;
  const Ring &first = stack.rings.front(), &last = stack.rings.back();
  if (stack.caps[0]) kelvor.drawPolygonFan(0, first.pointCount(), first.centre, first.a, first.b);
  if (stack.caps[1]) kelvor.drawPolygonFan(total - last.pointCount(), last.pointCount(), last.centre, last.a, last.b);
}
