#include "kelvor/lighting.h"

#include <algorithm>
#include <cmath>

namespace kelvor {

Vec3f unit(const Vec3f& v) {
  const double length = std::sqrt(double(v.x) * v.x + double(v.y) * v.y + double(v.z) * v.z);
  return length == 0 ? v : v * float(1 / length);
}

namespace {

float sine(float cosine) { return std::sqrt(std::max(1 - cosine * cosine, 0.0f)); }

enum class Reach { None, Cone, Everything };

// How the cone of a spot light meets a sphere: whether it lies beyond the cone, or wholly in its full light.
Reach reachOf(const LightRecord& light, const KelvorSphere& sphere) {
  const float inner = light.cosHalfInner, outer = light.cosHalfOuter, sIn = sine(inner), sOut = sine(outer);
  const Vec3f u = sphere.centre - light.viewPosition, towards = unit(u), axis = light.viewDirection;
  const float c = dot(axis, towards);
  if (c > 0.99996f) return sIn * dot(u, towards) > sphere.radius ? Reach::Everything : Reach::Cone;
  const Vec3f aside = unit(towards - axis * c);
  if (c > outer)
    return c > inner && dot(axis * sIn - aside * inner, u) > sphere.radius ? Reach::Everything : Reach::Cone;
  return sphere.radius > dot(aside * outer - axis * sOut, u) ? Reach::Cone : Reach::None;
}

float attenuation(const LightRecord& light, float d, float d2) {
  if (light.isAttenuated) return 1 / (d / light.attenuationDistance * 1.5f + 0.5f);
  if (light.isD2Intensity) return float(double(light.d2Factor) / (double(d2) + 1));
  return 1;
}

}  // namespace

void Lighting::clear() {
  for (Sorted* lights : {&lights_, &otherLights_})
    lights->directional.clear(), lights->point.clear(), lights->spot.clear();
  ++version_;
}

void Lighting::setList(const LightRecord* list) {
  list_ = list, single_ = nullptr, skipShadowCasters_ = false;
  clear();
  lightsChanged_ = true, sorted_ = false;
  shadingMaterial_ = nullptr;
}

void Lighting::setOptions(bool enable, const LightRecord* single) {
  single_ = enable ? single : nullptr;
  skipShadowCasters_ = enable && !single;
  lightsChanged_ = true, sorted_ = false;
  shadingMaterial_ = nullptr;
}

void Lighting::sort(const KelvorSphere& sphere) {
  clear();
  lightsChanged_ = false;
  const auto add = [&](const LightRecord& light, Sorted& to) {
    if (!light.hasDirection) {
      to.point.push_back(light);
    } else if (!light.hasPosition) {
      to.directional.push_back(light);
    } else {
      lightsChanged_ = true;  // for the next element the cone is compared again
      const Reach reach = reachOf(light, sphere);
      if (reach != Reach::None) (reach == Reach::Everything ? to.point : to.spot).push_back(light);
    }
  };
  if (single_) add(*single_, lights_);
  for (const LightRecord* light = list_; light; light = light->next)
    if (light != single_) add(*light, single_ || (skipShadowCasters_ && light->castsShadows) ? otherLights_ : lights_);
  for (Sorted* lights : {&lights_, &otherLights_})
    for (auto* each : {&lights->directional, &lights->point, &lights->spot}) std::reverse(each->begin(), each->end());
}

void Lighting::sortAll() {
  clear();
  lightsChanged_ = true, sorted_ = false;
  for (const LightRecord* light = list_; light; light = light->next)
    (!light->hasDirection ? lights_.point : light->hasPosition ? lights_.spot : lights_.directional).push_back(*light);
  for (auto* each : {&lights_.directional, &lights_.point, &lights_.spot}) std::reverse(each->begin(), each->end());
}

void Lighting::setMaterial(const KelvorLighting& view, bool lastPass) {
  const KelvorMaterial& m = view.material;
  if (m.id == shadingMaterial_ && view == view_) return;
  view_ = view, ++version_;
  if (m.id == shadingMaterial_) return;
  shadingMaterial_ = m.id;
  terms_ = otherTerms_ = {};
  MaterialTerms& terms = single_ ? otherTerms_ : terms_;
  for (int i = 0; i < 3; ++i) {
    terms.emission[i] = lastPass && !single_ ? 0 : m.emissive[i];
    terms.ambient[i] = m.ambient[i] * view.ambient[i] + terms.emission[i];
    terms.colourArrayAmbient[i] = m.ambientFactor * view.ambient[i];
  }
  exponent_ = 1, fraction_ = 0, specularCutoff_ = 0.001f;
  if (!(m.specularFactor > 0)) return;
  const float e = m.power >= 1 ? std::min(m.power, 128.0f) : 1;  // also for what is not a number
  exponent_ = uint32_t(e);
  if (exponent_ < 16) {
    const auto sixteenths = uint32_t((e - float(exponent_)) * 16);
    for (uint32_t k = 8, bit = 1;; k /= 2, bit *= 2) {
      if (sixteenths & k) fraction_ |= bit;
      if (k <= exponent_) break;
    }
  }
  specularCutoff_ = float(std::pow(1000.0, -1.0 / exponent_));
}

float Lighting::specularPower(float r) const {
  if (!(r > 0 && r >= specularCutoff_)) return 0;
  float p = exponent_ & 1 ? r : 1;
  float s = r;
  for (uint32_t bits = exponent_ >> 1; bits; bits >>= 1) {
    s *= s;
    if (bits & 1) p *= s;
  }
  s = r;
  for (uint32_t bits = fraction_; bits; bits >>= 1) {
    s = std::sqrt(s);
    if (bits & 1) p *= s;
  }
  return p;
}

LitColour Lighting::shine(const Sorted& lights, const MaterialTerms& terms, const Vec3f& position, const Vec3f& n,
                          const Vec3f* colour, bool localViewer) const {
  const Vec3f viewer = localViewer ? unit(-position) : Vec3f{0, 0, 1};
  LitColour lit;
  const auto add = [&lit](const LightRecord& light, float diffuse, float specular) {
    for (int i = 0; i < 3; ++i) {
      lit.diffuse[i] += light.colour[i] * diffuse;
      lit.specular[i] += light.colour[i] * specular;
    }
  };
  const auto fromAfar = [&](const LightRecord& light, const Vec3f& l) {
    const float d = -dot(l, n);
    if (d > 0) add(light, d, specularPower(dot(n * (2 * d) + l, viewer)));
  };
  for (const LightRecord& light : lights.directional) fromAfar(light, light.viewDirection);
  const auto fromPlace = [&](const LightRecord& light, bool cone) {
    const Vec3f v = light.viewPosition - position;
    const float across = dot(v, n);
    if (!(across > 0)) return;
    const float d2 = dot(v, v), d = float(std::sqrt(double(d2))), inverse = 1 / d, cosine = inverse * across;
    float strength = attenuation(light, d, d2);
    if (cone) {
      const float c = -dot(light.viewDirection, v) * inverse, outer = light.cosHalfOuter, inner = light.cosHalfInner;
      if (!(c > outer)) return;
      if (c < inner) {
        const float t = (c - outer) / (inner - outer);
        strength *= (3 - 2 * t) * t * t;
      }
    }
    add(light, strength * cosine, specularPower(dot(n * (2 * cosine) - v * inverse, viewer)) * strength);
  };
  for (const LightRecord& light : lights.point)
    if (light.hasPosition || localViewer)
      fromPlace(light, false);
    else
      fromAfar(light, {0, 0, -1});  // from the eye
  for (const LightRecord& light : lights.spot) fromPlace(light, true);

  const KelvorMaterial& m = view_.material;
  for (int i = 0; i < 3; ++i) {
    lit.specular[i] *= m.specular[i];
    if (colour) {
      const float c = (*colour)[i];
      lit.diffuse[i] = c * m.diffuseFactor * lit.diffuse[i] + c * terms.colourArrayAmbient[i] + terms.emission[i];
    } else {
      lit.diffuse[i] = m.diffuse[i] * lit.diffuse[i] + terms.ambient[i];
    }
  }
  return lit;
}

LitColour Lighting::light(const Vec3f& position, const Vec3f& normal, const Vec3f* colour, bool localViewer) const {
  LitColour lit = shine(lights_, terms_, position, normal, colour, localViewer), others;
  if (!view_.mapTones && !view_.clampTones) return lit;
  if (single_ || skipShadowCasters_) others = shine(otherLights_, otherTerms_, position, normal, colour, localViewer);
  const auto scale = [&](float k) {
    for (LitColour* c : {&lit, &others})
      for (int i = 0; i < 3; ++i) c->diffuse[i] *= k, c->specular[i] *= k;
  };
  const auto sum = [&](int i) { return lit.specular[i] + lit.diffuse[i] + (others.specular[i] + others.diffuse[i]); };
  if (view_.mapTones) {
    const float luminance = (sum(1) * 0.71516f + sum(0) * 0.212671f + sum(2) * 0.072169f) * view_.toneScale;
    scale((view_.whiteTerm * luminance + 1) * view_.toneScale / (luminance + 1));
  }
  if (view_.clampTones)
    if (const float most = std::max({sum(0), sum(1), sum(2)}); most > 1) scale(1 / most);
  return lit;
}

Vec3f preparedColour(const Vec3f& c, bool multiplyPass, float alpha) {
  if (!multiplyPass) return c;
  const float t = (3.5f - c.x - c.y - c.z) * 0.05f;
  return {1 - (1 - c.x * alpha) * t, 1 - (1 - c.y * alpha) * t, 1 - (1 - c.z * alpha) * t};
}

}  // namespace kelvor
