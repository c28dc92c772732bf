#include "device/lights.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "draw/draw_context.h"
#include "draw/light_shares.h"
#include "draw/rdglib.h"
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

void ViewLights::begin() {
  lighting_.setList(nullptr), areEven_ = false;
  setPass(LightPass::All);
}

bool ViewLights::read(const RDDrawContext& context, const LightRecord* list) {
  readLights(context, list, next_);
  lighting_.setList(list);
  areEven_ = !context.renderState->def.perspective && next_[0].value[7] == 1;
  for (const LightRecord* l = list; l; l = l->next) areEven_ &= !l->hasPlace();
  return next_ != lights_;
}

void ViewLights::setPass(uint32_t pass) {
  if (std::exchange(pass_, pass) != pass) placed_ = {};
}

void ViewLights::bring(const Turn& device) {
  Entry all = lights_[0];
  all.value[11] = float(pass_);
  const size_t half = sizeof all / 2, count = lights_.size() - 1;
  const gpu::Slice block = device->room(sizeof all + half * count, gpu::Until::FrameEnd),
                   aims = device->room(half * count, gpu::Until::FrameEnd);
  if (!block.data || !aims.data) return;
  std::memcpy(block.data, &all, sizeof all);
  for (size_t i = 0; i < count; ++i) {
    const float* const light = lights_[i + 1].value.data();
    std::memcpy(block.data + sizeof all + half * i, light, half);
    std::memcpy(aims.data + half * i, light + 8, half);
  }
  placed_ = {all.value[7] != 1, block, aims};
}

uint32_t ViewLights::colourOf(const RDDrawContext& context, const LitMaterial& material, Vec3f normal, float alpha) {
  if (normal.z < 0) normal = -normal;  // towards the eye
  lighting_.sortAll(), lighting_.setMaterial(kelvor::readLighting(context, material));
  const Vec3f anywhere;
  kelvor::LitColour lit;
  lighting_.light({.positions = &anywhere, .constantNormal = kelvor::unit(normal)}, 1, &lit);
  float rgba[4], most = 1;
  for (int i = 0; i < 3; ++i) most = std::max(most, rgba[i] = lit.diffuse[i] + lit.specular[i]);
  for (int i = 0; i < 3; ++i) rgba[i] /= most;
  rgba[3] = alpha;
  return packColor(rgba);
}

}  // namespace device
