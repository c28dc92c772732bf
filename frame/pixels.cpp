// The host reads the pixels of a window, writes its own, and moves them.

#include <algorithm>

#include "base/restore.h"
#include "base/sse.h"
#include "draw/view_record.h"
#include "frame/area.h"
#include "frame/binding.h"
#include "frame/copy_frame.h"
#include "frame/graphics_context.h"
#include "frame/pixels.h"
#include "frame/present.h"
#include "kelvor/rdkelvor.h"

namespace {

constexpr size_t pixelBytes = 4;  // blue, green, red and alpha

// Copies pixels of four bytes, four at once: the bits of `taken` come from the source, and those of `kept` stay.
// Returns how many it did; the last one is never among them, for its bytes may not all be the caller's.
int32_t copyPixels(const uint8_t* from, uint8_t* to, int32_t count, uint32_t taken, uint32_t kept) {
  const __m128i in = _mm_set1_epi32(int32_t(taken)), old = _mm_set1_epi32(int32_t(kept));
  int32_t i = 0;
  for (; i + 4 < count; i += 4) {
    auto* const place = reinterpret_cast<__m128i*>(to + 4 * ptrdiff_t(i));
    const __m128i pixels = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + 4 * ptrdiff_t(i)));
    _mm_storeu_si128(place, _mm_or_si128(_mm_and_si128(pixels, in), _mm_and_si128(_mm_loadu_si128(place), old)));
  }
  return i;
}

size_t rowBytes(const RDSoftwareSurface& surface) { return pixelBytes * size_t(surface.width); }

// Chooses the window's back end as for a frame that starts anew; one that is open goes on with its own.
int32_t startPixelWrite(RDWindowContext& window, bool wantSaved, bool wantAlpha) {
  const Restore request(window.fullView, !window.frameKind);
  return selectRasterizer(window, wantSaved, wantAlpha);
}

}  // namespace

int32_t mapFrameForRead(RDView& view, int32_t x, int32_t y, uint8_t* red, uint8_t* green, uint8_t* blue, uint8_t* alpha,
                        int32_t width, int32_t height, int32_t pixelStride, int32_t rowStride, bool topDown) {
  RDWindowContext* const window = view.windowContext.get();
  if (!window || !window->frame || !window->frame->state || !graphicsContext()) return 12;
  RDFrameBuffers& frame = *window->frame;
  const RDSoftwareSurface* const surface = frame.software.get();

  uint8_t* const planes[] = {blue, green, red, alpha};
  if (std::all_of(planes, planes + 4, [](const uint8_t* plane) { return !plane; })) return 12;
  if (!currentPixels(view.renderState, frame)) return 12;
  if (!surface) return 54;

  const ClippedArea area = clipArea(x, y, width, height, surface->width, surface->height);
  pixelStride = std::max(pixelStride, 1);
  const LookAtFrame look(view);
  if (area && !surface->fetch(area)) return window->checkDevice("d11devCtx Map (r)"), 12;
  surface->complete(area);
  endUpdate(view, false);
  const auto* const pixels = reinterpret_cast<const uint8_t*>(surface->words());
  const bool likeHere = pixelStride == int32_t(pixelBytes) && blue && green == blue + 1 && red == blue + 2 &&
                        (!alpha || alpha == blue + 3);
  const uint32_t taken = alpha ? ~0u : 0xFFFFFF;
  for (int32_t i = 0; area && i < area.h; ++i) {
    const uint8_t* row = pixels + size_t(area.y + i) * rowBytes(*surface) + size_t(area.x) * pixelBytes;
    ptrdiff_t to = ptrdiff_t(topDown ? area.skippedRows + i : area.h - 1 - i) * rowStride +
                   ptrdiff_t(area.skippedColumns) * pixelStride;
    const int32_t done = likeHere ? copyPixels(row, blue + to, area.w, taken, ~taken) : 0;
    row += size_t(done) * pixelBytes, to += ptrdiff_t(done) * pixelStride;
    for (size_t k = 0; k < pixelBytes; ++k) {
      if (!planes[k]) continue;
      const uint8_t* in = row + k;
      uint8_t* out = planes[k] + to;
      for (int32_t n = area.w - done; n > 0; --n, in += pixelBytes, out += pixelStride) *out = *in;
    }
  }
  return 0;
}

int32_t readDrawnPixels(const RDView& view, int32_t x, int32_t y, uint8_t* drawn, int32_t width, int32_t height) {
  const RDWindowContext* const window = view.windowContext.get();
  if (!window || !window->frame || !window->frame->state) return 12;
  const RDSoftwareSurface* const surface = window->frame->software.get();
  if (!surface) return 54;
  const ClippedArea area = clipArea(x, y, width, height, surface->width, surface->height);
  forEachRow(area, surface->width, [&](size_t first, size_t count) {
    std::transform(&surface->depth[first], &surface->depth[first] + count, drawn,
                   [](float depth) { return uint8_t(depth == RDSoftwareSurface::emptyDepth ? 0 : 255); });
    drawn += width;
  });
  return 0;
}

int32_t readBackPixels(RDView& view, int32_t x, int32_t y, void* destination, int32_t width, int32_t height,
                       int32_t bytesPerPixel, int32_t rowStride, bool topDown, bool wantAlpha) {
  if (!destination || (bytesPerPixel != 3 && bytesPerPixel != 4)) return 12;
  auto* const bytes = static_cast<uint8_t*>(destination);
  return mapFrameForRead(view, x, y, bytes + 2, bytes + 1, bytes, wantAlpha && bytesPerPixel == 4 ? bytes + 3 : nullptr,
                         width, height, bytesPerPixel, rowStride, topDown);
}

