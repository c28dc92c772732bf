// Triangle meshes with their edges, and the test for triangles too thin to fill.
#include <algorithm>
#include <span>

#include "draw/thinning.h"
#include "draw/tri_face_adjacency.h"
#include "fx/effects.h"

namespace {

float distance2FromLine(const Vec2f& p, const Vec2f& a, const Vec2f& b) {
  const Vec2f d = b - a, q = p - a;
  const float along = dot(d, q), size2 = dot(d, d);
  return size2 > 0 ? (size2 * dot(q, q) - along * along) / size2 : dot(q, q);
}

Vec2f seenAt(const RDRenderState& view, const Vec3f& p) {
  const float k = view.def.perspective ? -(view.def.distance / p.z) : 1;
  return {p.x * k, p.y * k};
}

// The square of a distance at which two edges of this width leave nothing between them.
float thinness(const RDRenderState& view, int width) {
  const float size = float(width) / view.pixelsPerUnit[0];
  return 0.9f * size * size;
}

// Whether the corners of a quad lie so near to one of its sides that only its outline would show.
bool isThinQuad(const RDDrawContext& context, const TriFaceGroup& quad, const Vec3f* points) {
  const RDRenderState& view = *context.renderState;
  Vec2f seen[4];
  for (size_t i = 0; i < 4; ++i) {
    if (quad.indices[i] >= quad.vertexCount()) return false;
    seen[i] = seenAt(view, quad.part(points)[quad.indices[i]]);
  }
  const float limit = thinness(view, context.edge.width);
  for (size_t i = 0; i < 4; ++i) {
    const Vec2f &a = seen[i], &b = seen[(i + 1) % 4];
    if (distance2FromLine(seen[(i + 2) % 4], a, b) < limit && distance2FromLine(seen[(i + 3) % 4], a, b) < limit)
      return true;
  }
  return false;
}

}  // namespace

// Whether the back end can make it of its own vertices. Those that several groups have are placed once.
bool RDFXImp::isPlain(const MeshView& mesh) {
  if (!paints() || !context_->softTarget || !options.transformPoints || mesh.edges || !mesh.faces || !mesh.normals ||
      mesh.colours || options.extractEdges || !options.fillFaces || !context_->placement.orthonormal ||
      isMirrored(*context_))
    return false;
  uint32_t next = 0;
  for (const TriFaceGroup& group : std::span(mesh.groups, mesh.groupCount)) {
    if (!group.isFaces()) continue;
    if (group.firstVertex < next) return false;
    next = group.lastVertex + 1;
  }
  selectDrawState(false, true);
  return !context_->look.texture;
}

