// The last frame of a window for the host: read, written, shown again, and measured for tone mapping.

#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "displaylist/image_tiles.h"
#include "frame/depth.h"
#include "frame/luminance.h"
#include "frame/pixels.h"
#include "frame/present.h"
#include "frame/window_context.h"
#include "paint/paint.h"
#include "resources/texture.h"
#include "system/settings.h"

namespace {

// The view's own window when it has kept a frame.
RDWindowContext* windowWithFrame(const RDView* view) {
  RDWindowContext* const window = isLive(view) ? view->windowContext.get() : nullptr;
  return window && window->frame ? window : nullptr;
}

// An area that starts left of or above the viewport starts at its edge, and ends at the other one. Plots are taken as
// they are.
Rect clipToViewport(const RDView& view, int32_t x, int32_t y, int32_t width, int32_t height) {
  if (view.windowContext->isPlot) return {x, y, width, height};
  const Rect& v = view.renderState.viewport;
  x = std::max(x, v.x);
  y = std::max(y, v.y);
  const int64_t right = int64_t(v.x) + v.w - x, bottom = int64_t(v.y) + v.h - y;
  return {x, y, int32_t(std::max<int64_t>(std::min<int64_t>(width, right), 0)),
          int32_t(std::max<int64_t>(std::min<int64_t>(height, bottom), 0))};
}

// Where an image that the host writes is seen: what lies beside the viewport is left out.
Rect seenInViewport(const RDView& view, int32_t x, int32_t y, int32_t width, int32_t height) {
  if (view.windowContext->isPlot) return {x, y, width, height};
  const Rect& v = view.renderState.viewport;
  const int32_t left = std::max(x, v.x), top = std::max(y, v.y);
  // How much is seen from the first pixel on.
  const auto seen = [](int32_t first, int32_t from, int32_t n, int32_t start, int32_t extent) {
    const int64_t end = std::min(int64_t(from) + std::max(n, 0), int64_t(start) + extent);
    return int32_t(std::max<int64_t>(end - first, 0));
  };
  return {left, top, seen(left, x, width, v.x, v.w), seen(top, y, height, v.y, v.h)};
}

// From the start of an image to the start of what is seen of it.
ptrdiff_t skipped(const Rect& seen, int32_t x, int32_t y, int32_t rowPitch, int32_t pixelPitch) {
  if (seen.w <= 0 || seen.h <= 0) return 0;
  return (ptrdiff_t(seen.y) - y) * rowPitch + (ptrdiff_t(seen.x) - x) * pixelPitch;
}

RDRenderState* stateOf(RDView* view) {
  RDView* const place = target(view);
  return place ? &place->renderState : nullptr;
}

int32_t present(RDView& view, uint32_t source, uint32_t to, const Rect& area) {
  return presentFrame(view, source, to, area.x, area.y, area.w, area.h);
}

}  // namespace

int32_t rd_readPixels(RDView* view, uint32_t source, int32_t x, int32_t y, uint32_t topDown, int32_t rowBytes,
                      int32_t width, int32_t height, uint32_t format, void* destination) {
  if (!isLive(view) || !view->windowContext) return 14;
  const int32_t bytesPerPixel = format == 1 ? 4 : format == 3 ? 3 : 0;
  if (!bytesPerPixel || !(source & 9)) return 12;
  const Rect area = clipToViewport(*view, x, y, width, height);
  return readBackPixels(*view, area.x, area.y, destination, area.w, area.h, bytesPerPixel, rowBytes, topDown != 0,
                        false);
}

int32_t rd_copyHealToBGRA(RDView* view, int32_t x, int32_t y, int32_t rowBytes, int32_t width, int32_t height,
                          void* destination) {
  if (!windowWithFrame(view)) return 12;
  const Rect area = clipToViewport(*view, x, y, width, height);
  return readBackPixels(*view, area.x, area.y, destination, area.w, area.h, 4, rowBytes, true, false);
}

int32_t rd_readHealBGR(RDView* view, int32_t rowBytes, int32_t height, void* destination) {
  if (!windowWithFrame(view)) return 12;
  const Rect& v = view->renderState.viewport;
  const Rect area = clipToViewport(*view, v.x, v.y, rowBytes / 3, height);
  return readBackPixels(*view, area.x, area.y, destination, area.w, area.h, 3, rowBytes, false, false);
}

int32_t rd_copyImage32ToBands(RDView* view, int32_t x, int32_t y, uint32_t topDown, int32_t rowBytes, int32_t pixelStep,
                              int32_t width, int32_t height, uint8_t* red, uint8_t* green, uint8_t* blue,
                              uint8_t* alpha) {
  if (!windowWithFrame(view)) return 12;
  const Rect area = clipToViewport(*view, x, y, width, height);
  return mapFrameForRead(*view, area.x, area.y, red, green, blue, alpha, area.w, area.h, std::max(pixelStep, 1),
                         rowBytes, topDown != 0);
}

int32_t rd_copyImageToBands(RDView* view, int32_t x, int32_t y, uint32_t topDown, int32_t rowBytes, int32_t pixelStep,
                            int32_t width, int32_t height, uint8_t* red, uint8_t* green, uint8_t* blue) {
  return rd_copyImage32ToBands(view, x, y, topDown, rowBytes, pixelStep, width, height, red, green, blue, nullptr);
}

