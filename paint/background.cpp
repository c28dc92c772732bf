// What a frame has around its elements: at the back end, behind them, and over them.

#include <algorithm>

#include "draw/depth_range.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "frame/area.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "paint/background.h"
#include "paint/clip_switch.h"
#include "paint/frame.h"
#include "paint/furniture.h"
#include "paint/lights.h"
#include "paint/passes.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/modes.h"
#include "view/view.h"

namespace {

// Whether the light of the picture is asked for, by a host or a test.
bool isMeasured(const Paint& paint) {
  const RDView& top = paint.view.parent ? *paint.view.parent : paint.view;
  return paint.asked & paint::Metered || top.renderState.attributes & ModeBit::Software;
}

// Whether the background colour is to be seen somewhere.
bool needsColourClear(const Paint& paint) {
  if (!paint.view.frame.anew) return false;
  if (isMeasured(paint) || paint.asked & paint::RecordTexture) return true;
  const RDRenderState& state = paint.view.renderState;
  if (state.backgroundKind & 1) return false;
  // On a page it covers its view alone, and nothing of an exported picture.
  if (paint.asked & (paint::Plot | paint::Export)) return true;
  return !(state.backdrop && state.backdrop->hasSize() && state.backdrop->alphaMode == 0);
}

// Where the view lies in the window, or on the page, whichever part of it is painted.
Rect placeView(const Paint& paint) {
  RDRenderState& state = paint.view.renderState;
  state.subRectOn = false;
  if (paint.asked & paint::Plot) {
    const Rect page{0, 0, paint.window->pageWidth, paint.window->pageHeight};
    const Rect place = state.plotRotated ? clipToBox(state, page) : state.viewport;
    state.pixelRectToView(place.x, place.y, place.w, place.h);
    return place;
  }
  Rect place = state.viewport;
  if (place.x < 0) place.w += place.x, place.x = 0;
  if (place.y < 0) place.h += place.y, place.y = 0;
  return place;
}

void clearPicture(const Paint& paint, const Rect& part, bool colour) {
  const RDView& view = paint.view;
  float paper[4] = {};  // exported viewlets lie on paper, too
  if (!(paint.window->paintsFloats() && isMeasured(paint))) std::copy_n(view.renderState.background, 3, paper);
  // A tile holds nothing else.
  const bool tile = paint.asked & paint::Plot, all = tile || !view.frame.isPart;
  view.drawContext.glib->clear(all && !(paint.asked & paint::Export) ? RDGlib::wholePicture : part,
                               RDGlib::Depth | RDGlib::Stencil | (colour ? RDGlib::Colour : 0), paper);
}

// What stands behind the elements. A viewlet's covers its parent's picture.
void drawFurniture(const Paint& paint, bool colour) {
  RDView& view = paint.view;
  const RDRenderState& state = view.renderState;
  if (!view.windowContext) {
    if (colour || state.backdrop)
      drawBackdrop(view);
    else
      clearDepthArea(view);
  } else if (state.backdrop && !view.frame.isShaped) {
    drawBackdrop(view);
  }
  if (state.gridFlags & 0x100 && !(paint.asked & paint::Stepwise)) {
    const float grey = state.contrastGrey();
    const float colourOfGrid[] = {grey, grey, grey};
    resetDepthOffset(view.drawContext, false);
    drawGrid(view, colourOfGrid);
  }
}

}  // namespace

