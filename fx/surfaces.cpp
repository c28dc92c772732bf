// Tessellated surfaces.
#include "draw/tess_lists.h"
#include "fx/effects.h"

void RDFXImp::surface(const TessLists& given) {
  draw([&] {
    TessLists lists = given;
    if (!lists.vertexCount) numberVertices(lists);
    options.transformPoints = false;
    const bool edges = lists.segments && lists.segmentCount, faces = lists.triangles || lists.quads;
    if (!edges && !options.extractEdges) return drawLists(lists);

    surfacePoints_.assign(lists.vertexCount, {});
    surfaceNormals_.assign(lists.vertexCount, {});
    forEachVertex(lists, [&](const TessVertex& v) {
      if (v.sequence >= lists.vertexCount) return;
      surfacePoints_[v.sequence] = v.position;
      surfaceNormals_[v.sequence] = v.normal;
    });
    const auto forEachListFace = [&](MeshSet::VisitFace visit) {
      const auto visitNode = [&](const auto& node) {
        size_t vertices[4], n = 0;
        for (const TessVertex* v : node.vertex)
          if (v->sequence < lists.vertexCount) vertices[n++] = v->sequence;
        if (n == std::size(node.vertex)) visit(vertices, n);
      };
      forEachNode(lists.triangles, lists.triangleCount, visitNode);
      forEachNode(lists.quads, lists.quadCount, visitNode);
    };
    const auto forEachListEdge = [&](MeshSet::VisitEdge visit) {
      forEachNode(lists.segments, lists.segmentCount, [&](const TessSegment& s) {
        const size_t a = s.vertex[0]->sequence, b = s.vertex[1]->sequence;
        if (a < lists.vertexCount && b < lists.vertexCount) visit({a, b});
      });
    };
    const auto drawEdges = [&] {
      const Restore outline(options.outlineMode, true);
      drawSegments(surfacePoints_.data(), forEachListEdge);
    };
    drawMeshSet({.vertexCount = lists.vertexCount,
                 .points = surfacePoints_.data(),
                 .normals = surfaceNormals_.data(),
                 .smooth = true,
                 .forEachFace = forEachListFace,
                 .forEachEdge = forEachListEdge,
                 .drawFaces = [&] { drawLists(lists); },
                 .drawEdges = drawEdges},
                edges, faces);
  });
}

void RDFXImp::drawLists(TessLists lists) {
  lists.segments = nullptr, lists.segmentCount = 0;
  selectDrawState(false, true);
  if (!options.fillFaces) return;
  mapsFaces() ? drawMapped(lists) : sink_->lists(lists);
}
