#include "geometry/shapes/draw_filled.h"

#include <algorithm>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/element.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "resources/symbology.h"

FillDecision decideFill(RDDrawContext& context, int16_t fill, bool flat) {
  const PassSwitches pass = context.pass;
  const bool wireframe = context.renderState->wireframeDisplay;
  const bool fillsHidden = wireframe && context.element && context.element->flags & ElementFlag::NoHiddenEdges;
  const bool picksEdges = wireframe && context.fx->wanted().places && !context.fx->wanted().triangles;
  const bool clipped = context.displayContext->clipPathMode();

  FillDecision d;
  const bool isArea = !(wireframe && (fill == 0 || fillsHidden)) && !(picksEdges && (context.fillHidden || fill <= 0));
  const bool fills = pass.fill && isArea;
  if (pass.visibleEdges || fillsHidden)
    d.outline = context.passNow(wireframe && fills ? pass.filledOutline : pass.outline);
  if (flat) d.boundary = context.passNow(pass.boundary);
  if (fills) d.fill = context.passNow(pass.fill);
  // Also where the fill has a pass of its own. What has none is a line, which ends at the clip.
  const bool hasFill = fills || fillsHidden || (isArea && !context.fillHidden);
  d.cutEdges = d.outline && hasFill && clipped && !(context.renderState->viewAttributes & ViewBit::NoCutEdges);

  if (context.solidOnly()) return {.fill = true};
  return d;
}

namespace {

// Each pixel of glass lets the light through once, and has one depth: the fill marks its pixels, and the outline leaves
// them out.
void drawApart(RDDrawContext& context, FunctionRef<void()> outline, FunctionRef<void()> fill) {
  RDGlib& glib = *context.glib;
  constexpr int mark = StencilBit::Edges;
  glib.setupStencil(mark, RDGlib::Sets | RDGlib::Within | RDGlib::Paints);
  fill();
  glib.endStencil(mark);
  outline();
  glib.removeStencilBits(mark);
  glib.setupStencil(mark, 0);
  fill();
  glib.endStencil(mark);
}

// A line in the plane of its fill would sink into it here and there, so the fill gets its depth last. Soft lines mix
// with what is there, which shall be the fill, too.
void drawOver(RDDrawContext& context, FunctionRef<void()> outline, FunctionRef<void()> fill) {
  RDGlib& glib = *context.glib;
  const Restore together(glib.keepsTogether, true);
  {
    const Restore depthWrite(glib.depthWriteFlag, 0);
    fill();
  }
  outline();
  glib.beginNoColorPass(RDGlib::Colourless::FillDepth);
  fill();
  glib.endNoColorPass(RDGlib::Colourless::FillDepth);
}

// Seen from straight above, all in a plane has the same depth, and what comes last lies on top.
bool facesTheEye(const RDDrawContext& context, const Vec3f& normal) {
  return cross(context.placement.rotation[2], normal) == Vec3f{};
}

}  // namespace

void drawFilledArea(RDDrawContext& context, const FillDecision& d, const Vec3f& normal, FunctionRef<void()> outline,
                    FunctionRef<void(bool edges, bool faces)> area) {
  RDFX& fx = *context.fx;
  if (fx.wanted().triangles) return area(false, true);
  const RDRenderState& view = *context.renderState;
  const Restore lineMethod(context.lineMethod, context.edgesOn ? context.edgeMethod : context.lineMethod);
  const bool edges = d.outline && !view.wireframeDisplay, both = d.outline && d.fill;
  const bool cutEdges = d.outline && d.cutEdges;
  const AtExit end([&] {
    if (edges) fx.setOutlineMode(false);
  });
  if (edges) fx.setOutlineMode(true);

  if (d.boundary && !both) {
    const Restore unstroked(context.lineMethod, std::max(context.lineMethod, int32_t(LineMethod::Thin)));
    const AtExit plain([&] { fx.setSoftRims(false); });
    fx.setSoftRims(true);
    outline();
  }
  const bool paints = context.glib && fx.wanted().picture();
  if (both && paints && !view.linesWait()) {
    const auto fill = [&] { area(false, true); };
    const auto lines = [&] {
      outline();
      if (cutEdges) area(true, false);
    };
    const uint32_t kind = context.passKind;
    const bool atOnce = kind == PassKind::None || kind == PassKind::Soft || kind == PassKind::AtOnce;
    if (atOnce && !facesTheEye(context, normal)) {
      drawOver(context, lines, fill);
      return;
    }
    const bool apart = kind == PassKind::Multiply || kind == PassKind::DepthOnly;
    if (apart && !context.markMode && !context.stencilDrawState) {
      drawApart(context, lines, fill);
      return;
    }
  }
  if (d.fill || cutEdges) area(cutEdges, d.fill);
  if (!d.outline) return;
  // An outline that nobody sees is found along its middle alone.
  const bool isUnseen = d.fill && fx.wanted().places && context.symbology && !outlinesFill(context);
  const Restore symbology(context.symbology, isUnseen ? &defaultMatSymb : context.symbology);
  if (isUnseen) context.lineMethod = LineMethod::Thin;
  outline();
}
