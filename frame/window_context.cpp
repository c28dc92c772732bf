// Makes and releases the buffers of a window context.

#include "frame/window_context.h"

#include <new>

#include "frame/graphics_context.h"
#include "system/startup.h"

std::unique_ptr<RDSoftwareSurface> RDSoftwareSurface::make(int32_t width, int32_t height, bool withStencil) {
  if (width <= 0 || height <= 0) return nullptr;
  auto surface = std::make_unique<RDSoftwareSurface>(width, height);
  if (!surface->hasRoomFor(sizeof(uint32_t) + sizeof(float) + withStencil)) return nullptr;
  surface->depth = makeZeroedArray<float>(surface->pixelCount());
  if (withStencil) surface->stencil = makeZeroedArray<uint8_t>(surface->pixelCount());
  if (!surface->depth || (withStencil && !surface->stencil)) return nullptr;
  try {
    surface->memoryDC = MemoryDC(width, height);
  } catch (const std::bad_alloc&) { return nullptr; }
  return surface;
}

bool RDSoftwareSurface::hasRoomFor(size_t bytes) const {
  if (bits()) bytes += sizeof(uint32_t);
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

bool RDFrameBuffers::makeSurface(bool withStencil) {
  if (!software) software = RDSoftwareSurface::make(width, height, withStencil);
  return software != nullptr;
}

RDWindowContext::~RDWindowContext() { releaseBuffers(); }

int32_t RDWindowContext::createBuffers() {
  RDInternalContext* const context = graphicsContext();
  if (!context) return 52;
  if (!counted_) {
    counted_ = true;
    countedWindow_ = window != 0;
    ++context->windowSetups;
    context->windowSetupsWithHandle += countedWindow_;
  }
  if (window) logPendingReport();
  rasterizer = 0;
  if (!frame && (isPlot || dc)) frame = std::make_unique<RDFrameBuffers>(width, height);
  return 0;
}

void RDWindowContext::releaseBuffers() {
  savedFrame.reset();
  frame.reset();
  rasterizer = 0;
  ++bufferGeneration;
  if (RDInternalContext* const context = graphicsContext()) {
    context->forget(*this);
    context->windowSetups -= counted_;
    context->windowSetupsWithHandle -= countedWindow_;
  }
  counted_ = countedWindow_ = false;
  window = 0;
  dc = 0;
  shareDepth = nullptr;
  shareAlpha = 0;
}

void RDWindowContext::endFrame() {
  frameKind = presentTo = 0;
  fullView = false;
}
