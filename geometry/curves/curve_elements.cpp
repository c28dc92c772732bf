#include "geometry/curves/curve_elements.h"

#include <array>

#include "display/display_context.h"
#include "displaylist/generic_pool.h"
#include "fx/rdfx.h"
#include "geometry/curves/draw_polyline.h"
#include "kelvor/rdglib.h"
#include "view/draw_context.h"

void Wire::draw(RDDrawContext& context) {
  if (!context.passNow(context.pass.line)) return;
  if (!context.subPixel || context.vectorMode) return drawPolyline(context, points(), 0);
  // Below a pixel three points show all there is.
  const auto ends = [&](const auto* p) { return std::array{p[0], p[count / 2], p[count - 1]}; };
  if (xyz)
    drawPolyline(context, {3, ends(xyz).data()}, 0);
  else
    drawPolyline(context, {3, ends(xy).data()}, 0);
}

void Wire::releaseStorage(GenericPool& pool) {
  pool.free(xyz), pool.free(xy);
  pool.free(this);
}

void Points::draw(RDDrawContext& context) {
  if (!context.passNow(context.pass.line)) return;
  // Smooth points are discs; a cloud of them would blur.
  if (context.glib) context.glib->pointShape = (xy || count == 1) && context.renderState->smoothLines ? 0 : 1;
  if (context.displayContext->clipPathMode()) {
    context.fx->setTransformPoints(0);
    context.displayContext->load(points(), colors);
    context.displayContext->drawPoints();
  } else {
    context.fx->setTransformPoints(1);
    context.fx->points(points(), colors);
  }
}

void Points::releaseStorage(GenericPool& pool) {
  pool.free(xyz), pool.free(xy);
  pool.free(this);
}
