#include "device/lights.h"

#include <algorithm>
#include <cmath>

#include "draw/draw_context.h"
#include "draw/light_shares.h"
#include "resources/light.h"

namespace device {

namespace {

// Below 0 the inverse of a distance, above it a factor of the inverse square.
float falloff(const LightRecord& l) {
  return l.isAttenuated ? -1.5f / l.attenuationDistance : l.isD2Intensity ? l.d2Factor : 0;
}

}  // namespace

size_t numberOf(const LightRecord* first, const LightRecord* light) {
  size_t number = 0;
  for (; first && first != light; first = first->next) number += first->castsShadows != 0;
  return number;
}

void readLights(const RDDrawContext& context, const LightRecord* list, std::vector<Entry>& out) {
  const ToneTerms& tone = context.renderState->tone;
  const float* const a = context.ambient;
  const bool perspective = context.renderState->def.perspective;
  const bool correct = std::fabs(tone.gamma - 1) > 0.01f;
  out.assign(1, {});
  float casting = 0;
  for (const LightRecord* l = list; l && out.size() <= mostLights; l = l->next) {
    const bool cone = l->kind == LightKind::Spot, fromEye = l->kind == LightKind::Eye;
    const bool directional = l->kind == LightKind::Directional || (fromEye && !perspective);
    const Vec3f &p = l->viewPosition, d = fromEye ? Vec3f{0, 0, -1} : l->viewDirection;
    out.push_back({{l->colour[0], l->colour[1], l->colour[2], directional ? 0 : falloff(*l),  //
                    p.x, p.y, p.z,
                    directional ? -2
                    : cone      ? l->cosHalfInner
                                : 0,                                  //
                    d.x, d.y, d.z, cone ? l->cosHalfOuter : -2,  //
                    l->castsShadows ? casting++ : -1, 1, 0, 0}});
  }
  if (out.size() == 1) out.push_back({{0, 0, 0, 0, 0, 0, 0, -2, 0, 0, -1, -2, -1, 0, 0, 0}});
  out.back().value[13] = 0;
  out[0] = {{a[0], a[1], a[2], 0,                                                                    //
             tone.apply ? 1.0f : 0.0f, tone.scale, tone.whiteTerm, correct ? 1 / tone.gamma : 1.0f,  //
             perspective ? 1.0f : 0.0f, brightestOf(list), 0, 0,                                     //
             casting, tone.clamp ? 1.0f : 0.0f, context.luminanceRequest ? 0.0f : 1.0f, 0}};
}

}  // namespace device
