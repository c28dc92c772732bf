// Binds a frame of a view to the back end that draws it.

#include <algorithm>

#include "draw/view_record.h"
#include "frame/binding.h"
#include "frame/copy_frame.h"
#include "frame/graphics_context.h"
#include "kelvor/rdkelvor.h"
#include "system/startup.h"

namespace {

// Points the back end at the planes that this frame is painted into. False without the memory for them.
bool setRasterTarget(RDKelvor& kelvor, RDWindowContext& window, bool wantAlpha) {
  RDFrameBuffers& frame = *window.frame;
  RDSoftwareSurface& surface = *frame.software;
  kelvor::RasterTarget target;
  target.width = surface.width;
  target.height = surface.height;
  target.depth = surface.depth.noted();
  target.stencil = surface.stencil.noted();
  const bool floats = window.paintsFloats();
  if (!floats) {
    target.word = surface.notedBits();
  } else {
    surface.tiles.paint();
    wantAlpha |= window.shareAlpha != 0;
    if (!surface.allocFloatColor() || (wantAlpha && !surface.allocAlpha())) return false;
    surface.hasAlpha = wantAlpha;
    target.colour = surface.floatColor.get();
    if (wantAlpha) target.alpha = surface.alpha.get();
    frame.state &= uint16_t(~RDFrameBuffers::ColorCurrent);
  }
  kelvor.setRasterTarget(target, floats ? nullptr : &surface.tiles);
  return true;
}

}  // namespace

int32_t selectRasterizer(RDWindowContext& window, bool wantSaved, bool wantAlpha) {
  RDInternalContext* const context = graphicsContext();
  if (!context) return 52;
  const auto fits = [&] {
    return window.frame && window.frame->width == window.width && window.frame->height == window.height;
  };
  // A frame that starts anew takes the window's size.
  if (window.fullView && !fits()) {
    if (window.frame) ++window.bufferGeneration;
    window.savedFrame.reset();
    window.frame = std::make_unique<RDFrameBuffers>(window.width, window.height);
  }
  if (!fits()) return 12;
  if (window.fullView) window.rasterizer = 1;
  if (window.rasterizer != 1) return 12;

  if (wantSaved && !window.savedFrame)
    window.savedFrame = std::make_unique<RDFrameBuffers>(window.width, window.height);
  const bool complete = (!wantSaved || window.savedFrame->makeSurface(false)) &&
                        (window.fullView || window.frame->software) && window.frame->makeSurface(true) &&
                        setRasterTarget(context->kelvorFor(window), window, wantAlpha);
  if (!complete) window.rasterizer = 0;
  return complete ? 0 : 12;
}

int32_t bindGlib(RDView& view, uint32_t& request, uint32_t& frameKind) {
  frameKind = 0;
  if (!graphicsContext()) return 52;
  if (!view.windowContext) return 12;
  RDWindowContext& window = *view.windowContext;
  logPendingReport();
  if (request == picture::Window) request |= picture::Full;
  if (!(request & picture::Frame)) return 12;

  // A float image of the host asks for no metering of what is painted over it.
  if (window.meteredImage && window.fullView) {
    window.meteredImage = false;
    window.metering = 0;
  }
  if (window.shareAlpha || view.renderState.attributes & ModeBit::Software)
    window.rasterizer = 1;
  else if (window.fullView)
    window.rasterizer = 0;
  else
    window.metering = 0;
  if (!window.fullView || !(view.paintMode & paint::Restart)) continuePicture(view.renderState, window);
  const bool wantAlpha = view.paintMode & (paint::IntoTexture | paint::RecordTexture);
  const int32_t status = selectRasterizer(window, request & picture::Saved, wantAlpha);
  bindTarget(view, status == 0);
  if (status == 0) frameKind = request & picture::Full ? picture::Full : picture::Dynamic;
  request &= ~picture::Frame;
  return status;
}

void bindTarget(RDView& view, bool on) {
  BoundTarget target;
  if (on) {
    RDWindowContext& window = *view.windowContext;
    target.glib = target.softTarget = &graphicsContext()->kelvorFor(window);
    target.luminanceRequest = window.metering;
  }
  static_cast<BoundTarget&>(view.drawContext) = target;
}
