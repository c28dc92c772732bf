// Makes and releases the buffers of a window context.

#include "frame/window_context.h"

#include <new>

#include "base/area_list.h"
#include "frame/device_picture.h"
#include "frame/graphics_context.h"
#include "frame/painting_device.h"
#include "kelvor/items.h"
#include "platform/crew.h"
#include "system/log.h"
#include "system/settings.h"
#include "system/startup.h"

namespace {

// Places in a picture are floats, and its pixels have numbers of 32 bits.
bool isPaintable(int32_t width, int32_t height) {
  constexpr int32_t longestSide = 1 << 24;
  return width > 0 && width <= longestSide && height > 0 && height <= longestSide &&
         int64_t(width) * height <= INT32_MAX;
}

constexpr int together = 1 << 18;  // pixels for one thread

}  // namespace

RDSoftwareSurface::RDSoftwareSurface(int32_t w, int32_t h) : width(w), height(h), tiles(w, h), flatRows(w) {}
RDSoftwareSurface::~RDSoftwareSurface() { settle(); }

std::unique_ptr<RDSoftwareSurface> RDSoftwareSurface::make(int32_t width, int32_t height, bool withStencil) {
  if (!isPaintable(width, height)) return nullptr;
  auto surface = std::make_unique<RDSoftwareSurface>(width, height);
  if (!surface->hasRoomFor(sizeof(uint32_t) + sizeof(float) + withStencil)) return nullptr;
  surface->depth = makeZeroedArray<float>(surface->pixelCount(), size_t(width));
  if (withStencil) surface->stencil = makeZeroedArray<uint8_t>(surface->pixelCount(), size_t(width));
  if (!surface->depth || (withStencil && !surface->stencil)) return nullptr;
  surface->tiles.forgetMarks();
  try {
    surface->memoryDC = MemoryDC(width, height);
    surface->flatRows.makeRows(height);  // last: these are written, the planes take no time before they are used
  } catch (const std::bad_alloc&) { return nullptr; }
  return surface;
}

bool RDSoftwareSurface::fetch(const Rect& area) const {
  const Rect newer = onDevice ? onDevice->newer(area) : Rect();
  if (isEmpty(newer)) return true;
  tiles.paint({newer.x, newer.y, newer.x + newer.w, newer.y + newer.h});
  return onDevice->fetch(newer);
}

void RDSoftwareSurface::complete(const Rect& area, bool allPlanes) const {
  settle();
  const kelvor::RasterTarget planes{
      .width = width, .height = height, .depth = depth.unwritten(), .stencil = stencil.unwritten(), .word = words()};
  const auto clear = [&](const kelvor::Clearing& part) {
    const kelvor::ClipRect& a = part.area;
    const int rows = together / (a.right - a.left) + 1;
    share((a.bottom - a.top + rows - 1) / rows, [&](int i) {
      const int top = a.top + i * rows;
      kelvor::clear(planes, part, top, top + rows);
    });
  };
  tiles.complete({area.x, area.y, area.x + area.w, area.y + area.h}, clear, !allPlanes);
}

void RDSoftwareSurface::shareRows(FunctionRef<void(int32_t top, int32_t end)> work) const {
  const int rows = together / width + 1;
  share((height + rows - 1) / rows, [&](int i) { work(i * rows, std::min((i + 1) * rows, height)); });
}

void RDSoftwareSurface::mapFloats(int32_t mode, ToneTerms* terms, bool composite, const float* background,
                                  const float* coverage) {
  const float *const rgb = floatColor.get(), *const opacity = hasAlpha ? alpha.get() : nullptr;
  uint32_t* const out = bits();
  shareRows([&](int32_t top, int32_t end) {
    const int32_t rows[] = {0, top, width, end};
    toneMapBuffer(mode, terms, rows, width, height, rgb, opacity, composite, background, coverage, 0, out);
  });
}

const float* RDSoftwareSurface::depthsOf(const Rect& area) const {
  complete(area, true);
  flatRows.writeAll(depth.unwritten());
  return depth.unwritten();
}

void RDSoftwareSurface::paint(const Rect& area) {
  depthsOf(area);
  tiles.paint({area.x, area.y, area.x + area.w, area.y + area.h}), tiles.mark();
}

uint32_t* RDSoftwareSurface::wordsToFill(const Rect& area) {
  if (onDevice) onDevice->write(area);
  return words();
}

