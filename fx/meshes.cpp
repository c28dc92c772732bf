// Triangle meshes with their edges, and the test for triangles too thin to fill.
#include <algorithm>
#include <functional>

#include "draw/thinning.h"
#include "fx/effects.h"

namespace {

LineSet pairsOf(const MeshView& mesh, const TriFaceGroup& group, const Vec3f* points) {
  return {0, {group.vertexCount(), group.part(points)}, group.part(mesh.colours), group.count, group.indices};
}

// Calls visit(group, indices, corners) for each face of a mesh.
template <class Visit>
void forEachMeshFace(const MeshView& mesh, Visit visit) {
  for (size_t i = 0; i < mesh.groupCount; ++i) {
    const TriFaceGroup& group = mesh.groups[i];
    if (!group.isFaces()) continue;
    forEachFace(FaceKind(group.kind), group.count, group.indices, group.vertexCount(),
                [&](const uint16_t* indices, size_t n) { visit(group, indices, n); });
  }
}

float distance2FromLine(const Vec2f& p, const Vec2f& a, const Vec2f& b) {
  const Vec2f d = b - a, q = p - a;
  const float along = dot(d, q), size2 = dot(d, d);
  return size2 > 0 ? (size2 * dot(q, q) - along * along) / size2 : dot(q, q);
}

}  // namespace

void RDFXImp::mesh(const MeshView& mesh) {
  if (!mesh.positions || !mesh.groups) return;
  draw([&] {
    size_t vertexCount = 0;
    for (size_t i = 0; i < mesh.groupCount; ++i)
      vertexCount = std::max(vertexCount, size_t(mesh.groups[i].lastVertex) + 1);
    const bool extracts = options.extractEdges;
    if (mesh.flags & MeshView::Flat) options.extractEdges = false;

    // Faces, lines and silhouettes share the transformed vertices.
    const Vec3f* points = inView(vertexCount, mesh.positions, meshPoints_);
    const Vec3f* normals = normalsInView(vertexCount, mesh.normals, meshNormals_);
    if (options.transformPoints) options.scaleU *= context_->unitScale(), options.scaleV *= context_->unitScale();
    options.transformPoints = 0;

    const bool finds = normals && (options.extractEdges || (silhouetteMode() && mesh.edges));
    const bool marks = mesh.flags & MeshView::MarkedPairs;
    // Between faces that are not filled themselves the marked pairs are seams, else they are all that shows.
    const bool skipsMarked = marks && (!mesh.faces || (!options.fillFaces && (finds || !options.extractEdges)));
    const bool skipsUnmarked = marks && !skipsMarked;
    if (finds) {
      findMeshSilhouettes(mesh, points, normals);
      options.extractEdges = false;
    }

    for (size_t i = 0; mesh.faces && (options.fillFaces || options.extractEdges) && i < mesh.groupCount; ++i) {
      const TriFaceGroup& group = mesh.groups[i];
      if (!group.isFaces()) continue;
      faces({FaceKind(group.kind), group.count, group.indices, group.vertexCount(), group.part(points),
             group.part(normals), nullptr, group.part(mesh.colours), group.part(mesh.texCoords), TexKind::Coordinates});
    }

    {
      const bool outlines = mesh.faces && paints() && (blendPass() || (!wireframe() && extracts && !options.fillFaces));
      const Restore keep(options.outlineMode);
      options.outlineMode |= outlines;
      // Without normals, as before a fill that comes later, nothing was found: then the pairs are drawn by themselves.
      if (mesh.edges && !(finds && silhouetteMode()))
        drawMeshPairs(mesh, points, vertexCount, [&](const TriFaceGroup& group) {
          return !(group.kind & TriFaceGroup::Disabled ? skipsMarked : skipsUnmarked);
        });
      if (finds) helper_.flushSilhouetteEdges();
    }
    if (paints() && mesh.edges && view().edge.hiddenWidth && (!options.fillFaces || silhouetteMode()))
      helper_.flushHiddenEdges();
  });
}