void paintBackground(const Paint& paint, const Rect& area) {
  const auto& [view, window, asked, progress] = paint;
  RDDrawContext& context = view.drawContext;
  if (!window || !context.glib) return;
  RDGlib& glib = *context.glib;
  RDRenderState& state = view.renderState;
  const OpenFrame& frame = view.frame;

  const Rect place = placeView(paint);
  glib.setViewport(place.x, place.y, place.w, place.h);
  // A part is cut out of the whole viewport, so that each pixel comes out as in a full paint.
  // The buffers of a plot may be larger than its page.
  const bool onPage = window->isPlot && !(asked & (paint::Plot | paint::Export));
  const Rect page{0, 0, window->pageWidth, window->pageHeight};
  const Rect cut = !onPage ? area : frame.isPart ? intersection(area, page) : page;
  if (frame.isPart || onPage)
    glib.scissorOn(cut.x, cut.y, cut.x + cut.w, cut.y + cut.h);
  else
    glib.scissorOff();

  const bool colour = needsColourClear(paint);
  if (frame.isShaped) {
    if (view.windowContext) clearStencil(view);
  } else if (frame.anew && (view.windowContext || asked & paint::Export)) {
    if (window->frame) clearPicture(paint, frame.isPart ? area : place, colour);
    if ((asked & paint::Plot || !frame.isPart) && window->frame &&
        (settings().testmetergeom || !(asked & paint::Metered))) {
      window->frame->state = window->paintsFloats() ? RDFrameBuffers::FloatImage : RDFrameBuffers::ColorCurrent;
      window->shown.is = ShownPicture::Is::Current, window->shown.hosts = {};
      window->shown.hasMoved = false;
    }
  }

  updateProjection(state);
  if (!frame.anew && window->shown.hasMoved) drawOverItself(state);
  bindEffects(context, FxMode::Paint);
  if (asked & paint::RecordTexture) glib.setTransparencyOverride(1);
  if (frame.isShaped) {
    if (view.windowContext)
      glib.setupStencil(StencilBit::Viewlet, RDGlib::Sets);
    else
      glib.addStencilBits(StencilBit::Viewlet);
  }
  keepToTurnedBox(view, true);
  if (frame.anew && !(asked & paint::Export)) {
    drawFurniture(paint, colour);
    glib.depthTestOn();
  }
}

void finishFramePasses(const Paint& paint) {
  RDView& view = paint.view;
  RDDrawContext& context = view.drawContext;
  if (context.glib && view.frame.isShaped) {
    if (view.windowContext)
      context.glib->endStencil(StencilBit::Viewlet);
    else
      context.glib->removeStencilBits(StencilBit::Viewlet);
  }
  releaseEffects(context);
  if (context.glib && paint.asked & paint::RecordTexture) context.glib->setTransparencyOverride(0);
  RDRenderState& state = view.renderState;
  const bool narrowed = state.plotRotated || state.sidePlaneRect != state.viewport;
  if (paint.asked & paint::Plot || view.frame.isPart || narrowed) state.restoreViewBounds();
}

void paintFullViewPass(RDView& view, const Rect& hosts, bool faded) {
  const RDWindowContext* const window = windowOf(&view);
  if (!window || !view.drawContext.glib) return;
  constexpr float white = 0.25f;  // of the faded paper
  const float* const own = view.renderState.background;
  float light[4] = {0, 0, 0, own[3]};
  for (int i = 0; i < 3; ++i) light[i] = (1 - white) * own[i] + white;
  // What lies over everything has no depth, nor has the background of another viewlet: they keep their colours.
  view.drawContext.glib->recolourGround(window->clipRect, hosts, faded ? own : light, faded ? light : own,
                                        faded ? white : 0);
}

void setOverlay(RDView& view) {
  RDDrawContext& context = view.drawContext;
  RDWindowContext* const window = windowOf(&view);
  flushImmediateElement(view);
  paintDeferredPasses(openPaintOf(view), true);
  if (!(view.asked & paint::Overlay)) ++context.overlayLevel;
  view.asked |= paint::Overlay;
  setUpLights(openPaintOf(view));
  setShadingFlags(view.renderState, view.asked, 0xC);
  context.shadowPass = ShadowPass::None;
  context.deferredPass = 0;
  context.passKind = PassKind::AtOnce;
  if (window) window->depthTest = window->depthWrite = false;
  setDepthState(context, true, true);
  context.ignoreDepthOffset = true;
  if (!context.glib) return;
  context.glib->depthWriteOff();
  context.glib->depthTestOff();
}

void endOverlay(RDView& view) {
  constexpr uint32_t overlay = paint::Stepwise | paint::Overlay;
  if ((view.asked & overlay) != overlay) return;
  if (view.drawContext.overlayLevel > 0) --view.drawContext.overlayLevel;
  view.drawContext.liesInDepth = false;
  view.renderState.attributes = view.renderState.savedAttributes;
  applyAttributes(view.renderState, 0);
}
