#include "geometry/surfaces/tess_output.h"

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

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
      context_.fx->surface(lists_);
  }
  vertices_.giveBack(), segments_.giveBack(), triangles_.giveBack(), quads_.giveBack();
  lists_ = {}, vertexCount_ = 0;
}
