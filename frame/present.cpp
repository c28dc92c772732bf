// Moves finished pixels between the frame, its saved copy and the window.

#include <algorithm>
#include <utility>

#include "base/area_list.h"
#include "base/restore.h"
#include "draw/rdglib_d3d.h"
#include "draw/view_record.h"
#include "frame/area.h"
#include "frame/copy_frame.h"
#include "frame/device_picture.h"
#include "frame/graphics_context.h"
#include "frame/luminance.h"
#include "frame/present.h"
#include "kelvor/rdkelvor.h"
#include "system/startup.h"

namespace {

// Copies a rectangle between planes of one width, whose pixels have `channels` values.
template <class T>
void copyPlane(const T* from, int32_t fromX, int32_t fromY, T* to, const Rect& area, int32_t planeWidth,
               size_t channels) {
  if (!from || !to) return;
  const auto width = size_t(planeWidth) * channels;
  from += size_t(fromY) * width + size_t(fromX) * channels;
  to += size_t(area.y) * width + size_t(area.x) * channels;
  for (int32_t i = 0; i < area.h; ++i, from += width, to += width) std::copy_n(from, size_t(area.w) * channels, to);
}

// The 32-bit picture and perhaps the depths; in the same place only where they differ. Returns where it copied.
Rect copyPicture(RDSoftwareSurface& from, int32_t x, int32_t y, RDSoftwareSurface& to, const Rect& area, bool depth) {
  if (x != area.x || y != area.y) {
    copyPlane(std::as_const(from).bits(), x, y, to.bits(), area, to.width, 1);
    if (depth) copyPlane(std::as_const(from).depth.get(), x, y, to.depth.get(), area, to.width, 1);
    return area;
  }
  Rect copied;
  const uint32_t* const words = std::as_const(from).bits();
  to.complete();
  uint32_t* const target = to.notedBits();
  const auto copy = [&](const kelvor::ClipRect& p) {
    const Rect part{p.left, p.top, p.right - p.left, p.bottom - p.top};
    copyPlane(words, part.x, part.y, target, part, to.width, 1);
    if (depth) copyPlane(from.depth.noted(), part.x, part.y, to.depth.noted(), part, to.width, 1);
    copied = around(copied, part);
  };
  to.tiles.match(from.tiles, {area.x, area.y, area.x + area.w, area.y + area.h}, depth, copy);
  return copied;
}

}  // namespace

int32_t copyFrame(RDRenderState& state, RDFrameBuffers& from, int32_t fromX, int32_t fromY, RDFrameBuffers& to,
                  const Rect& place, FrameCopy what, Rect* changed) {
  if (from.width != to.width || from.height != to.height || !from.software || !to.software) return 12;
  RDSoftwareSurface &source = *from.software, &target = *to.software;
  const int32_t width = source.width;
  const ClippedArea in = clipArea(fromX, fromY, place.w, place.h, width, source.height);
  const ClippedArea area = clipArea(int64_t(place.x) + in.skippedColumns, int64_t(place.y) + in.skippedRows, in.w, in.h,
                                    width, source.height);
  if (!area) return 0;
  if (changed) *changed = area;
  const int32_t x = in.x + area.skippedColumns, y = in.y + area.skippedRows;
  constexpr uint16_t form = RDFrameBuffers::FloatImage | RDFrameBuffers::ToneMap;
  if (source.onDevice && target.onDevice && source.onDevice->device() == target.onDevice->device()) {
    target.tiles.paint({area.x, area.y, area.x + area.w, area.y + area.h});
    to.state = RDFrameBuffers::ColorCurrent;
    return target.onDevice->copy(*source.onDevice, x, y, area, what.depth) ? 0 : 12;
  }
  const bool whole = area.w == width && area.h == source.height;
  if (!whole && to.state && (from.state ^ to.state) & form && currentPixels(state, from) && currentPixels(state, to))
    what.floatImage = false;

  if (what.floatImage && from.state & RDFrameBuffers::FloatImage && source.floatColor) {
    if (!target.allocFloatColor() || (source.hasAlpha && !target.allocAlpha())) return 12;
    copyPlane(source.floatColor.get(), x, y, target.floatColor.get(), area, width, 3);
    if (source.hasAlpha) copyPlane(source.alpha.get(), x, y, target.alpha.get(), area, width, 1);
    if (what.depth) copyPlane(source.depth.get(), x, y, target.depth.get(), area, width, 1);
    to.state = from.state & (RDFrameBuffers::FloatImage | RDFrameBuffers::ToneMap);
  } else {
    const Rect copied = copyPicture(source, x, y, target, area, what.depth);
    if (changed) *changed = copied;
    to.state = RDFrameBuffers::ColorCurrent;
  }
  target.hasAlpha = source.hasAlpha;
  return 0;
}

