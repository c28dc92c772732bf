// Begin and end of a frame, and what fills it where nothing is drawn.

#include <algorithm>

#include "draw/depth_range.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "frame/area.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"
#include "paint/background.h"
#include "paint/paint.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

// Whether the background colour is to be seen somewhere.
bool needsColourClear(const RDView& view) {
  if (!(view.paintMode & paint::Restart)) return false;
  if (view.paintMode & (paint::Metered | paint::SoftwareTest | paint::RecordTexture)) return true;
  const RDRenderState& state = view.renderState;
  if (state.backgroundKind & 1) return false;
  return !(state.backdrop && state.backdrop->hasSize() && state.backdrop->alphaMode == 0);
}

// The pixels that this frame may paint, in the window.
Rect placeFrame(RDView& view, const RDWindowContext& window, const Rect& area) {
  RDRenderState& state = view.renderState;
  state.subRectOn = false;
  if (view.paintMode & paint::Plot) {
    state.pixelRectToView(area.x, area.y, area.w, area.h);
    return {area.x - window.paintOrigin[0], area.y - window.paintOrigin[1], area.w, area.h};
  }
  Rect place = state.viewport;
  if (place.x < 0) place.w += place.x, place.x = 0;
  if (place.y < 0) place.h += place.y, place.y = 0;
  return place;
}

void clearSurface(const RDView& view, const RDWindowContext& window, const Rect& part, bool colour) {
  const RDSoftwareSurface& surface = *view.drawContext.softSurface;
  const Rect all{0, 0, surface.width, surface.height};
  const ClippedArea area =
      clipArea(view.paintMode & (paint::Partial | paint::Export) ? part : all, surface.width, surface.height);
  kelvor::Clearing clearing;
  clearing.area = {area.x, area.y, area.x + area.w, area.y + area.h};
  clearing.depth = clearing.stencil = true, clearing.colour = colour;
  clearing.emptyDepth = RDSoftwareSurface::emptyDepth;
  clearing.word = packColor(view.renderState.background);
  const bool black = window.paintsFloats() && view.paintMode & (paint::Metered | paint::SoftwareTest);
  if (!black) std::copy_n(view.renderState.background, 3, clearing.rgb);
  view.drawContext.softTarget->clear(clearing);
}

// What stands behind the elements. A viewlet's covers its parent's picture.
void drawFurniture(RDView& view, bool colour) {
  const RDRenderState& state = view.renderState;
  if (!view.windowContext) {
    if (colour || state.backdrop)
      drawBackdrop(view);
    else
      clearDepthArea(view);
  } else if (state.backdrop && !(view.paintMode & paint::ViewletFrame)) {
    drawBackdrop(view);
  }
  if (state.gridFlags & 0x100 && !(view.paintMode & paint::Stepwise)) {
    const float grey = state.contrastGrey();
    const float colourOfGrid[] = {grey, grey, grey};
    resetDepthOffset(view.drawContext, false);
    drawGrid(view, colourOfGrid);
  }
}

}  // namespace

