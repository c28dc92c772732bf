// The backdrop and the grid of a view, as the host sets them.
#include <algorithm>

#include "rendara/view.h"
#include "resources/gradient.h"
#include "resources/texture.h"
#include "view/view.h"

namespace {

TextureRecord* textureOf(uint32_t id) { return id ? referToTexture(id) : nullptr; }

}  // namespace

void setBackdrop(RDView& view, TextureRecord* texture, uint16_t kind, GradientFill* gradient) {
  view.renderState.backdrop = texture;
  view.renderState.backdropKind = kind;
  view.renderState.backdropGradient = gradient;
}

void rd_addBackdrop(RDView* view, uint32_t texture) {
  if (isLive(view)) setBackdrop(*view, textureOf(texture), TextureKind::Backdrop);
}

void rd_addBackdropPlot(RDView* view, uint32_t texture) {
  if (isLive(view)) setBackdrop(*view, textureOf(texture), TextureKind::PlotBackdrop);
}

void rd_addBackdropGradient(RDView* view, RDGradientFill* handle) {
  GradientFill* const gradient = liveGradient(handle);
  if (isLive(view)) setBackdrop(*view, gradient ? gradient->texture.get() : nullptr, TextureKind::Gradient, gradient);
}

void rd_windowGrid(RDView* view, int32_t on, const double* p1, const double* p2, const double* p3, const double* p4) {
  if (!isLive(view)) return;
  RDRenderState& state = view->renderState;
  const double* const points[] = {p1, p2, p3, p4};
  state.gridFlags = 0;
  for (int pair = 0; pair < 2; ++pair) {
    if (!points[2 * pair] || !points[2 * pair + 1]) continue;
    state.gridFlags |= 1u << pair;
    for (int i = 2 * pair; i < 2 * pair + 2; ++i) std::copy_n(points[i], 2, state.gridPoints[i]);
  }
  if (on && state.gridFlags) state.gridFlags |= 0x100;
}