void RDFXImp::mesh(const MeshView& mesh) {
  if (!mesh.positions || !mesh.groups) return;
  draw([&] {
    const TriFaceGroup *const begin = mesh.groups, *const end = begin + mesh.groupCount;
    size_t vertexCount = 0;
    for (const TriFaceGroup* group = begin; group != end; ++group)
      vertexCount = std::max(vertexCount, size_t(group->lastVertex) + 1);
    const bool flat = mesh.flags & MeshView::Flat;
    if (flat) options.extractEdges = false;
    if (isPlain(mesh)) {  // the back end places it
      for (const TriFaceGroup& group : std::span(begin, end))
        if (group.isFaces())
          sink_->faces({.kind = FaceKind(group.kind),
                        .indexCount = group.count,
                        .indices = group.indices,
                        .vertexCount = group.vertexCount(),
                        .positions = group.part(mesh.positions),
                        .normals = group.part(mesh.normals),
                        .areStored = (mesh.flags & MeshView::Stored) != 0});
      return;
    }

    // Faces, lines and silhouettes share the transformed vertices.
    const Vec3f* points = inView(vertexCount, mesh.positions, meshPoints_);
    const bool usesNormals = !castsShadows() || mesh.flags & MeshView::Smooth;
    const Vec3f* normals = usesNormals ? normalsInView(vertexCount, mesh.normals, meshNormals_) : nullptr;
    options.transformPoints = false;

    // Between faces that are not filled themselves the marked pairs are seams, else they are all that shows.
    const bool severed = mesh.flags & MeshView::Severed;
    const bool finds = normals && !severed && (options.extractEdges || (findsContours() && mesh.edges));
    const bool marks = mesh.flags & MeshView::MarkedPairs;
    const bool skipsMarked = marks && (!mesh.faces || (!options.fillFaces && (finds || !options.extractEdges)));
    const bool fills = mesh.faces && options.fillFaces;
    const bool skipsUnmarked = marks && !skipsMarked;
    const auto isDrawn = [&](const TriFaceGroup& group) {
      return group.isPairs() && !(group.kind & TriFaceGroup::Disabled ? skipsMarked : skipsUnmarked);
    };
    const auto pairsOf = [&](const TriFaceGroup& group) -> LineSet {
      return {
          0,           {group.vertexCount(), group.part(points)}, group.part(mesh.colours), group.count, group.indices,
          group.wholes};
    };

    // A quad that is all edge shows its outline alone.
    if (flat && mesh.edges && fills && paints() && !blendPass() && mesh.groupCount == 2 && begin[0].count == 4 &&
        begin[0].kind == TriFaceGroup::Quads && begin[1].isPairs() && isThinQuad(*context_, begin[0], points)) {
      options.outlineMode = true;
      return lines(pairsOf(begin[1]));
    }

    const auto forEachMeshFace = [&](MeshSet::VisitFace visit) {
      for (const TriFaceGroup& group : std::span(begin, end))
        if (group.isFaces())
          forEachFace(FaceKind(group.kind), group.count, group.indices, group.vertexCount(),
                      [&](const uint16_t* indices, size_t n) {
                        size_t vertices[4];
                        for (size_t i = 0; i < n; ++i) vertices[i] = size_t(group.firstVertex) + indices[i];
                        visit(vertices, n);
                      });
    };
    const auto forEachMeshEdge = [&](MeshSet::VisitEdge visit) {
      for (const TriFaceGroup& group : std::span(begin, end))
        if (isDrawn(group)) {
          const size_t first = group.firstVertex;
          const uint16_t* whole = group.wholes;
          forEachSegment(pairsOf(group), [&](size_t a, size_t b) {
            if (!whole) return visit({first + a, first + b});
            visit({first + a, first + b, first + whole[0], first + whole[1]});
            whole += 2;
          });
        }
    };
    std::span shown(begin, end);
    const auto drawFaces = [&] {
      const bool curved = mesh.flags & MeshView::Curved || curvesTexture(*context_, {begin, end}, normals);
      for (const TriFaceGroup& group : shown)
        if (group.isFaces())
          faces({.kind = FaceKind(group.kind),
                 .indexCount = group.count,
                 .indices = group.indices,
                 .vertexCount = group.vertexCount(),
                 .positions = group.part(points),
                 .normals = group.part(normals),
                 .colours = group.part(mesh.colours),
                 .texData = group.part(mesh.texCoords),
                 .texKind = TexKind::Coordinates,
                 .isCurved = curved});
    };
    const auto drawEdges = [&] {
      if (exports() && !mesh.colours) return drawSegments(points, forEachMeshEdge);  // they run on from group to group
      for (const TriFaceGroup& group : std::span(begin, end))
        if (isDrawn(group)) lines(pairsOf(group));
    };
    drawMeshSet({.vertexCount = vertexCount,
                 .points = points,
                 .normals = normals,
                 .colours = mesh.colours,
                 .severed = severed,
                 .closed = mesh.adjacency && mesh.adjacency->closed,
                 .smooth = (mesh.flags & MeshView::Smooth) != 0,
                 .adjacency = mesh.adjacency,
                 .skipsSeams = marks && !fills,
                 .groups = &shown,
                 .forEachFace = forEachMeshFace,
                 .forEachEdge = forEachMeshEdge,
                 .drawFaces = drawFaces,
                 .drawEdges = drawEdges},
                mesh.edges, mesh.faces);
  });
}

bool isThinTriangleOnScreen(const RDDrawContext& context, const PointArray& corners) {
  const RDRenderState& view = *context.renderState;
  Vec2f seen[3];
  corners.visit([&]<class Point>(const Point* points) {
    const thinning::ToView<Point> toView(context.placement);
    for (size_t i = 0; i < 3; ++i) seen[i] = seenAt(view, toView(points[i]));
  });
  const float limit = thinness(view, context.edgesOn ? context.edge.width : 1);
  for (size_t i = 0; i < 3; ++i)
    if (distance2FromLine(seen[i], seen[(i + 1) % 3], seen[(i + 2) % 3]) < limit) return true;
  return false;
}
