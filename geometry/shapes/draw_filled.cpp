#include "geometry/shapes/draw_filled.h"

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/element.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"

FillDecision decideFill(RDDrawContext& context, int16_t fill, bool flat) {
  const PassSwitches pass = context.pass;
  const bool wireframe = context.renderState->wireframeDisplay;
  const bool fillsHidden = wireframe && context.element && context.element->flags & ElementFlag::NoHiddenEdges;
  const bool picksEdges = wireframe && context.locate.mode && !(context.locate.mode & 0x4);
  const bool clipped = context.displayContext->clipPathMode();

  FillDecision d;
  if (pass.visibleEdges || fillsHidden) d.outline = context.passNow(pass.outline);
  if (flat) d.boundary = context.passNow(pass.boundary);
  if (!(wireframe && (fill == 0 || fillsHidden)) && !(picksEdges && (context.fillHidden || fill <= 0)))
    d.fill = context.passNow(pass.fill);
  d.cutEdges = d.outline && clipped && !(context.renderState->viewAttributes & ViewBit::NoCutEdges);

  if (context.solidOnly()) return {.fill = true};
  if (wireframe && d.outline) {
    if (d.fill)
      d.outline = context.passNow(pass.filledOutline);
    else
      d.triangles = d.cutEdges && fillsHidden;
  }
  return d;
}

namespace {

// They mix with what is there: that shall be their own fill, not what lies behind it.
bool drawsSoftLines(const RDDrawContext& context) {
  const bool paints = context.glib && !context.vectorMode && !context.locate.mode;
  return paints && context.renderState->smoothLines && !context.edgesOn && context.lineMethod;
}

// Whether the outline can simply follow the fill: where a view paints in order, the fill does not hide it. Two that are
// transparent do not lie over each other.
bool followsFill(RDDrawContext& context) {
  const bool inOrder =
      context.passKind == PassKind::Overlay || (context.passKind == PassKind::Additive && context.sortDeferred);
  if (!inOrder || !drawsSoftLines(context)) return false;
  context.useFill(nullptr);
  const bool fillBlends = context.blending;
  context.useStroke();
  return !(fillBlends && context.blending);
}

void fillBelowSoftLines(RDDrawContext& context, FunctionRef<void()> fill) {
  if (!drawsSoftLines(context) || context.passKind != PassKind::None) return;
  context.useFill(nullptr);
  if (context.blending) return;
  RDGlib& glib = *context.glib;
  const Restore depthWrite(glib.depthWriteFlag, 0);
  glib.ensureBlendOn();  // what does not blend always has depth, which would hide the lines
  fill();
  glib.ensureBlendOff();
  context.currentState = 0;
}

}  // namespace

void drawFilledArea(RDDrawContext& context, const FillDecision& d, const Vec3f& normal, FunctionRef<void()> outline,
                    FunctionRef<void()> fill) {
  RDFX& fx = *context.fx;
  uint32_t& edgePass = context.displayContext->edgePass;
  const bool both = d.outline && d.fill;
  if (both && (context.vectorMode || followsFill(context))) {
    const AtExit end([&] { edgePass = 0; });
    edgePass = 2;
    fill();
    return outline();
  }
  const bool outlineMode = d.outline && !d.fill && !context.renderState->wireframeDisplay;
  // So the edges stay whole on a face that the area lies in, and beside those that it meets.
  Vec3f seenNormal;
  if (!context.renderState->wireframeDisplay) {
    seenNormal = normalized(context.placement.normalMatrix * normal);
    fx.setEdgePlane(&seenNormal);
  }

  const Restore lineMethod(context.lineMethod);
  if (context.edgesOn) context.lineMethod = context.renderState->edge.width > 1 ? 2 : 1;
  const AtExit end([&] {
    edgePass = 0;
    if (both) fx.setEdgePass(0);
    if (outlineMode) fx.setOutlineMode(false);
    fx.setEdgePlane(nullptr);
  });
  if (outlineMode) fx.setOutlineMode(true);

  if (both) {
    fillBelowSoftLines(context, fill);
    fx.setEdgePass(1), edgePass = 1;
    outline();
  } else if (d.boundary) {
    const Restore thin(context.lineMethod, context.lineMethod ? context.lineMethod : 1);
    const AtExit plain([&] { fx.setLineStateArg(false); });
    fx.setLineStateArg(true);
    outline();
  }
  if (d.fill || d.cutEdges) {
    if (both) edgePass = 3;
    fill();
  }
  if (d.outline) {
    // The clip may have gone on to the second pass by itself, with the edges it cut.
    if (both && edgePass != 2) fx.setEdgePass(2), edgePass = 2;
    outline();
  }
}
