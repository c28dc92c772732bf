#include "geometry/surfaces/tess_output.h"

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

TessOutput::TessOutput(RDDrawContext& context, VertexArena& memory, const SurfaceParts& parts, const SurfaceParts& made,
                       KeptSurface* kept)
    : context_(context),
      parts_(parts),
      kept_(kept),
      whole_((made.edges && made.needsFaces()) || made.hiddenEdges),
      vertices_(memory),
      segments_(memory),
      triangles_(memory),
      quads_(memory) {}

void TessOutput::handOn(TessLists lists) const {
  if (!parts_.edges) lists.segments = nullptr, lists.segmentCount = 0;
  DisplayContext& display = *context_.displayContext;
  const auto drawWhole = [&] { context_.fx->surface(lists); };
  if (!display.clipPathMode()) return drawWhole();
  display.drawTessellation(parts_.edges, parts_.faces || parts_.hiddenEdges, parts_.hiddenEdges, lists);
  display.drawWholeEdges(drawWhole);
}

void TessOutput::send() {
  if (lists_.segmentCount + lists_.triangleCount + lists_.quadCount > 0) {
    if (kept_) {
      numberVertices(lists_);
      kept_->lists.push_back(lists_);
      vertices_.leave(), segments_.leave(), triangles_.leave(), quads_.leave();
    }
    handOn(lists_);
  }
  vertices_.giveBack(), segments_.giveBack(), triangles_.giveBack(), quads_.giveBack();
  lists_ = {}, vertexCount_ = 0;
}