int32_t rd_readDepth(RDView* view, int32_t x, int32_t y, uint32_t topDown, int32_t rowPitch, int32_t width,
                     int32_t height, float* destination, float* margin0, float* margin1) {
  if (!windowWithFrame(view)) return 12;
  const Rect area = clipToViewport(*view, x, y, width, height);
  return readDepthValues(*view, area.x, area.y, margin0, margin1, destination, area.w, area.h, rowPitch, topDown != 0);
}

int32_t rd_copyBGRAToHeal(RDView* view, int32_t x, int32_t y, int32_t rowBytes, int32_t width, int32_t height,
                          const void* source, uint32_t flags) {
  if (!isLive(view) || !view->windowContext || !source) return 12;
  const Rect area = seenInViewport(*view, x, y, width, height);
  const auto* const start = static_cast<const uint8_t*>(source) + skipped(area, x, y, rowBytes, 4);
  const int32_t status = writeHealImage(*view, area.x, area.y, start, area.w, area.h, 4, rowBytes, flags & 4);
  if (status || !(flags & 5)) return status;
  const Restore withoutDepth(view->windowContext->depthWrite, false);
  return present(*view, picture::Full, flags & (picture::Window | picture::Saved), area);
}

int32_t rd_copyfRGBToHeal(RDView* view, int32_t x, int32_t y, int32_t rowPitch, int32_t width, int32_t height,
                          const float* source, const float* weights, uint32_t flags) {
  if (!isLive(view) || !view->windowContext || !source) return 12;
  // Light lies in memory: a frame that a device paints ends before, and a call inside of one comes too early.
  const RDWindowContext& window = *view->windowContext;
  if (window.frameKind && window.rasterizer > 1) closeOpenFrame(*view);
  if (window.frameKind && window.rasterizer > 1) return 12;
  const Rect area = seenInViewport(*view, x, y, width, height);
  const ptrdiff_t start = skipped(area, x, y, rowPitch, 1);
  const int32_t status = bindSoftwareTarget(*view, area.x, area.y, source + 3 * start,
                                            weights ? weights + start : nullptr, area.w, area.h, rowPitch, flags & 1);
  if (status) return status;
  if (flags & 0x10 && window.frame && window.frame->state & RDFrameBuffers::FloatImage)
    calcLuminance(view->renderState, window);
  return flags & 0x100 ? present(*view, picture::Full, picture::Window, view->renderState.viewport) : 0;
}

int32_t rd_copyBuffer(RDView* view, uint32_t source, uint32_t to, const double* origin, const double* size,
                      uint32_t depth) {
  if (!isLive(view) || !view->windowContext) return 14;
  RDWindowContext& window = *view->windowContext;
  window.depthTest = true;
  const Restore withDepth(window.depthWrite, depth != 0);
  const int32_t status = present(*view, source, to, requestRect(view->renderState, origin, size));
  if (to & picture::Window) reportStopwatch();
  return status;
}

int32_t rd_refresh(RDView* view, uint32_t source, uint32_t to, const double* origin, const double* size) {
  if (!isLive(view)) return 14;
  return present(*view, source, to, requestRect(view->renderState, origin, size));
}

int32_t rd_isHealCurrent(RDView* view) {
  if (!isLive(view)) return 0;
  const uint32_t flags = view->renderState.frameFlags;
  return flags & picture::Full && (!(flags & picture::Dynamic) || settings().dlights != 0);
}

int32_t rd_copyImageColorTable(RDView* view, uint32_t* destination) {
  // The texture of an earlier draw may be gone.
  const bool draws = windowWithFrame(view) && ViewInUse::of(view);
  const TextureRecord* const texture = draws ? target(view)->drawContext.passTexture : nullptr;
  if (!texture || !destination) return 0;
  if (texture->kind >= TextureKind::TwoColourImageTile && texture->kind <= TextureKind::ImageTile)
    return copyCurrentColorTable(destination);
  if (texture->bytesPerTexel != 1 || texture->alphaMode) return 0;
  for (uint32_t i = 0; i < 256; ++i) destination[i] = 0xFF000000 + i * 0x010101;
  return 256;
}

int32_t rd_calcLuminanceValues(RDView* view) {
  RDRenderState* const state = stateOf(view);
  const RDWindowContext* const window = state ? windowOf(view) : nullptr;
  if (!window || !window->frame || !(window->frame->state & RDFrameBuffers::ToneMap)) return 12;
  calcLuminance(*state, *window);
  return 0;
}

int32_t rd_getLuminanceValues(RDView* view, float* logAverage, float* white) {
  const RDRenderState* const state = stateOf(view);
  if (!state) return 0;
  const ToneTerms& tone = state->tone;
  const bool known = tone.current || tone.known;
  if (logAverage) *logAverage = known ? tone.logAverage : tone.key;
  if (white) *white = known ? tone.white : 1.0f;
  return known;
}

int32_t rd_setLuminanceValues(RDView* view, float logAverage, float white) {
  RDRenderState* const state = stateOf(view);
  if (!state) return 0;
  state->tone.set({logAverage, white});
  state->tone.current = 0;
  state->tone.known = white != 0.0f;
  return state->tone.known;
}

void rd_setLuminanceExposure(RDView* view, float exposure) {
  RDRenderState* const state = stateOf(view);
  if (!state || !(std::fabs(exposure) <= 4.0f)) return;
  state->tone.key = 0.18f * std::exp2(exposure);
  state->tone.current = 0;
}
