#include "display/element_reach.h"

#include "display/clip_compile.h"
#include "display/display_context.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"

const Placement& elementPlacement(const RDDrawContext& context) {
  const DisplayContext* const display = context.displayContext;
  return display && display->elementPlacement ? *display->elementPlacement : context.placement;
}

bool reachesBeyond(const RDDrawContext& context, const ClipPlane& plane, double tolerance) {
  const ElementRecord* const element = context.element;
  if (!element || element->flags & ElementFlag::HasIcon) return true;  // whose size changes with the view
  const Placement& placement = elementPlacement(context);
  const Vec3f &low = element->rangeMin, &high = element->rangeMax;
  for (int i = 0; i < 8; ++i) {
    const Vec3d corner{i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z};
    if (!(plane.distance(placement.rotationD * corner + placement.originView) >= -tolerance)) return true;
  }
  return false;
}
