#include "geometry/surfaces/tess_output.h"

#include <vector>

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

namespace {

// Stands in until the effects layer takes the lists themselves.
void sendAsMeshes(RDFX& fx, const TessLists& lists) {
  std::vector<Vec3f> positions, normals;
  std::vector<uint16_t> indices;
  const auto send = [&](uint16_t kind) {
    if (positions.empty()) return;
    const TriFaceGroup group{kind, uint16_t(indices.size()), indices.data(), 0, uint32_t(positions.size() - 1)};
    fx.mesh({true, true, 1, &group, positions.data(), normals.data()});
    positions.clear(), normals.clear(), indices.clear();
  };
  const auto sendAll = [&](uint16_t kind, const auto* nodes, size_t count) {
    forEachNode(nodes, count, [&](const auto& node) {
      for (const TessVertex* v : node.vertex) {
        indices.push_back(uint16_t(positions.size()));
        positions.push_back(v->position), normals.push_back(v->normal);
      }
      if (positions.size() > 4000) send(kind);
    });
    send(kind);
  };
  sendAll(TriFaceGroup::Triangles, lists.triangles, lists.triangleCount);
  sendAll(TriFaceGroup::Quads, lists.quads, lists.quadCount);
  sendAll(TriFaceGroup::Pairs, lists.segments, lists.segmentCount);
}

}  // namespace

TessOutput::TessOutput(RDDrawContext& context, VertexArena& memory, const SurfaceParts& parts)
    : context_(context),
      parts_(parts),
      whole_((parts.edges && parts.needsFaces()) || parts.hiddenEdges),
      vertices_(memory),
      segments_(memory),
      triangles_(memory),
      quads_(memory) {}

void TessOutput::send() {
  if (lists_.segmentCount + lists_.triangleCount + lists_.quadCount > 0) {
    if (context_.displayContext->clipPathMode())
      context_.displayContext->drawTessellation(parts_.edges, parts_.faces || parts_.hiddenEdges, lists_);
    else
      sendAsMeshes(*context_.fx, lists_);
  }
  vertices_.giveBack(), segments_.giveBack(), triangles_.giveBack(), quads_.giveBack();
  lists_ = {}, vertexCount_ = 0;
}
