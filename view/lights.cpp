// The lights of a view: as the host sets them, and as a frame carries them into view coordinates.

#include "displaylist/display_list.h"
#include "frame/window_context.h"
#include "rendara/resources.h"
#include "resources/light.h"
#include "system/settings.h"
#include "view/view.h"

namespace {

// Most lights stay as they are while the view's window is painted.
bool isPainting(const RDView& view) {
  const RDWindowContext* window = windowOf(&view);
  return window && window->frameKind != 0;
}

// Other views may show the same list: their exposure was that of its old lights.
void noteLights(const RDView& changed) {
  const DisplayList* const list = changed.currentList;
  const auto forget = [&](RDView& view) {
    if (view.mainList.get() == list || view.altList.get() == list) view.renderState.tone.invalidate();
  };
  for (RDView* view = firstTopLevelView(); view; view = view->next) forget(*view), forEachViewlet(*view, forget);
}

void changeLight(RDView* handle, const LightArgs& args) {
  RDView* view = target(handle);
  if (!view || isPainting(*view)) return;
  DisplayList& list = *view->currentList;
  if (addLight(list.lights, list.clips.lasting(list.pen(*view).clipSet), args)) noteLights(*view);
}

}  // namespace

void rd_addAmbientLight(RDView* handle, const float* color) {
  RDView* view = target(handle);
  if (!view || !color) return;
  setAmbientLight(view->currentList->lights, color);
  noteLights(*view);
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
  setFlashLight(list.lights, list.clips.lasting(list.pen(*view).clipSet), color);
  noteLights(*view);
}

void rd_flashLight(RDView* view, const float* color) { rd_addFlashLight(view, color); }

void rd_addPortraitLights(RDView* handle, const float* colorA, const float* colorB) {
  RDView* view = target(handle);
  if (!view) return;
  setPortraitLights(view->currentList->lights, colorA, colorB, settings().matchknv8);
  noteLights(*view);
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
  noteLights(*view);
}

int32_t rd_haveLights(RDView* view) {
  const DisplayList* list = listOf(view);
  return list && !list->lights.empty();
}
