// Where in depth things are drawn, and the depth and stencil planes of a frame.

#include <algorithm>

#include "draw/device_caps.h"
#include "draw/rdglib.h"
#include "draw/view_record.h"
#include "frame/area.h"
#include "frame/depth.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"

namespace {

// Depths are given as distances from the near plane's end of the range.
constexpr RDDeviceCaps units;

}  // namespace

OwnDepth::OwnDepth(const RDView& view) {
  RDSoftwareSurface* const surface = view.drawContext.softSurface;
  if (!surface || !surface->allocDepthAside()) return;
  kelvor_ = view.drawContext.softTarget;
  change_.area = {0, 0, surface->width, surface->height};
  change_.ground = kelvor::Ground::SetAside, change_.depthAside = surface->depthAside.get();
  change_.depth = true, change_.emptyDepth = RDSoftwareSurface::emptyDepth;
  kelvor_->changeGround(change_);
}

OwnDepth::~OwnDepth() {
  if (!kelvor_) return;
  change_.ground = kelvor::Ground::BroughtBack, change_.depth = false;
  kelvor_->changeGroundBack(change_);
}

void clearStencil(RDView& view) {
  const RDSoftwareSurface* const surface = view.drawContext.softSurface;
  if (!surface) return;
  kelvor::Clearing clearing;
  clearing.area = {0, 0, surface->width, surface->height}, clearing.stencil = true;
  view.drawContext.softTarget->clear(clearing);
}

void clearDepthArea(RDView& view) {
  const RDWindowContext* const window = windowOf(&view);
  RDSoftwareSurface* const surface = view.drawContext.softSurface;
  if (!window || !surface) return;
  const uint8_t mask = view.paintMode & paint::ViewletFrame && surface->stencil ? uint8_t(StencilBit::Viewlet) : 0;
  float* const depth = surface->depth.noted();  // where nothing is painted, nothing changes
  const uint8_t* const stencil = surface->stencil.noted();
  forEachRow(paintedArea(*window, *surface), surface->width, [&](size_t first, size_t count) {
    for (size_t i = first; i < first + count; ++i)
      if (depth[i] != RDSoftwareSurface::emptyDepth && (!mask || stencil[i] & mask)) depth[i] = 0;
  });
}

int32_t readDepthValues(RDView& view, int32_t x, int32_t y, float* nearValue, float* farValue, float* destination,
                        int32_t width, int32_t height, int32_t pitch, bool topDown) {
  const RDWindowContext* const window = view.windowContext.get();
  if (!window || window->rasterizer != 1 || !window->frame || !window->frame->state || !window->frame->software ||
      !destination)
    return 12;
  const float margin = view.renderState.view2d ? units.depthUnit2 : units.depthUnit256;
  if (nearValue) *nearValue = 1 - margin;
  if (farValue) *farValue = margin;
  const RDSoftwareSurface& surface = *window->frame->software;
  const ClippedArea area = clipArea(x, y, width, height, surface.width, surface.height);
  ptrdiff_t row = topDown ? area.skippedRows : area.h - 1;
  forEachRow(area, surface.width, [&](size_t first, size_t count) {
    std::copy_n(&surface.depth[first], count, destination + row * pitch + area.skippedColumns);
    row += topDown ? 1 : -1;
  });
  return 0;
}

ClippedArea paintedArea(const RDWindowContext& window, const RDSoftwareSurface& surface) {
  const Rect area = window.isPlot ? Rect{0, 0, surface.width, surface.height} : window.clipRect;
  return clipArea(area, surface.width, surface.height);
}
