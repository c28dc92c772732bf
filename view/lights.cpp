// The lights of a view: as the host sets them, and as a frame carries them into view coordinates.

#include <algorithm>

#include "displaylist/display_list.h"
#include "system/settings.h"
#include "frame/window_context.h"
#include "rendara/resources.h"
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

// Most lights stay as they are while the view's window is painted.
bool isPainting(const RDView& view) {
  const RDWindowContext* window = windowOf(&view);
  return window && window->frameKind != 0;
}

void changeLight(RDView* handle, const LightArgs& args) {
  RDView* view = target(handle);
  if (!view || isPainting(*view)) return;
  DisplayList& list = *view->currentList;
  if (addLight(list.lights, list.clips.lasting(), args)) view->renderState.tone.invalidate();
}

}  // namespace

void RDView::setUpLights() {
  const DisplayList* const list = renderState.phongDisplay ? mainList.get() : currentList;
  LightRecord* first = list ? list->lights.head() : nullptr;
  if (settings().defaultlights || (paintMode & paint::Dynamic && settings().dlights == 0)) first = nullptr;
  // A viewlet takes over what was measured, not what was estimated from the lights of its parent.
  if (parent && !renderState.tone.known) renderState.tone.current = 0;
  if (first && !(paintMode & paint::LightsReady)) {
    bool white = isWhite(*first);
    for (LightRecord* light = first->next; light; light = light->next) {
      white = white && isWhite(*light) && !light->castsShadows;
      const Vec3f position = light->viewPosition, direction = light->viewDirection;
      placeLight(drawContext, *light, renderState.def.perspective);
      // The scene is lit anew, also where only a transform of the display list has changed.
      if (light->viewPosition != position || light->viewDirection != direction) renderState.tone.current = 0;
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

void rd_addAmbientLight(RDView* handle, const float* color) {
  RDView* view = target(handle);
  if (!view || !color) return;
  std::copy_n(color, 3, view->currentList->lights.ambient()->colour);
  view->renderState.tone.invalidate();
}

void rd_addLight(RDView* view, const float* color, int32_t castsShadows, const double* position,
                 const double* direction, double outerAngle, double innerAngle) {
  changeLight(view, {color, castsShadows != 0, position, direction, outerAngle, innerAngle});
}

void rd_addDAttenuatedLight(RDView* view, const float* color, int32_t castsShadows, const double* position,
                            const double* direction, double outerAngle, double innerAngle, double distance) {
  changeLight(view, {color, castsShadows != 0, position, direction, outerAngle, innerAngle, distance});
}

void rd_addD2IntensityLight(RDView* view, const float* color, int32_t castsShadows, const double* position,
                            const double* direction, double outerAngle, double innerAngle, double factor) {
  changeLight(view, {color, castsShadows != 0, position, direction, outerAngle, innerAngle, 0, factor});
}

void rd_attenuatedLight(RDView* view, const double* position, const double* direction, double outerAngle,
                        double innerAngle, const float* color, double distance) {
  rd_addDAttenuatedLight(view, color, 1, position, direction, outerAngle, innerAngle, distance);
}

void rd_light(RDView* view, const double* position, const double* direction, double outerAngle, double innerAngle,
              const float* color) {
  if (position || direction) {
    rd_addLight(view, color, 1, position, direction, outerAngle, innerAngle);
  } else {
    rd_addAmbientLight(view, color);
  }
}

void rd_addFlashLight(RDView* handle, const float* color) {
  RDView* view = target(handle);
  if (!view) return;
  DisplayList& list = *view->currentList;
  setFlashLight(list.lights, list.clips.lasting(), color);
  view->renderState.tone.invalidate();
}

void rd_flashLight(RDView* view, const float* color) { rd_addFlashLight(view, color); }

void rd_addPortraitLights(RDView* handle, const float* colorA, const float* colorB) {
  RDView* view = target(handle);
  if (!view) return;
  setPortraitLights(view->currentList->lights, colorA, colorB, settings().matchknv8);
  view->renderState.tone.invalidate();
}

void rd_addSolarLight(RDView* view, const float* color, const double* direction) {
  constexpr double down[] = {0, -1, 0};
  const bool given = direction && length(normalized(Vec3d{direction[0], direction[1], direction[2]})) > 0;
  rd_addLight(view, color, 1, nullptr, given ? direction : down, 0, 0);
}

void rd_deleteLights(RDView* handle) {
  RDView* view = target(handle);
  if (!view || isPainting(*view)) return;
  view->currentList->lights.clear();
  view->renderState.tone.invalidate();
}

int32_t rd_haveLights(RDView* view) {
  const DisplayList* list = listOf(view);
  return list && !list->lights.empty();
}
