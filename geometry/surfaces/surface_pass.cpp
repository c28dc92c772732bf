#include "geometry/surfaces/surface_pass.h"

#include "display/display_context.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"

SurfaceParts surfacePass(RDDrawContext& context) {
  const PassSwitches pass = context.pass;
  const RDRenderState& view = *context.renderState;
  SurfaceParts parts;
  if ((pass.visibleEdges || pass.hiddenEdges) && context.passNow(pass.outline)) {
    parts.edges = pass.visibleEdges;
    parts.hiddenEdges = pass.hiddenEdges;
  }
  if (context.fx->wanted().triangles || !view.wireframeDisplay) parts.faces = context.passNow(pass.fill);
  parts.cutEdges = parts.edges && !parts.faces && context.displayContext->clipPathMode() &&
                   !(view.viewAttributes & ViewBit::NoCutEdges);
  return parts;
}
