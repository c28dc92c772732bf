#include "geometry/curves/draw_polyline.h"

#include "display/display_context.h"
#include "fx/rdfx.h"
#include "view/draw_context.h"

void drawPolyline(RDDrawContext& context, const PointArray& points, uint32_t joinWord) {
  if (points.size() < 2) return;
  if (context.displayContext->clipPathMode()) {
    context.displayContext->load(points);
    context.displayContext->drawPolyline(joinWord);
  } else {
    context.fx->setTransformPoints(1);
    context.fx->lines({joinWord, points});
  }
}

void drawCurvePolyline(RDDrawContext& context, size_t count, const Vec3f* xyz, uint32_t joinWord) {
  if (count < 2) return;
  context.fx->setTransformPoints(0);
  context.fx->lines({joinWord, {count, xyz}});
}
