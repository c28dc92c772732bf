// The lights of a frame: in view coordinates, and at the back end.

#include "paint/lights.h"

#include <algorithm>
#include <bit>

#include "displaylist/display_list.h"
#include "frame/window_context.h"
#include "paint/placement.h"
#include "resources/light.h"
#include "system/settings.h"

namespace {

bool isWhite(const LightRecord& light) {
  return std::none_of(light.colour, light.colour + 4, [](float component) { return component > 1.0f; });
}

void placeLight(RDDrawContext& context, LightRecord& light, bool perspective) {
  if (light.isFlash) {
    light.kind = perspective ? LightKind::Point : LightKind::Directional;
    light.viewPosition = {0, 0, 0};
    light.viewDirection = {0, 0, -1};
    return;
  }
  if (light.isViewFixed) return;
  const bool placed = light.hasPlace(), aimed = light.kind == LightKind::Directional || light.kind == LightKind::Spot;
  const double place[3] = {light.position.x, light.position.y, light.position.z}, zero[3] = {};
  prepareElement(context, light.clipSet, placed ? place : zero);
  light.viewPosition = placed ? to<float>(context.placement.originView) : Vec3f{0, 0, 1};
  light.viewDirection = aimed ? normalized(context.placement.rotation * to<float>(light.direction)) : Vec3f{0, 0, -1};
}

// Another number once a light lies elsewhere, or one more is there.
uint64_t placesOf(const LightList& lights) {
  uint64_t hash = 0;
  for (const LightRecord* light = lights.head(); light; light = light->next)
    for (const Vec3f& v : {light->viewPosition, light->viewDirection})
      for (size_t k = 0; k < 3; ++k)
        hash = (std::rotl(hash, 5) ^ std::bit_cast<uint32_t>(v[k] + 0.0f)) * 0x9E3779B97F4A7C15 + 1;
  return hash;
}

}  // namespace

const LightList& lightsFor(const RDView& view) {
  const bool phong = view.renderState.attributes & ModeBit::Phong;
  const DisplayList* const list = phong ? view.mainList.get() : view.currentList;
  const RDWindowContext* const window = windowOf(&view);
  const bool moves = window && window->frameKind & picture::Dynamic;
  if (settings().defaultlights || (moves && settings().dlights == 0)) return defaultLights();
  return list && !list->lights.empty() ? list->lights : defaultLights();
}

void setUpLights(const Paint& paint) {
  RDView& view = paint.view;
  constexpr uint32_t overlay = paint::Stepwise | paint::Overlay;
  RDDrawContext& context = view.drawContext;
  ToneTerms& tone = view.renderState.tone;
  const LightList& given = (paint.asked & overlay) == overlay ? defaultLights() : lightsFor(view);
  // A viewlet takes over what was measured, not what was estimated from the lights of its parent.
  if (view.parent && !tone.known) tone.current = 0;
  const uint64_t before = placesOf(context.lights);
  context.lights = given;
  LightRecord* light = context.lights.head();
  std::copy_n(light->colour, 4, context.ambient);
  context.lightMode = 1;
  if (&given == &defaultLights()) return;
  bool white = isWhite(*light);
  while ((light = light->next)) {
    white = white && isWhite(*light) && !light->castsShadows;
    placeLight(context, *light, view.renderState.def.perspective);
  }
  context.lightMode = white ? 2 : 3;
  // The scene is lit anew, also where only a transform of the display list has changed.
  if (placesOf(context.lights) != before) tone.current = 0;
}
