// Binds a frame of a view to the back end that draws it.

#include <algorithm>

#include "base/area_list.h"
#include "draw/view_record.h"
#include "frame/binding.h"
#include "frame/choice.h"
#include "frame/copy_frame.h"
#include "frame/device_picture.h"
#include "frame/graphics_context.h"
#include "frame/light_meter.h"
#include "frame/painting_device.h"
#include "frame/tdr_report.h"
#include "kelvor/rdkelvor.h"
#include "system/settings.h"
#include "system/startup.h"

namespace {

// What a frame paints of its buffers: a tile of a page may be small.
Rect paintedPart(const RDWindowContext& window) {
  if (window.paintsFloats() || isEmpty(window.tile)) return {0, 0, window.width, window.height};
  return window.inBuffers(around(window.tile, window.paintRect));
}

// Points the back end at the planes that this frame is painted into. False without the memory for them.
bool setRasterTarget(RDKelvor& kelvor, RDWindowContext& window, bool wantAlpha) {
  RDFrameBuffers& frame = *window.frame;
  RDSoftwareSurface& surface = *frame.software;
  kelvor::RasterTarget target;
  target.width = surface.width;
  target.height = surface.height;
  const bool floats = window.paintsFloats(), whole = !floats && window.tile.w <= 0;
  if (!whole) surface.paint(paintedPart(window));
  target.stencil = surface.stencil.unwritten();
  target.depth = surface.depth.unwritten();
  if (whole && !surface.tiles.letsWait()) target.flat = &surface.flatRows;
  if (!floats) {
    target.word = surface.notedBits();
  } else {
    wantAlpha |= window.shareAlpha != 0;
    if (!surface.allocFloatColor() || (wantAlpha && !surface.allocAlpha())) return false;
    surface.hasAlpha = wantAlpha;
    target.colour = surface.floatColor.get();
    if (wantAlpha) target.alpha = surface.alpha.get();
    frame.state &= uint16_t(~RDFrameBuffers::ColorCurrent);
  }
  if (window.tile.w > 0) {
    kelvor.setRasterTarget(target, {window.tile, window.pageWidth, window.pageHeight, window.paintRect});
  } else {
    kelvor.setRasterTarget(target, floats ? nullptr : &surface.tiles);
  }
  return true;
}

bool bindKelvor(RDInternalContext& context, RDWindowContext& window, bool wantSaved, bool wantAlpha) {
  if (window.frame->software) window.frame->software->leaveDevice();
  if (window.savedFrame && window.savedFrame->software) window.savedFrame->software->leaveDevice();
  if (wantSaved && !window.savedFrame->makeSurface(false)) return false;
  return (window.fullView || window.frame->software) && window.frame->makeSurface(true) &&
         setRasterTarget(*context.kelvors.of(window), window, wantAlpha);
}

// False when the device is lost, or has no memory for the window.
bool bindDevice(PaintingDevice& device, RDWindowContext& window, bool wantSaved) {
  RDFrameBuffers& frame = *window.frame;
  RDGlibD3D* const glib = device.glibs.of(window);
  if (!glib || !frame.makeSurface(true)) return false;
  RDSoftwareSurface& surface = *frame.software;
  RDFrameBuffers* const saved = wantSaved ? window.savedFrame.get() : nullptr;
  if (saved && !(saved->makeSurface(false) && saved->software->moveToDevice(device.shared_from_this(), saved->state)))
    return false;
  if (!surface.moveToDevice(device.shared_from_this(), frame.state)) return false;
  const bool isTile = window.tile.w > 0;
  const Rect all{0, 0, window.width, window.height};
  if (!surface.onDevice->showTile(isTile ? window.tile : all, isTile ? window.paintRect : all,
                                  isTile ? window.pageWidth : window.width, isTile ? window.pageHeight : window.height))
    return false;
  if (window.metering) {
    const Rect area = window.inBuffers(window.paintRect);
    std::shared_ptr<LightMeter> meter = LightMeter::make(device.shared_from_this(), area, window.width, window.height);
    if (!meter || !meter->begin(*glib)) return false;
    window.meter = std::move(meter);
    return true;
  }
  window.openPicture = surface.onDevice->beginPaint(*glib);
  return window.openPicture != nullptr;
}

uint16_t chooseFor(const RDInternalContext& context, RDWindowContext& window) {
  RasterizerFacts facts;
  facts.softwareForced = startUp().softwareOnly || hasEnded();
  const bool isTexture = !window.dc && !window.isPlot;
  const bool metersInMemory = window.metering < 0 || settings().swmetering || settings().testmetergeom;
  facts.inMemory = isTexture || (window.metering && metersInMemory) || window.shareAlpha || window.shareDepth;
  facts.device = context.device() ? context.device()->kind : 0;
  facts.lossesInRow = window.losses.sequential;
  facts.lossesWithShadows = window.losses.shadows ? window.losses.withShadows : 0;
  facts.recentLosses = recentLosses();
  facts.refusedSize = window.losses.refusedSize;
  if (isGivenUp(facts) && !std::exchange(window.losses.reverted, true))
    logTdrEvent("    Too many sequential TDRs, reverting view to software graphics");
  return chooseRasterizer(facts);
}

// Whether the frame has shadows, which cost a device most. What a host draws at once casts none.
bool hasShadows(const RDView& view, uint32_t asked) {
  if (asked & paint::Stepwise) return false;
  uint32_t attributes = view.renderState.attributes;
  for (const RDView* each = view.firstViewlet; each; each = each->nextSibling)
    attributes |= each->renderState.attributes;
  return attributes & ModeBit::Phong;
}

int32_t bindPicture(RDWindowContext& window, bool wantSaved, bool wantAlpha) {
  RDInternalContext* const context = graphicsContext();
  if (!context) return 52;
  // A frame that starts anew takes the window's size.
  if (window.fullView && !window.pictureFits()) {
    window.savedFrame.reset();
    window.frame = std::make_unique<RDFrameBuffers>(window.width, window.height);
    window.losses.refusedSize = false;
  }
  if (!window.pictureFits()) return 12;
  // A copy that went with its device holds nothing.
  if (window.savedFrame && window.savedFrame->isLost()) window.savedFrame.reset();
  if (wantSaved && !window.savedFrame)
    window.savedFrame = std::make_unique<RDFrameBuffers>(window.width, window.height);
  if (!window.canGoOn()) window.shown.is = ShownPicture::Is::Lost;
  if (window.fullView && window.rasterizer != 1) {
    context->recoverDevice();
    window.rasterizer = wantAlpha ? 1 : chooseFor(*context, window);
  }

  if (window.rasterizer > 1) {
    PaintingDevice* const device = window.fullView ? context->device().get() : window.device();
    const bool bound = device && bindDevice(*device, window, wantSaved);
    if (findLoss(device, window, "bind") || (!bound && !window.fullView)) {
      window.shown.is = ShownPicture::Is::Lost;
      return 12;
    }
    if (bound) return 0;
    window.losses.refusedSize = true;
    window.rasterizer = 1;
  }
  const bool complete = window.rasterizer == 1 && bindKelvor(*context, window, wantSaved, wantAlpha);
  if (!complete) window.rasterizer = 0;
  return complete ? 0 : 12;
}

}  // namespace