void paintBackground(RDView& view, int32_t x, int32_t y, int32_t width, int32_t height) {
  RDWindowContext* const window = windowOf(&view);
  RDDrawContext& context = view.drawContext;
  if (!window || !context.glib) return;
  RDGlib& glib = *context.glib;
  RDRenderState& state = view.renderState;
  const uint32_t mode = view.paintMode;
  const Rect area{x, y, width, height};

  state.clippedViewport = placeFrame(view, *window, area);
  const Rect& place = state.clippedViewport;
  glib.setViewport(place.x, place.y, place.w, place.h);
  // A part is cut out of the whole viewport, so that each pixel comes out as in a full paint.
  const bool cutOut = mode & paint::Partial && !(mode & paint::Plot);
  if (cutOut)
    glib.scissorOn(x, y, x + width, y + height);
  else
    glib.scissorOff();

  const bool colour = needsColourClear(view);
  if (mode & paint::ViewletFrame) {
    if (view.windowContext && !(mode & paint::Shadow)) clearStencil(view);
  } else if (mode & paint::Restart && (view.windowContext || mode & paint::Export)) {
    if (context.softSurface) clearSurface(view, *window, cutOut ? area : place, colour);
    if (!(mode & paint::Partial) && window->frame && (settings().testmetergeom || !(mode & paint::Metered))) {
      window->frame->state = window->paintsFloats() ? RDFrameBuffers::FloatImage : RDFrameBuffers::ColorCurrent;
      window->fullViewPass = true;
    }
  }

  updateProjection(state);
  glib.ownerView = &view;
  context.bindEffects(FxMode::Paint);
  if (mode & paint::RecordTexture) glib.setTransparencyOverride(1);
  if (mode & paint::ViewletFrame) {
    if (view.windowContext)
      glib.setupStencil(StencilBit::Viewlet, 1);
    else
      glib.addStencilBits(StencilBit::Viewlet);
  }
  if (mode & paint::Restart && !(mode & paint::Export)) {
    drawFurniture(view, colour);
    glib.depthTestOn();
  }
}

void finishFramePasses(RDView& view) {
  RDDrawContext& context = view.drawContext;
  const uint32_t mode = view.paintMode;
  if (context.glib && mode & paint::ViewletFrame) {
    if (view.windowContext)
      context.glib->endStencil(StencilBit::Viewlet);
    else
      context.glib->removeStencilBits(StencilBit::Viewlet);
  }
  context.releaseEffects();
  if (context.glib && mode & paint::RecordTexture) context.glib->setTransparencyOverride(0);
  if (mode & (paint::Plot | paint::Partial) || view.renderState.plotRotated) view.renderState.restoreViewBounds();
}

bool paintFullViewPass(RDView& view, bool faded) {
  const RDWindowContext* const window = windowOf(&view);
  const RDSoftwareSurface* const surface = view.drawContext.softSurface;
  if (!window || !surface) return false;
  const float* const own = view.renderState.background;
  float from[4], to[4];
  std::copy_n(own, 4, from), std::copy_n(own, 4, to);
  for (int i = 0; i < 3; ++i) (faded ? to : from)[i] = 0.75f * own[i] + 0.25f;

  // What lies over everything has no depth, nor has the background of another viewlet: they keep their colours.
  const ClippedArea area = paintedArea(*window, *surface);
  kelvor::Clearing change;
  change.area = {area.x, area.y, area.x + area.w, area.y + area.h};
  change.ground = kelvor::Ground::Recoloured, change.emptyDepth = RDSoftwareSurface::emptyDepth;
  change.word = packColor(to), change.oldWord = packColor(from);
  std::copy_n(to, 3, change.rgb), std::copy_n(from, 3, change.oldRgb);
  RDKelvor& kelvor = *view.drawContext.softTarget;
  faded ? kelvor.changeGround(change) : kelvor.changeGroundBack(change);
  return true;
}

void stencilOverlayPass(RDDrawContext& context) {
  if (context.softTarget) context.softTarget->markLit();
}

void setOverlay(RDView& view) {
  RDDrawContext& context = view.drawContext;
  RDWindowContext* const window = windowOf(&view);
  flushImmediateElement(view);
  paintDeferredPasses(view, true);
  view.paintMode |= paint::Overlay;
  setUpLights(view);
  view.renderState.setShadingFlags(view.paintMode, 0xC);
  ++context.overlayLevel;
  context.shadowPass = ShadowPass::None;
  context.deferredPass = 0;
  context.passKind = PassKind::Overlay;
  if (window) window->depthTest = window->depthWrite = false;
  setDepthState(context, true, true);
  context.ignoreDepthOffset = true;
  if (!context.glib) return;
  context.glib->depthWriteOff();
  context.glib->depthTestOff();
}