namespace {

// Copies into the other buffer set, which is made with the size of its source.
int32_t copyInto(RDRenderState& state, std::unique_ptr<RDFrameBuffers>& to, RDFrameBuffers& from,
                 const RDWindowContext& window, const Rect& area, bool withStencil, Rect* changed = nullptr) {
  if (!to) to = std::make_unique<RDFrameBuffers>(from.width, from.height);
  if (!from.software || !to->makeSurface(withStencil)) return 12;
  if (from.software->onDevice && !to->software->moveToDevice(from.software->onDevice->device(), to->state)) return 12;
  // A new copy begins with all of the picture: the host may put back more than the part that it saved.
  const bool isNew = !to->state;
  const Rect part = isNew ? Rect{0, 0, from.width, from.height} : area;
  return copyFrame(state, from, part.x, part.y, *to, part, {window.shareAlpha != 0, isNew || window.depthWrite},
                   changed);
}

// Makes the 32-bit picture the float image.
void loadFloats(RDSoftwareSurface& surface, const ToneTerms* terms) {
  constexpr float unit = 1 / 255.0f;
  const uint32_t* const words = surface.bits();
  float *const colour = surface.floatColor.get(), *const alpha = surface.alpha.get();
  surface.shareRows([&](int32_t top, int32_t end) {
    const size_t first = size_t(top) * size_t(surface.width), last = size_t(end) * size_t(surface.width);
    float light[3] = {};
    for (size_t i = first; i < last; ++i) {
      const uint32_t pixel = words[i];
      if (i == first || pixel != words[i - 1]) {
        for (int k = 0; k < 3; ++k) light[k] = float(pixel >> (16 - 8 * k) & 255) * unit;
        if (terms) terms->unmap(light);
      }
      // New planes take no memory where nothing is written: a large page may be black but for a few pixels.
      const auto set = [](float& to, float value) {
        if (to != value) to = value;
      };
      for (int k = 0; k < 3; ++k) set(colour[3 * i + k], light[k]);
      set(alpha[i], float(pixel >> 24) * unit);
    }
  });
}

// Makes the 32-bit picture of the frame current. False when there is none to show.
bool prepareFrame(RDRenderState& state, const RDWindowContext& window, RDFrameBuffers& frame) {
  if (window.shareAlpha || (state.tone.current && frame.state & RDFrameBuffers::ColorCurrent)) return true;
  toneMapFrame(state, frame);
  return frame.state & RDFrameBuffers::ColorCurrent;
}

// Copies the picture to the device context, each part as soon as `painter` has painted it. What that holds already is
// left out, unless others drew there.
bool copyToContext(HDC to, RDSoftwareSurface& surface, const Rect& area, RDKelvor* painter) {
  kelvor::Tiles& tiles = surface.tiles;
  const auto copyNew = [&](const Rect& r, uint64_t changes, FunctionRef<void(const Rect&)> copy) {
    if (surface.shownIn != to || surface.shownChanges + 1 != changes) tiles.showNothing();
    surface.shownIn = to, surface.shownChanges = changes;
    const kelvor::ClipRect all{r.x, r.y, r.x + r.w, r.y + r.h};
    const auto copyPart = [copy](const kelvor::ClipRect& p) {
      copy({p.left, p.top, p.right - p.left, p.bottom - p.top});
    };
    if (!painter || !painter->paintAndShow(tiles, all, copyPart)) surface.complete(r), tiles.forEachNew(all, copyPart);
    tiles.show(all);
  };
  const CopyParts copyParts = copyNew;
  return copyToDC(to, area.x, area.y, area.w, area.h, surface.memoryDC.dc(), area.x, area.y, &copyParts);
}

// Shows a picture that has its window to itself at once, from the device. A part of it is copied: around that the host
// may have drawn.
bool showFromDevice(const RDWindowContext& window, RDSoftwareSurface& surface, const Rect& area, bool waits) {
  return surface.onDevice && !window.isPlot && area.w == surface.width && area.h == surface.height &&
         isOpaque(window.window) && graphicsContext()->windows.count(window.window) == 1 &&
         surface.onDevice->present(window.window, waits);
}

int32_t show(RDRenderState& state, const RDWindowContext& window, RDFrameBuffers& frame, const Rect& area, bool waits) {
  RDSoftwareSurface* const surface = frame.software.get();
  if (!surface) return 12;
  if (window.shareAlpha && !(frame.state & RDFrameBuffers::ColorCurrent)) currentPixels(state, frame);
  if (window.shareAlpha < 0 && window.window) {
    showLayered(window.window, surface->width, surface->height, surface->dc());
    return 0;
  }
  if (showFromDevice(window, *surface, area, waits && !startUp().immediate)) return 0;
  if (!surface->fetch(area)) return 12;
  RDKelvor* const painter = state.drawContext ? state.drawContext->softTarget : nullptr;
  const ShownIn to(window.window, window.dc);
  return copyToContext(to.dc(), *surface, area, painter) || window.window ? 0 : 55;
}

}  // namespace

