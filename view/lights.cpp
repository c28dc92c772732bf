// The lights of a frame, carried into view coordinates.

#include <algorithm>

#include "displaylist/display_list.h"
#include "frame/settings.h"
#include "resources/light.h"
#include "view/view.h"

namespace {

bool isWhite(const LightRecord& light) {
  return std::none_of(light.colour, light.colour + 4, [](float component) { return component > 1.0f; });
}

void placeLight(RDDrawContext& context, LightRecord& light, bool perspective) {
  if (light.isFlash && !perspective) {
    light.viewPosition = {0, 0, 0};
    light.viewDirection = {0, 0, -1};
    light.hasPosition = 0;
    light.hasDirection = 1;
    return;
  }
  if (light.isViewFixed) return;
  const double zero[3] = {};
  const double place[3] = {light.position.x, light.position.y, light.position.z};
  const bool placed = light.hasPosition && !light.isFlash;
  context.prepareElement(light.clipSet, placed ? place : zero);
  if (light.isFlash) {
    light.viewPosition = {0, 0, 0};
    light.hasPosition = 1;
    light.hasDirection = 0;
  } else {
    light.viewPosition = placed ? context.placement.originView : Vec3f{0, 0, 1};
  }
  light.viewDirection =
      light.hasDirection ? normalized(context.placement.rotation * to<float>(light.direction)) : Vec3f{0, 0, -1};
}

}  // namespace

void RDView::setUpLights() {
  const DisplayList* const list = renderState.phongDisplay ? mainList.get() : currentList;
  LightRecord* first = list ? list->lights.head() : nullptr;
  if (settings().defaultlights || (paintMode & paint::Dynamic && settings().dlights == 0)) first = nullptr;
  if (first && !(paintMode & paint::LightsReady)) {
    bool white = isWhite(*first);
    for (LightRecord* light = first->next; light; light = light->next) {
      white = white && isWhite(*light) && !light->castsShadows;
      placeLight(drawContext, *light, renderState.def.perspective);
    }
    paintMode |= paint::LightsReady | (white ? uint32_t(paint::LightsWhite) : 0u);
  }
  const bool overlay = (paintMode & (paint::Stepwise | paint::Overlay)) == (paint::Stepwise | paint::Overlay);
  if (first && !overlay) {
    drawContext.lightMode = paintMode & paint::LightsWhite ? 2 : 3;
    drawContext.lights = first;
  } else {
    drawContext.lightMode = 1;
    drawContext.lights = defaultLight();
  }
  std::copy_n(drawContext.lights->colour, 4, drawContext.ambient);
}
