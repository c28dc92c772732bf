#include "fx/kelvor_sink.h"

#include "kelvor/rdkelvor.h"
#include "view/draw_context.h"

void KelvorSink::points(const PointArray& points, const uint8_t* colours) {
  RDKelvor* kelvor = context_->softTarget;
  if (!kelvor || points.empty()) return;
  const size_t n = points.size();
  kelvor->setConstantNormal(nullptr);
  if (!transforms(points)) {
    kelvor->setVerticesByteColours(n, inView(points, widened_), colours);
  } else {
    switch (points.kind()) {
      case PointArray::Kind::Float3:
        kelvor->loadPointVerticesFloat(n, points.float3(), colours);
        break;
      case PointArray::Kind::Float2:
        kelvor->loadPointVerticesFloat2d(n, points.float2(), colours);
        break;
      case PointArray::Kind::Double3:
        kelvor->loadPointVertices3d(n, points.double3(), colours);
        break;
      case PointArray::Kind::Double2:
        kelvor->loadPointVertices2d(n, points.double2(), colours);
        break;
    }
  }
  kelvor->drawPoints();
}

void KelvorSink::lines(const LineSet& set) {
  RDKelvor* kelvor = context_->softTarget;
  const PointArray& points = set.points;
  if (!kelvor || points.size() < 2) return;
  const size_t n = points.size();
  kelvor->setConstantNormal(nullptr);
  if (!transforms(points)) {
    kelvor->setVertexArrays(n, inView(points, widened_), nullptr, set.colours);
  } else {
    switch (points.kind()) {
      case PointArray::Kind::Float3:
        kelvor->loadMeshVertices(n, points.float3(), nullptr, set.colours);
        break;
      case PointArray::Kind::Float2:
        kelvor->loadLineVerticesFloat(n, points.float2(), set.colours);
        break;
      case PointArray::Kind::Double3:
        kelvor->loadLineVertices3d(n, points.double3(), set.colours);
        break;
      case PointArray::Kind::Double2:
        kelvor->loadLineVertices2d(n, points.double2(), set.colours);
        break;
    }
  }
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