bool currentPixels(RDRenderState& state, RDFrameBuffers& frame) {
  if (frame.state & RDFrameBuffers::ColorCurrent) return true;
  RDSoftwareSurface* const surface = frame.software.get();
  if (!(frame.state & RDFrameBuffers::FloatImage) || !surface || !surface->floatColor) return false;
  if (frame.state & RDFrameBuffers::ToneMap) {
    toneMapFrame(state, frame);
  } else {
    surface->mapFloats(0, nullptr, false, nullptr, surface->depth.get());
    frame.state |= RDFrameBuffers::ColorCurrent;
  }
  return true;
}

void continuePicture(RDRenderState& state, RDWindowContext& window, const ToneTerms* terms) {
  if (!window.frame || !window.frame->software) return;
  RDFrameBuffers& frame = *window.frame;
  RDSoftwareSurface& surface = *frame.software;
  const bool floats = window.paintsFloats();
  const uint16_t form = floats ? RDFrameBuffers::FloatImage : 0;
  if ((frame.state & (RDFrameBuffers::FloatImage | RDFrameBuffers::ToneMap)) == form) return;
  if (!currentPixels(state, frame) || (floats && !(surface.allocFloatColor() && surface.allocAlpha()))) return;
  if (floats) loadFloats(surface, terms);
  frame.state = floats ? RDFrameBuffers::FloatImage : RDFrameBuffers::ColorCurrent;
}

LookAtFrame::LookAtFrame(const RDView& view)
    : glib_(view.windowContext && view.windowContext->frameKind ? view.drawContext.glib : nullptr) {
  if (glib_) glib_->flushFrame();
}
LookAtFrame::~LookAtFrame() {
  if (glib_) glib_->beginScene();
}

void endUpdate(RDView& view, bool shown) {
  if (RDGlibD3D* const glib = view.drawContext.deviceGlib) glib->presentWithStats(shown);
}

int32_t presentFrame(RDView& view, uint32_t from, uint32_t to, int32_t x, int32_t y, int32_t width, int32_t height,
                     Presented what) {
  if (!view.windowContext) return 14;
  RDWindowContext& window = *view.windowContext;
  if (!window.frameKind && !window.window) return 0;
  if (!window.rasterizer) return 12;
  if (!window.frameKind) from &= ~picture::Dynamic, to &= ~picture::Dynamic;

  const auto holds = [](const std::unique_ptr<RDFrameBuffers>& frame) { return frame && frame->state; };
  const bool fromFrame = from & picture::Frame && holds(window.frame);
  if (!fromFrame && !(from & picture::Saved && holds(window.savedFrame))) return 12;
  RDFrameBuffers& source = fromFrame ? *window.frame : *window.savedFrame;
  if (fromFrame && !prepareFrame(view.renderState, window, source)) return 12;
  to &= fromFrame ? ~picture::Frame : ~picture::Saved;
  if (!window.dc) to &= ~picture::Window;

  const ClippedArea area = clipArea(x, y, width, height, source.width, source.height);
  if (!area) return 0;
  const LookAtFrame look(view);
  int32_t status = 0;
  if (to & picture::Full) {
    Rect changed;
    status = copyInto(view.renderState, window.frame, source, window, area, true, &changed);
    window.damage.note(changed);
  }
  if (!status && to & picture::Saved)
    status = copyInto(view.renderState, window.savedFrame, source, window, area, false);
  if (!status && to & picture::Window && fromFrame) {
    status = show(view.renderState, window, source, area, what != Presented::Unfinished);
    if (window.checkDevice("swapChain Present"))
      status = 12;
    else if (window.device() && !status)
      countGoodPresent(window);
    if (what == Presented::New) countPresent(), endUpdate(view, true);
  }
  if (to && what == Presented::New) logPendingReport();
  return status;
}

int32_t showProgress(RDView& view) {
  RDWindowContext* const window = view.windowContext.get();
  if (!window || window->frameKind != picture::Full) return 12;
  if (window->metering) return 0;
  if (!view.drawContext.glib) return 0;
  const Rect& area = view.renderState.viewport;
  return presentFrame(view, picture::Full, picture::Window, area.x, area.y, area.w, area.h, Presented::Unfinished);
}
