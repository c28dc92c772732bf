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
      const Vec3f* corners[4];
      for (size_t i = 0; i < count; ++i) corners[i] = points + indices[i];
      visit(corners, count, {});
    });
  });
}

void ShadowSink::lists(const TessLists& lists) {
  draw(lists.vertexCount, [&](ShadowVolume::VisitFace visit) {
    const auto visitNode = [&](const auto& node) {
      const Vec3f* corners[4];
      size_t count = 0;
      Vec3f normal;
      for (const TessVertex* v : node.vertex) corners[count++] = &v->position, normal += v->normal;
      visit(corners, count, normal);
    };
    forEachNode(lists.triangles, lists.triangleCount, visitNode);
    forEachNode(lists.quads, lists.quadCount, visitNode);
  });
}

// The shadow of a smooth solid on itself begins where the light has faded, or its border would follow the faces. So a
// face on which it fades turns as the surface does in the light. Light too weak to be seen is left out: with each such
// face the shadow on other things gets narrower.
Vec3f ShadowSink::litNormal(const MeshSet& set, const size_t* vertices, size_t count) const {
  const Vec3f& place = set.points[vertices[0]];
  const Vec3f ray = light.hasPosition ? place - light.position : light.direction;
  constexpr float seen = 0.04f;
  float most = -seen * length(ray);
  Vec3f normal;
  for (size_t i = 0; i < count; ++i)
    if (const float away = dot(set.normals[vertices[i]], ray); away < most)
      most = away, normal = set.normals[vertices[i]];
  return normal;
}

void ShadowSink::mesh(const MeshSet& set) {
  const bool fades = set.smooth && set.closed && set.normals;
  draw(set.vertexCount, [&](ShadowVolume::VisitFace visit) {
    set.forEachFace([&](const size_t* vertices, size_t count) {
      const Vec3f* corners[4];
      for (size_t i = 0; i < count; ++i) corners[i] = set.points + vertices[i];
      visit(corners, count, fades ? litNormal(set, vertices, count) : Vec3f());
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
}
