// Light on vertices: the lights that reach an element, the terms of its material, and the colours that follow.
#pragma once

#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kelvor/view_input.h"
#include "resources/light.h"

namespace kelvor {

// The direction with length 1, whose sum of squares no float has rounded; a zero vector stays as it is.
Vec3f unit(const Vec3f& v);

struct LitColour {
  float diffuse[3] = {}, specular[3] = {};
};

class Lighting {
 public:
  // A new list; forgets everything that was derived from the old one.
  void setList(const LightRecord* list);
  // A shadow pass: one light alone, or without one all that cast no shadows.
  void setOptions(bool enable, const LightRecord* single);
  void materialChanged() { shadingMaterial_ = nullptr; }

  // Sorts the lights for an element, unless it is still the last one. `sphere()` tells where it lies.
  template <class Sphere>
  void sortFor(const void* element, Sphere&& sphere) {
    if (!lightsChanged_ || (sorted_ && element == sortedElement_)) return;
    sort(sphere());
    sorted_ = true, sortedElement_ = element;
  }
  // Takes every light of the list as it is.
  void sortAll();
  // Derives the terms of a material. `lastPass`: the light is added to what is there already.
  void setMaterial(const KelvorLighting& view, bool lastPass);

  // Changes with the lights and the material: a copy with the same number gives the same colours.
  uint32_t version() const { return version_; }

  // A vertex under the lights. The viewer is at the origin, or far away along z.
  LitColour light(const Vec3f& position, const Vec3f& normal, const Vec3f* colour, bool localViewer) const;

 private:
  // The newest first: the sums depend on the order.
  struct Sorted {
    std::vector<LightRecord> directional, point, spot;
  };
  struct MaterialTerms {
    float emission[3] = {}, ambient[3] = {}, colourArrayAmbient[3] = {};
  };

  void sort(const KelvorSphere& sphere);
  void clear();
  LitColour shine(const Sorted& lights, const MaterialTerms& terms, const Vec3f& position, const Vec3f& normal,
                  const Vec3f* colour, bool localViewer) const;
  float specularPower(float r) const;

  const LightRecord *list_ = nullptr, *single_ = nullptr;
  bool skipShadowCasters_ = false, lightsChanged_ = true, sorted_ = false;
  const void* sortedElement_ = nullptr;
  // Those of this pass, and what other passes add: tones follow from the whole, so that these sum up to it.
  Sorted lights_, otherLights_;
  MaterialTerms terms_, otherTerms_;

  uint32_t version_ = 1;
  KelvorLighting view_;
  const void* shadingMaterial_ = nullptr;
  // The exponent: a whole number and a fraction, bit k of which stands for 2^-(k+1).
  uint32_t exponent_ = 1, fraction_ = 0;
  float specularCutoff_ = 0.001f;
};

// How a vertex colour counts without lighting. In the multiply pass it only darkens, by a little.
Vec3f preparedColour(const Vec3f& colour, bool multiplyPass, float alpha);

}  // namespace kelvor
