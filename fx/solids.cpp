// Cones and surfaces of revolution.
#include <utility>

#include "draw/colour.h"
#include "fx/effects.h"

bool RDFXImp::isPlain(const RingSurface& surface) const {
  return sink_ == &kelvor_ && context_->softTarget && !surface.edges && !options.extractEdges && options.fillFaces &&
         !surface.texCoords && !context_->fillTexture && !options.texture;
}

// Solids hardly lie in a plane with lines.
static bool maySkipSolids(const RDDrawContext* context) { return context && context->lineOrder == LineOrder::Marked; }

void RDFXImp::cone(const ConeSet& given) {
  if (maySkipSolids(context_)) return;
  draw([&] {
    ConeSet set = given;
    if (set.rings[0].segments < set.rings[1].segments) {
      std::swap(set.rings[0], set.rings[1]);
      std::swap(set.caps[0], set.caps[1]);
      std::swap(set.v[0], set.v[1]);
    }
    if (set.rings[0].segments == 0) return;
    options.transformPoints = false;
    if (paints()) selectDrawState(false, set.normals);  // the last texture does not count
    if (isPlain(set)) return kelvor_.cone(set);
    ringMesh_.build(set, blendsNormals(*context_));
    drawRingMesh(set.edges);
  });
}

void RDFXImp::ringStack(const RingStack& stack) {
  if (stack.rings.size() < 2 || maySkipSolids(context_)) return;
  draw([&] {
    options.transformPoints = false;
    if (paints()) selectDrawState(false, stack.normals);
    if (isPlain(stack)) return kelvor_.ringStack(stack);
    ringMesh_.build(stack);
    drawRingMesh(stack.edges);
  });
}

void RDFXImp::drawRingMesh(bool edges) {
  const RingMesh& mesh = ringMesh_;
  const auto forEachGroup = [&](auto visit) {
    for (const TriFaceGroup& group : mesh.side()) visit(group);
    for (const bool last : {false, true})
      if (mesh.cap(last).faces.indices) visit(mesh.cap(last).faces);
  };
  const auto forEachRingFace = [&](MeshSet::VisitFace visit) {
    forEachGroup([&](const TriFaceGroup& group) {
      const size_t corners = group.kind;
      for (size_t i = 0; i + corners <= group.count; i += corners) {
        size_t vertices[4];
        for (size_t k = 0; k < corners; ++k) vertices[k] = size_t(group.firstVertex) + group.indices[i + k];
        visit(vertices, corners);
      }
    });
  };
  const auto forEachRimEdge = [&](MeshSet::VisitEdge visit) {
    mesh.forEachRimEdge([&](size_t a, size_t b) { visit({a, b}); });
  };
  const auto faceSet = [&](const TriFaceGroup& group) -> FaceSet {
    return {.kind = FaceKind(group.kind),
            .indexCount = group.count,
            .indices = group.indices,
            .vertexCount = group.vertexCount(),
            .positions = group.part(mesh.positions()),
            .texData = group.part(mesh.texCoords()),
            .texKind = mesh.texCoords() ? TexKind::Coordinates : TexKind::None};
  };
  const auto drawFaces = [&] {
    for (const TriFaceGroup& group : mesh.side()) {
      FaceSet side = faceSet(group);
      side.normals = group.part(mesh.sideNormals());
      faces(side);
    }
    // A cap has no silhouettes, and its texture has its own size.
    const Restore edgesBack(options.extractEdges, false);
    const Restore spanBack(textureSpan_);
    for (const bool last : {false, true}) {
      const RingMesh::Cap& cap = mesh.cap(last);
      if (!cap.faces.indices) continue;
      textureSpan_.length = {cap.width, cap.height};
      FaceSet flat = faceSet(cap.faces);
      if (mesh.normals()) flat.constantNormal = &cap.normal;
      faces(flat);
    }
  };
  const auto drawEdges = [&] {
    for (const bool last : {false, true}) {
      const std::span<const Vec3f> rim = mesh.rim(last);
      if (rim.size() > 1) lines({LineFlag::SmoothOutline, {rim.size(), rim.data()}});
    }
  };
  drawMeshSet({.vertexCount = mesh.vertexCount(),
               .points = mesh.positions(),
               .normals = mesh.normals(),
               .closed = mesh.closed(),
               .smooth = true,
               .forEachFace = forEachRingFace,
               .forEachEdge = forEachRimEdge,
               .drawFaces = drawFaces,
               .drawEdges = drawEdges},
              edges, true);
}
