#include "draw/light_shares.h"

#include <algorithm>

#include "resources/light.h"

static float brightness(const LightRecord& light) {
  return light.colour[0] * 0.212671f + light.colour[1] * 0.71516f + light.colour[2] * 0.072169f;
}

float brightestOf(const LightRecord* light) {
  float most = 0;
  for (; light; light = light->next)
    if (light->castsShadows) most = std::max(most, brightness(*light));
  return most;
}

float shareAt(const LightRecord& light, float brightest, const Vec3f& place) {
  float strength = brightness(light);
  if (light.hasPlace()) {
    const Vec3f way = place - light.viewPosition;
    const float away = length(way);
    if (light.isAttenuated) strength /= away / light.attenuationDistance * 1.5f + 0.5f;
    if (light.isD2Intensity) strength *= light.d2Factor / (away * away + 1);
    if (light.kind == LightKind::Spot) {
      const float ahead = dot(light.viewDirection, way) / std::max(away, 1e-20f),
                  t = std::clamp(
                      (ahead - light.cosHalfOuter) / std::max(light.cosHalfInner - light.cosHalfOuter, 1e-9f), 0.0f,
                      1.0f);
      strength *= t * t * (3 - 2 * t);
    }
  }
  return std::min(strength / std::max(brightest, 1e-9f), 1.0f);
}
