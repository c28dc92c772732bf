#include "fx/shared_light.h"

#include "base/batch_limits.h"
#include "draw/draw_context.h"
#include "draw/light_shares.h"
#include "fx/sink.h"

constexpr size_t parts = 16;  // of a side: a power of two, so that neighbours have the same points there

bool SharedLight::isUneven(const RDDrawContext& context) {
  const float brightest = brightestOf(context.lights.head());
  for (const LightRecord* light = context.lights.head(); light; light = light->next)
    if (light->castsShadows && (light->hasPosition || shareAt(*light, brightest, {}) < 1)) return true;
  return false;
}

void SharedLight::draw(const RDDrawContext& context, const FaceSet& set, const LightRecord* light,
                       FunctionRef<void(const FaceSet&)> sink) {
  const auto send = [&] {
    if (positions_.empty()) return;
    FaceSet divided = set;
    divided.kind = FaceKind::Triangles, divided.indexCount = indices_.size(), divided.indices = indices_.data();
    divided.vertexCount = positions_.size(), divided.positions = positions_.data(), divided.texData = texCoords_.data();
    if (context.look.light == Look::Light::ShadowsAlone) colour(context, light), divided.colours = colours_.data();
    sink(divided);
    positions_.clear(), texCoords_.clear(), indices_.clear();
  };
  const auto addTriangle = [&](size_t a, size_t b, size_t c) {
    if (indices_.size() + 3 * parts * parts > 3 * batchLimits::triangles) send();
    add(set, a, b, c);
  };
  forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* i, size_t corners) {
    addTriangle(i[0], i[1], i[2]);
    if (corners == 4) addTriangle(i[2], i[3], i[0]);
  });
  send();
}

void SharedLight::add(const FaceSet& set, size_t a, size_t b, size_t c) {
  const auto* const texCoords = static_cast<const Vec2f*>(set.texData);
  size_t row = positions_.size();
  for (size_t i = 0; i <= parts; row += parts + 1 - i, ++i)
    for (size_t k = 0; k <= parts - i; ++k) {
      const float u = float(parts - i - k) / parts, v = float(k) / parts, w = float(i) / parts;
      positions_.push_back(set.positions[a] * u + set.positions[b] * v + set.positions[c] * w);
      texCoords_.push_back(texCoords[a] * u + texCoords[b] * v + texCoords[c] * w);
      if (i + k == parts) continue;
      const auto here = uint16_t(row + k), next = uint16_t(here + 1), above = uint16_t(next + parts - i);
      indices_.insert(indices_.end(), {here, next, above});
      if (i + k + 1 < parts) indices_.insert(indices_.end(), {next, uint16_t(above + 1), above});
    }
}

void SharedLight::colour(const RDDrawContext& context, const LightRecord* light) {
  const LightRecord* const lights = context.lights.head();
  const float brightest = brightestOf(lights);
  const Vec3f part{context.look.colour[0], context.look.colour[1], context.look.colour[2]};
  colours_.clear();
  for (const Vec3f& place : positions_) {
    float share = light ? shareAt(*light, brightest, place) : 1 / context.renderState->lightShare;
    for (const LightRecord* l = lights; l && !light; l = l->next)
      if (l->castsShadows) share -= shareAt(*l, brightest, place);
    colours_.push_back(part * share);
  }
}