bool RDSoftwareSurface::moveToDevice(const std::shared_ptr<PaintingDevice>& device, bool hasPicture) {
  complete();
  if (!onDevice) onDevice = std::make_unique<DevicePicture>(words(), width, height);
  if (onDevice->moveTo(device, hasPicture)) return true;
  onDevice.reset();
  return false;
}

void RDSoftwareSurface::leaveDevice() {
  if (!onDevice) return;
  fetch(all());
  onDevice.reset();
  std::fill_n(depth.get(), pixelCount(), emptyDepth);
  if (stencil) std::fill_n(stencil.get(), pixelCount(), uint8_t(0));
}

bool RDSoftwareSurface::hasRoomFor(size_t bytes) const {
  if (memoryDC.bits()) bytes += sizeof(uint32_t);
  if (depth) bytes += sizeof(float);
  if (stencil) ++bytes;
  if (floatColor) bytes += 3 * sizeof(float);
  if (alpha) bytes += sizeof(float);
  return pixelCount() <= installedMemory() / bytes;
}

template <class T>
bool RDSoftwareSurface::alloc(PixelPlane<T>& plane, size_t channels) {
  if (!plane && hasRoomFor(channels * sizeof(T))) plane = makeZeroedArray<T>(channels * pixelCount());
  return bool(plane);
}
bool RDSoftwareSurface::allocFloatColor() { return alloc(floatColor, 3); }
bool RDSoftwareSurface::allocAlpha() { return alloc(alpha, 1); }

bool RDFrameBuffers::isLost() const { return software && software->onDevice && software->onDevice->isLost(); }

bool RDFrameBuffers::makeSurface(bool withStencil) {
  if (!software) software = RDSoftwareSurface::make(width, height, withStencil);
  return software != nullptr;
}

RDWindowContext::~RDWindowContext() { releaseBuffers(); }

int32_t RDWindowContext::createBuffers() {
  RDInternalContext* const context = graphicsContext();
  if (!context) return 52;
  if (!counted_) {
    if (window) context->windows.insert(window);
    counted_ = true;
    ++context->windowSetups;
  }
  if (window) logPendingReport();
  rasterizer = 0;
  if (!frame && (isPlot || dc)) frame = std::make_unique<RDFrameBuffers>(width, height);
  return 0;
}

void RDWindowContext::releaseBuffers() {
  meter.reset();
  savedFrame.reset();
  frame.reset();
  rasterizer = 0;
  if (RDInternalContext* const context = graphicsContext()) {
    context->forget(*this);
    context->windowSetups -= counted_;
    if (counted_ && window) context->leave(window);
  }
  counted_ = false;
  window = 0;
  dc = 0;
  shareDepth = nullptr;
  shareAlpha = 0;
}

PaintingDevice* RDWindowContext::device() const {
  const DevicePicture* const picture = frame && frame->software ? frame->software->onDevice.get() : nullptr;
  return picture ? picture->device().get() : nullptr;
}

bool RDWindowContext::isSoftened() const { return device() && graphicsContext()->sceneAntialias(); }

bool RDWindowContext::pictureFits() const { return frame && frame->width == width && frame->height == height; }

bool RDWindowContext::canGoOn() const {
  PaintingDevice* const painter = device();
  return shown.canGoOn() && !(painter && painter->gpu().loss() != gpu::Loss::None);
}

Rect RDWindowContext::inBuffers(const Rect& area) const {
  const Rect place = isEmpty(tile) ? area : Rect{area.x - tile.x, area.y - tile.y, area.w, area.h};
  const Rect whole{0, 0, width, height};
  // The window may have another size since they were made.
  return intersection(place, frame ? intersection(whole, {0, 0, frame->width, frame->height}) : whole);
}

int32_t RDWindowContext::checkDevice(const char* operation) { return findLoss(device(), *this, operation) ? 12 : 0; }

int32_t RDWindowContext::checkDraws() {
  const DevicePicture* const picture = frame && frame->software ? frame->software->onDevice.get() : nullptr;
  const bool lacks = picture && picture->lacksDraws();
  if (lacks) losses.refusedSize |= losses.lackedDraws;  // it will not get better
  if (lacks || fullView) losses.lackedDraws = lacks;
  if (!lacks) return 0;
  shown.is = ShownPicture::Is::Lost;
  if (settings().glstats) rd_log("Rendara Warning: the graphics device refused some of the picture\n");
  return 12;
}

void RDWindowContext::endFrame() {
  frameKind = presentTo = 0;
  metering = 0;
  openPicture.reset();
  fullView = false;
  losses.queriesAreSlow = false;
}