int32_t selectRasterizer(RDWindowContext& window, bool wantSaved, bool wantAlpha) {
  const int32_t status = bindPicture(window, wantSaved, wantAlpha);
  if (!window.frameKind) window.openPicture.reset();
  return status;
}

int32_t bindGlib(RDView& view, uint32_t asked, uint32_t& request, uint32_t& frameKind) {
  frameKind = 0;
  if (!graphicsContext()) return 52;
  if (!view.windowContext) return 12;
  RDWindowContext& window = *view.windowContext;
  logPendingReport();
  if (request == picture::Window) request |= picture::Full;
  if (!(request & picture::Frame)) return 12;

  // Pictures in exports have no light, and whoever reads them asks for their depths.
  if (window.shareAlpha || view.renderState.attributes & ModeBit::Software || asked & paint::Export)
    window.rasterizer = 1;
  else if (window.fullView)
    window.rasterizer = 0;
  else
    window.metering = 0;
  if (!window.fullView || !(asked & paint::Restart)) continuePicture(view.renderState, window);
  const bool wantAlpha = asked & (paint::IntoTexture | paint::RecordTexture);
  window.losses.shadows = hasShadows(view, asked);
  const int32_t status = bindPicture(window, request & picture::Saved, wantAlpha);
  if (status == 0 && window.fullView && !window.shown.canGoOn()) window.shown.is = ShownPicture::Is::Current;
  bindTarget(view, status == 0);
  if (view.drawContext.softTarget) view.drawContext.softTarget->forgetLines();
  if (status == 0) frameKind = request & picture::Full ? picture::Full : picture::Dynamic;
  request &= ~picture::Frame;
  return status;
}

void bindTarget(RDView& view, bool on) {
  BoundTarget target;
  if (on) {
    RDWindowContext& window = *view.windowContext;
    if (PaintingDevice* const device = window.device()) {
      target.glib = target.deviceGlib = device->glibs.of(window);
      target.deviceOwner = device->shared_from_this();
    } else {
      target.glib = target.softTarget = graphicsContext()->kelvors.of(window);
    }
    target.luminanceRequest = window.metering;
  }
  static_cast<BoundTarget&>(view.drawContext) = target;
}

int32_t acceleratorOf(const RDWindowContext* window) {
  const RDInternalContext* const context = graphicsContext();
  PaintingDevice* const device = context ? context->device().get() : nullptr;
  if (!device || device->gpu().loss() != gpu::Loss::None) return 0;
  return !window || !window->rasterizer ? device->kind : window->rasterizer > 1 ? window->rasterizer : 0;
}