int32_t writeHealImage(RDView& view, int32_t x, int32_t y, const void* source, int32_t width, int32_t height,
                       int32_t pixelStride, int32_t rowStride, bool wantSaved) {
  if (!view.windowContext || !source || (pixelStride != 3 && pixelStride != 4)) return 12;
  RDWindowContext& window = *view.windowContext;
  if (window.frame) currentPixels(view.renderState, *window.frame);
  window.metering = 0;
  if (const int32_t status = startPixelWrite(window, wantSaved, false)) return status;
  bindTarget(view, true);

  RDSoftwareSurface& surface = *window.frame->software;
  const ClippedArea area = clipArea(x, y, width, height, surface.width, surface.height);
  if (area) surface.tiles.paint({area.x, area.y, area.x + area.w, area.y + area.h});
  auto* const pixels = reinterpret_cast<uint8_t*>(surface.bitsToFill(area));
  for (int32_t i = 0; area && i < area.h; ++i) {
    uint8_t* out = pixels + size_t(area.y + i) * rowBytes(surface) + size_t(area.x) * pixelBytes;
    const uint8_t* in = static_cast<const uint8_t*>(source) + ptrdiff_t(area.skippedRows + i) * rowStride +
                        ptrdiff_t(area.skippedColumns) * pixelStride;
    const int32_t done = pixelStride == int32_t(pixelBytes) ? copyPixels(in, out, area.w, 0xFFFFFF, 0) : 0;
    in += 4 * ptrdiff_t(done), out += 4 * ptrdiff_t(done);
    for (int32_t n = area.w - done; n > 0; --n, in += pixelStride, out += pixelBytes)
      std::copy_n(in, 3, out), out[3] = 0;
  }
  window.frame->state = RDFrameBuffers::ColorCurrent;
  window.shown.takeFromHost(area);
  window.damage.note(area);
  return 0;
}

int32_t bindSoftwareTarget(RDView& view, int32_t x, int32_t y, const float* rgb, const float* alpha, int32_t width,
                           int32_t height, int32_t rowStride, bool clear) {
  if (!view.windowContext || !rgb) return 12;
  RDWindowContext& window = *view.windowContext;
  const ClippedArea area = clipArea(x, y, width, height, window.width, window.height);
  if (!area && !clear && window.frame && window.frame->state) return 0;  // the picture stays as it is
  window.metering = 1, window.rasterizer = 1;
  const AtExit nextFrame([&] {
    if (!window.frameKind) window.metering = 0;  // it is painted as if there was no light
  });
  if (!clear && window.frame && !(window.frame->state & RDFrameBuffers::FloatImage)) {
    // Around a part the picture stays, but for what the part changes in the mapping.
    ToneTerms terms = view.renderState.tone;
    terms.set(calcLuminanceStats(width, height, size_t(rowStride), rgb, alpha));
    terms.derive();
    continuePicture(view.renderState, window, &terms);
  }
  if (clear && (area.w != window.width || area.h != window.height) && window.frame && window.frame->software) {
    // New planes are black, and take no time. What waits in an open frame is painted before the old ones go.
    if (window.frameKind && view.drawContext.softTarget) view.drawContext.softTarget->settle();
    window.frame->software->floatColor = nullptr;
    if (alpha) window.frame->software->alpha = nullptr;
  }
  const int32_t status = clear ? startPixelWrite(window, false, alpha) : selectRasterizer(window, false, alpha);
  if (status) return status;
  bindTarget(view, true);

  RDSoftwareSurface& surface = *window.frame->software;
  ptrdiff_t from = ptrdiff_t(area.skippedRows) * rowStride + area.skippedColumns;
  forEachRow(area, surface.width, [&](size_t first, size_t count) {
    std::copy_n(rgb + 3 * from, 3 * count, &surface.floatColor[3 * first]);
    if (alpha) std::copy_n(alpha + from, count, &surface.alpha[first]);
    from += rowStride;
  });
  surface.hasAlpha = alpha;
  window.frame->state = RDFrameBuffers::FloatImage | RDFrameBuffers::ToneMap;
  window.shown.takeFromHost(clear ? Rect{0, 0, window.width, window.height} : Rect(area));
  window.damage.note({0, 0, window.width, window.height});  // the tones of all may change
  return 0;
}

bool scrollPixels(RDView& view, uint32_t from, int32_t fromX, int32_t fromY, uint32_t keep, int32_t toX, int32_t toY,
                  int32_t width, int32_t height) {
  RDWindowContext* const window = view.windowContext.get();
  if (!window || !window->rasterizer || !window->frame || !(window->frame->state & RDFrameBuffers::ColorCurrent))
    return false;
  const bool fromSaved = from & picture::Saved;
  if (!(from & (picture::Saved | picture::Full)) || (fromSaved && !(window->savedFrame && window->savedFrame->state)))
    return false;
  continuePicture(view.renderState, *window);
  if (selectRasterizer(*window, true, false)) return false;
  RDFrameBuffers *source = window->savedFrame.get(), *to = window->frame.get();
  if (!fromSaved) std::swap(source, to);
  const Rect area{toX, toY, width, height};
  const FrameCopy what{window->shareAlpha != 0, true};
  if (copyFrame(view.renderState, *source, fromX, fromY, *to, area, what)) return false;
  return keep & (fromSaved ? picture::Full : picture::Saved) ||
         !copyFrame(view.renderState, *to, toX, toY, *source, area, what);
}
