// Tone terms of a view: measured on its float image, or estimated from its lights.

#include <utility>

#include "draw/draw_context.h"
#include "frame/device_picture.h"
#include "frame/graphics_context.h"
#include "frame/light_meter.h"
#include "frame/luminance.h"
#include "kelvor/rdkelvor.h"

void ensureToneMap(RDRenderState& state) {
  ToneTerms& tone = state.tone;
  RDDrawContext* const context = state.drawContext;
  if (!tone.current && !tone.kept) {
    if (!tone.known && context && graphicsContext()) {
      RDKelvor& kelvor = *graphicsContext()->kelvors.idle();
      tone.apply = tone.clamp = 0;  // the scene as it is lit, not as the last frame showed it
      kelvor.prepareSceneSampling(context);
      kelvor.applyLights(context->lights.head());
      kelvor.prepareViewVolumeLighting();
      tone.set(calcSceneLuminance([&](size_t count, float* colours) { kelvor.sampleLitColours(count, colours); }));
    }
    tone.derive();
    tone.current = 1;
  }
  tone.apply = tone.clamp = !context || context->luminanceRequest == 0;
}

static void keepMeasured(ToneTerms& tone, LuminanceStats stats) {
  tone.set(stats);
  tone.current = 0;
  tone.known = tone.white > 0;  // a picture of nothing tells nothing about the scene
}

void calcLuminance(RDRenderState& state, const RDWindowContext& window) {
  RDFrameBuffers& frame = *window.frame;
  const RDSoftwareSurface* const surface = frame.software.get();
  if (!surface || !surface->floatColor) return;
  const Rect area = window.inBuffers(state.viewport);
  const auto row = size_t(surface->width), first = isEmpty(area) ? 0 : size_t(area.y) * row + size_t(area.x);
  const float* const alpha = surface->hasAlpha ? surface->alpha.get() + first : nullptr;
  keepMeasured(state.tone, calcLuminanceStats(area.w, area.h, row, surface->floatColor.get() + 3 * first, alpha));
  if (frame.state & RDFrameBuffers::FloatImage) frame.state &= uint16_t(~RDFrameBuffers::ColorCurrent);
}

void updateLuminance(RDRenderState& state, RDWindowContext& window) {
  if (window.metering == 0 || !window.frame) return;
  if (const std::shared_ptr<LightMeter> meter = std::exchange(window.meter, nullptr)) {
    const std::optional<LuminanceStats> stats = meter->measure(*window.frame->software->onDevice);
    if (stats) keepMeasured(state.tone, *stats);
    return;
  }
  calcLuminance(state, window);
  if (window.metering < 0) toneMapFrame(state, *window.frame);
}

void toneMapFrame(RDRenderState& state, RDFrameBuffers& frame) {
  RDSoftwareSurface* const surface = frame.software.get();
  if (!(frame.state & RDFrameBuffers::FloatImage) || !surface || !surface->floatColor) return;
  ensureToneMap(state);
  const bool blend = surface->hasAlpha && state.backgroundKind > 1;
  surface->mapFloats(3, &state.tone, blend, blend ? state.background : nullptr, nullptr);
  frame.state |= RDFrameBuffers::ColorCurrent;
}