void RDFXImp::drawMeshPairs(const MeshView& mesh, const Vec3f* points, size_t vertexCount,
                            FunctionRef<bool(const TriFaceGroup&)> isDrawn) {
  const auto forEachDrawn = [&](auto visit) {
    for (size_t i = 0; i < mesh.groupCount; ++i) {
      const TriFaceGroup& group = mesh.groups[i];
      if (group.isPairs() && isDrawn(group)) visit(pairsOf(mesh, group, points), group);
    }
  };
  if (!drawsEdges() || silhouetteMode() || helper_.pass() != 0)
    return forEachDrawn([&](const LineSet& pairs, const TriFaceGroup&) { lines(pairs); });

  if (std::none_of(mesh.groups, mesh.groups + mesh.groupCount, std::mem_fn(&TriFaceGroup::isPairs))) return;
  drawnEdges_.begin(vertexCount, points);
  forEachDrawn([&](const LineSet& pairs, const TriFaceGroup& group) {
    forEachSegment(pairs, [&](size_t a, size_t b) { drawnEdges_.add(group.firstVertex + a, group.firstVertex + b); });
  });
  forEachMeshFace(mesh, [&](const TriFaceGroup& group, const uint16_t* indices, size_t n) {
    drawnEdges_.face(group.firstVertex, indices, n, view().def.perspective);
  });
  forEachDrawn([&](const LineSet& pairs, const TriFaceGroup& group) { lines(overFaces(pairs, group.firstVertex)); });
}

void RDFXImp::findMeshSilhouettes(const MeshView& mesh, const Vec3f* points, const Vec3f* normals) {
  // Where edges are drawn as silhouettes, the mesh's own edges are among them.
  const TriFaceGroup* const end = mesh.groups + mesh.groupCount;
  const bool findsPairs = silhouetteMode() && std::any_of(mesh.groups, end, std::mem_fn(&TriFaceGroup::isPairs));
  size_t corners = 0;
  for (size_t i = 0; i < mesh.groupCount; ++i) corners += mesh.groups[i].count;
  helper_.findSilhouettes(findsPairs ? corners / 2 : 0, [&](SilhouetteFinder& finder) {
    forEachMeshFace(mesh, [&](const TriFaceGroup& group, const uint16_t* indices, size_t n) {
      finder.face(indices, n, group.part(points), group.part(normals));
    });
    for (size_t i = 0; findsPairs && i < mesh.groupCount; ++i) {
      if (!mesh.groups[i].isPairs()) continue;
      const LineSet pairs = pairsOf(mesh, mesh.groups[i], points);
      forEachSegment(pairs, [&](size_t a, size_t b) {
        finder.pair(pairs.points.float3()[a], pairs.points.float3()[b], coloursOf(pairs, a, b));
      });
    }
  });
}

// Edges at the depth of their faces would be hidden by them here and there.
LineSet RDFXImp::overFaces(const LineSet& pairs, size_t firstVertex) {
  const Vec3f* points = pairs.points.float3();
  edgePoints_.clear();
  edgeColours_.clear();
  forEachSegment(pairs, [&](size_t a, size_t b) {
    const auto slope = drawnEdges_.take(firstVertex + a, firstVertex + b);
    if (!slope) return;
    const auto [p, q] = helper_.movedOut(points[a], points[b], *slope);
    edgePoints_.insert(edgePoints_.end(), {p, q});
    if (pairs.colours) edgeColours_.insert(edgeColours_.end(), {pairs.colours[a], pairs.colours[b]});
  });
  return {LineFlag::Segments, {edgePoints_.size(), edgePoints_.data()}, pairs.colours ? edgeColours_.data() : nullptr};
}

bool isThinTriangleOnScreen(const RDDrawContext& context, const PointArray& corners) {
  const RDRenderState& view = *context.renderState;
  Vec2f seen[3];
  corners.visit([&]<class Point>(const Point* points) {
    const thinning::ToView<Point> toView(context.placement);
    for (size_t i = 0; i < 3; ++i) {
      const Vec3f p = toView(points[i]);
      const float k = view.def.perspective ? -(view.def.distance / p.z) : 1;
      seen[i] = {p.x * k, p.y * k};
    }
  });
  float pixel = 1 / view.pixelsPerUnit[0];
  if (context.edgesOn) pixel *= float(view.edge.width);
  const float limit = 0.9f * pixel * pixel;
  for (size_t i = 0; i < 3; ++i)
    if (distance2FromLine(seen[i], seen[(i + 1) % 3], seen[(i + 2) % 3]) < limit) return true;
  return false;
}
