#include "fx/kelvor_sink.h"

#include "kelvor/rdkelvor.h"
#include "draw/draw_context.h"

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
