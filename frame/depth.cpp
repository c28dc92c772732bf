// Where in depth things are drawn, and the depth and stencil planes of a frame.

#include <algorithm>

#include "draw/depth_range.h"
#include "draw/rdglib.h"
#include "draw/view_record.h"
#include "frame/area.h"
#include "frame/depth.h"
#include "frame/window_context.h"

OwnDepth::OwnDepth(const RDView& view, bool keepsOld) : glib_(view.drawContext.glib) {
  if (glib_) glib_->beginOwnDepth(keepsOld);
}
OwnDepth::~OwnDepth() {
  if (glib_) glib_->endOwnDepth();
}

void clearStencil(RDView& view) {
  const RDWindowContext* const window = windowOf(&view);
  if (window && window->frame && view.drawContext.glib)
    view.drawContext.glib->clear(RDGlib::wholePicture, RDGlib::Stencil, nullptr);
}

void clearDepthArea(RDView& view) {
  const RDWindowContext* const window = windowOf(&view);
  uint32_t marked = 0;
  if (view.frame.isShaped) marked |= StencilBit::Viewlet;
  if (view.renderState.plotRotated) marked |= StencilBit::ViewBox;
  if (window && view.drawContext.glib) view.drawContext.glib->clearDrawnDepth(window->clipRect, marked);
}

int32_t readDepthValues(RDView& view, int32_t x, int32_t y, float* nearValue, float* farValue, float* destination,
                        int32_t width, int32_t height, int32_t pitch, bool topDown) {
  const RDWindowContext* const window = view.windowContext.get();
  if (!window || window->rasterizer != 1 || !window->frame || !window->frame->state || !window->frame->software ||
      !destination)
    return 12;
  const float margin = depthMargin(view.renderState.view2d);
  if (nearValue) *nearValue = 1 - margin;
  if (farValue) *farValue = margin;
  const RDSoftwareSurface& surface = *window->frame->software;
  const ClippedArea area = clipArea(x, y, width, height, surface.width, surface.height);
  ptrdiff_t row = topDown ? area.skippedRows : area.h - 1;
  const float* const depths = surface.depthsOf(area);
  forEachRow(area, surface.width, [&](size_t first, size_t count) {
    std::transform(depths + first, depths + first + count, destination + row * pitch + area.skippedColumns,
                   [](float depth) { return depth == emptyDepth ? depth : ownDepth(depth); });
    row += topDown ? 1 : -1;
  });
  return 0;
}
