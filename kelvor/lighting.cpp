#include "kelvor/lighting.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "kelvor/raster/selection.h"
#include "resources/tone.h"

namespace kelvor {

Vec3f unit(const Vec3f& v) {
  const double length = std::sqrt(double(v.x) * v.x + double(v.y) * v.y + double(v.z) * v.z);
  return length == 0 ? v : v * float(1 / length);
}

namespace {

float sine(float cosine) { return std::sqrt(std::max(1 - cosine * cosine, 0.0f)); }

std::vector<LightRecord>& listFor(const LightRecord& light, LightTerms::Lights& lights) {
  return light.kind == LightKind::Directional ? lights.directional
         : light.kind == LightKind::Spot      ? lights.spot
                                              : lights.point;
}

}  // namespace

// How the cone of a spot light meets a sphere: whether it lies beyond the cone, or wholly in its full light.
Lighting::Reach Lighting::reachOf(const LightRecord& light, const KelvorSphere& sphere) {
  const float inner = light.cosHalfInner, outer = light.cosHalfOuter, sIn = sine(inner), sOut = sine(outer);
  const Vec3f u = sphere.centre - light.viewPosition, towards = unit(u), axis = light.viewDirection;
  const float c = dot(axis, towards);
  if (c > 0.99996f) return sIn * dot(u, towards) > sphere.radius ? Reach::Everything : Reach::Cone;
  const Vec3f aside = unit(towards - axis * c);
  if (c > outer)
    return c > inner && dot(axis * sIn - aside * inner, u) > sphere.radius ? Reach::Everything : Reach::Cone;
  return sphere.radius > dot(aside * outer - axis * sOut, u) ? Reach::Cone : Reach::None;
}

void Lighting::clear() {
  for (LightTerms::Lights* lights : {&terms_.lights, &terms_.otherLights})
    lights->directional.clear(), lights->point.clear(), lights->spot.clear();
  ++version_;
}

void Lighting::setList(const LightRecord* list) {
  list_ = list, single_ = nullptr, rounding_ = 0, gain_ = 1;
  skipShadowCasters_ = terms_.hasOthers = false;
  clear();
  sorted_ = hasTerms_ = false;
}

float roundingOf(size_t light) {
  constexpr double golden = 0.6180339887498949;  // no pattern among the lights keeps step with it
  const double place = 0.5 + golden * double(light);
  return float((place - std::floor(place) - 0.5) / 255);
}

int doublingsOf(const LightRecord& light, const ToneTerms& tone, float share) {
  constexpr float material = 1.5f;  // no face sends back more
  constexpr int most = 7;
  float brightest = material * std::max({light.colour[0], light.colour[1], light.colour[2]});
  if (light.isAttenuated) brightest *= 2;
  if (light.isD2Intensity) brightest *= light.d2Factor;
  if (tone.apply) brightest *= tone.scale * std::max(tone.whiteTerm, 1.0f);
  brightest = std::max(brightest, share);
  int doublings = 0;
  while (doublings < most && brightest * float(2 << doublings) <= 1) ++doublings;
  return doublings;
}

void Lighting::setOptions(bool enable, const LightRecord* single, float rounding, int doublings) {
  single_ = enable ? single : nullptr, rounding_ = rounding, gain_ = float(1 << doublings);
  skipShadowCasters_ = enable && !single, terms_.hasOthers = enable;
  sorted_ = hasTerms_ = false;
}

void Lighting::sort(const KelvorSphere& sphere) {
  const auto isSpot = [](const LightRecord& light) { return light.kind == LightKind::Spot; };
  nextReaches_.clear();
  if (single_ && isSpot(*single_)) nextReaches_.push_back(reachOf(*single_, sphere));
  for (const LightRecord* light = list_; light; light = light->next)
    if (light != single_ && isSpot(*light)) nextReaches_.push_back(reachOf(*light, sphere));
  if (sorted_ && nextReaches_ == reaches_) return;  // as for the last element
  reaches_.swap(nextReaches_);
  clear();
  auto reach = reaches_.begin();
  const auto add = [&](const LightRecord& light, LightTerms::Lights& to) {
    if (!isSpot(light)) return listFor(light, to).push_back(light);
    if (const Reach r = *reach++; r != Reach::None) (r == Reach::Everything ? to.point : to.spot).push_back(light);
  };
  if (single_) add(*single_, terms_.lights);
  for (const LightRecord* light = list_; light; light = light->next)
    if (light != single_)
      add(*light, single_ || (skipShadowCasters_ && light->castsShadows) ? terms_.otherLights : terms_.lights);
  for (LightTerms::Lights* lights : {&terms_.lights, &terms_.otherLights})
    for (auto* each : {&lights->directional, &lights->point, &lights->spot}) std::reverse(each->begin(), each->end());
}

void Lighting::sortAll() {
  clear();
  sorted_ = false;
  for (const LightRecord* light = list_; light; light = light->next) listFor(*light, terms_.lights).push_back(*light);
  for (auto* each : {&terms_.lights.directional, &terms_.lights.point, &terms_.lights.spot})
    std::reverse(each->begin(), each->end());
}

float highlightPower(float power) {
  const float e = power >= 1 ? std::min(power, 128.0f) : 1;  // also for what is not a number
  const float step = float(std::min(std::bit_floor(uint32_t(e)), 16u)) / 16;
  return std::trunc(e / step) * step;
}

void Lighting::setMaterial(const KelvorLighting& view) {
  const KelvorMaterial& m = view.material;
  if (std::exchange(hasTerms_, true) && view == terms_.view) return;
  terms_.view = view;
  terms_.material = terms_.otherMaterial = {};
  LightTerms::Material& terms = single_ ? terms_.otherMaterial : terms_.material;
  for (int i = 0; i < 3; ++i) {
    terms.emission[i] = m.emissive[i];
    terms.ambient[i] = m.ambient[i] * view.ambient[i] + terms.emission[i];
    terms.colourArrayAmbient[i] = m.ambientFactor * view.ambient[i];
  }
  const float power = m.specularFactor > 0 ? m.power : 0;
  if (std::exchange(power_, power) == power) return;
  uint32_t &exponent = terms_.exponent, &fraction = terms_.fraction;
  exponent = 1, fraction = 0, terms_.specularCutoff = 0.001f;
  if (!(m.specularFactor > 0)) return;
  const float e = highlightPower(m.power);
  exponent = uint32_t(e);
  const auto sixteenths = uint32_t((e - float(exponent)) * 16);
  for (uint32_t k = 8, bit = 1; k; k /= 2, bit *= 2)
    if (sixteenths & k) fraction |= bit;
  terms_.specularCutoff = float(std::pow(1000.0, -1.0 / exponent));
}

void shine(const LightTerms& terms, const UnlitVertices& vertices, size_t count, LitColour* out) {
  static Shine* const widest = hasSixteenLanes() ? lanes16::shine : hasEightLanes() ? lanes::shine : lane::shine;
  widest(terms, vertices, count, out);
}

}  // namespace kelvor
