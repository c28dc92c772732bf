#include "fx/shadow_sink.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "base/batch_limits.h"
#include "draw/draw_context.h"
#include "draw/rdglib_d3d.h"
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

// The shadow of a smooth surface on itself begins where the light has faded, or its border would follow the faces: those
// that still have light at a corner are told, with their normal on the side that is seen.
void ShadowSink::addSurface(ShadowVolume::Face& face, const Vec3f* const* normals) const {
  for (size_t i = 0; i < face.count; ++i) face.surface += *normals[i];
  const Vec3f& place = *face.corners[0];
  const bool back = (context_->renderState->def.perspective ? -dot(face.surface, place) : face.surface.z) < 0;
  for (size_t i = 0; i < face.count; ++i) {
    const float away = dot(*normals[i], light.hasPosition ? *face.corners[i] - light.position : light.direction);
    if (back ? away > 0 : away < 0) face.fading = back ? -face.surface : face.surface;
  }
}

void ShadowSink::lists(const TessLists& lists) {
  draw(lists.vertexCount, [&](ShadowVolume::VisitFace visit) {
    const auto visitNode = [&](const auto& node) {
      ShadowVolume::Face face{};
      const Vec3f* normals[4];
      for (const TessVertex* v : node.vertex) normals[face.count] = &v->normal, face.corners[face.count++] = &v->position;
      addSurface(face, normals);
      visit(face);
    };
    forEachNode(lists.triangles, lists.triangleCount, visitNode);
    forEachNode(lists.quads, lists.quadCount, visitNode);
  });
}

void ShadowSink::mesh(const MeshSet& set) {
  const bool smooth = set.smooth && set.normals;
  draw(set.vertexCount, [&](ShadowVolume::VisitFace visit) {
    set.forEachFace([&](const size_t* vertices, size_t count) {
      ShadowVolume::Face face{{}, count};
      const Vec3f* normals[4];
      for (size_t i = 0; i < count; ++i) {
        face.corners[i] = set.points + vertices[i];
        if (smooth) normals[i] = set.normals + vertices[i];
      }
      if (smooth) addSurface(face, normals);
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
  RDKelvor* const kelvor = context_->softTarget;
  RDGlibD3D* const device = context_->deviceGlib;
  if (!kelvor && !device) return;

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
      const FaceSet faces{.kind = FaceKind(corners),
                          .indexCount = count,
                          .indices = numbers.data(),
                          .vertexCount = count,
                          .positions = &vertices[first]};
      if (device) {
        device->faces(faces, false);
        continue;
      }
      kelvor->setVertexArrays(count, faces.positions);
      kelvor->drawIndexed(corners, count, faces.indices);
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
