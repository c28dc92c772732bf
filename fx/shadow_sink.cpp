#include "fx/shadow_sink.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "base/batch_limits.h"
#include "draw/draw_context.h"
#include "kelvor/rdkelvor.h"

void ShadowSink::faces(const FaceSet& set) {
  const Vec3f* points = inView({set.vertexCount, set.positions}, view_);
  draw(set.vertexCount, [&](ShadowVolume::VisitFace visit) {
    forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* indices, size_t count) {
      ShadowVolume::Face face{{}, count};
      for (size_t i = 0; i < count; ++i) face.corners[i] = points + indices[i];
      visit(face);
    });
  });
}

void ShadowSink::lists(const TessLists& lists) {
  draw(lists.vertexCount, [&](ShadowVolume::VisitFace visit) {
    const auto visitNode = [&](const auto& node) {
      ShadowVolume::Face face{};
      for (const TessVertex* v : node.vertex) face.corners[face.count++] = &v->position, face.surface += v->normal;
      visit(face);
    };
    forEachNode(lists.triangles, lists.triangleCount, visitNode);
    forEachNode(lists.quads, lists.quadCount, visitNode);
  });
}

// The shadow of a smooth solid on itself begins where the light has faded, or its border would follow the faces. Gives
// the normal of a face that still has light at a corner.
Vec3f ShadowSink::fadingNormal(const MeshSet& set, const size_t* vertices, size_t count) const {
  Vec3f normal;
  bool lit = false;
  for (size_t i = 0; i < count; ++i) {
    const Vec3f &n = set.normals[vertices[i]], &place = set.points[vertices[i]];
    lit |= dot(n, light.hasPosition ? place - light.position : light.direction) < 0;
    normal += n;
  }
  return lit ? normal : Vec3f();
}

void ShadowSink::mesh(const MeshSet& set) {
  const bool fades = set.smooth && set.closed && set.normals;
  draw(set.vertexCount, [&](ShadowVolume::VisitFace visit) {
    set.forEachFace([&](const size_t* vertices, size_t count) {
      ShadowVolume::Face face{{}, count};
      for (size_t i = 0; i < count; ++i) face.corners[i] = set.points + vertices[i];
      if (fades) face.fading = fadingNormal(set, vertices, count);
      visit(face);
    });
  });
}

void ShadowSink::release() {
  volume_ = {};
  view_ = {};
}

void ShadowSink::draw(size_t edges, FunctionRef<void(ShadowVolume::VisitFace)> forEachFace) {
  volume_.build(light, nearDepth, withCasters, edges, forEachFace);
  RDKelvor* kelvor = context_->softTarget;
  if (!kelvor) return;

  // Each face has vertices of its own.
  constexpr size_t most = batchLimits::faceVertices / 12 * 12;
  static const auto numbers = [] {
    std::array<uint16_t, most> n;
    std::iota(n.begin(), n.end(), uint16_t(0));
    return n;
  }();
  const auto drawAll = [&](int corners, const std::vector<Vec3f>& vertices) {
    for (size_t first = 0; first < vertices.size(); first += most) {
      const size_t count = std::min(most, vertices.size() - first);
      kelvor->setVertexArrays(count, &vertices[first]);
      kelvor->drawIndexed(corners, count, numbers.data());
    }
  };
  drawAll(4, volume_.quads());
  drawAll(3, volume_.triangles());
  if (volume_.fading().empty()) return;
  // Nearer than the faces themselves by the size of a pixel, on the same pixels.
  const RDRenderState& view = *context_->renderState;
  const float pixel = 1 / view.pixelsPerUnit[0], nearer = view.def.perspective ? 1 - pixel / view.def.distance : 1;
  view_ = volume_.fading();
  for (Vec3f& p : view_) p = view.def.perspective ? p * nearer : Vec3f{p.x, p.y, p.z + pixel};
  drawAll(3, view_);
}
