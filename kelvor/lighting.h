// Light on vertices: the lights that reach an element, the terms of its material, and the colours that follow.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/vec.h"
#include "kelvor/raster/little.h"
#include "kelvor/view_input.h"
#include "resources/light.h"

namespace kelvor {

// The direction with length 1, whose sum of squares no float has rounded; a zero vector stays as it is.
Vec3f unit(const Vec3f& v);

// Vertices that wait for the lights.
struct UnlitVertices {
  const Vec3f *positions, *normals = nullptr, *colours = nullptr;
  Vec3f constantNormal = {};  // where normals are missing; it is that of the side that is seen
  bool back = false;          // seen from behind: the normals point away
  bool localViewer = false;   // at the origin, not far away along z
};

// What the colours of vertices follow from.
struct LightTerms {
  // The newest light first: the sums depend on the order.
  struct Lights {
    std::vector<LightRecord> directional, point, spot;
  };
  struct Material {
    float emission[3] = {}, ambient[3] = {}, colourArrayAmbient[3] = {};
  };
  // Those of this pass, and what other passes add: tones follow from the whole, so that these sum up to it.
  Lights lights, otherLights;
  Material material, otherMaterial;
  bool hasOthers = false;
  KelvorLighting view;
  // Of highlights: a whole number and a fraction, bit k of which stands for 2^-(k+1).
  uint32_t exponent = 1, fraction = 0;
  float specularCutoff = 0.001f;
};

// The colours of the first `count` vertices; in the other namespaces for one, eight or sixteen at once.
using Shine = void(const LightTerms& terms, const UnlitVertices& vertices, size_t count, LitColour* out);
Shine shine;
namespace lane {
Shine shine;
}
namespace lanes {
Shine shine;
}
namespace lanes16 {
Shine shine;
}

class Lighting {
 public:
  // A new list; forgets everything that was derived from the old one.
  void setList(const LightRecord* list);
  // A shadow pass: one light alone, or without one all that cast no shadows.
  void setOptions(bool enable, const LightRecord* single);
  void materialChanged() { shadingMaterial_ = nullptr; }
  bool hasList() const { return list_ != nullptr; }  // in all passes of a lit picture

  // Sorts the lights for an element, unless it is still the last one. `sphere()` tells where it lies.
  template <class Sphere>
  void sortFor(const void* element, Sphere&& sphere) {
    if (!lightsChanged_ || (sorted_ && element == sortedElement_)) return;
    sort(sphere());
    sorted_ = true, sortedElement_ = element;
  }
  // Takes every light of the list as it is.
  void sortAll();
  // Derives the terms of a material.
  void setMaterial(const KelvorLighting& view);

  // Changes with the lights and the material: a copy with the same number gives the same colours.
  uint32_t version() const { return version_; }

  void light(const UnlitVertices& vertices, size_t count, LitColour* out) const { shine(terms_, vertices, count, out); }

 private:
  void sort(const KelvorSphere& sphere);
  void clear();

  const LightRecord *list_ = nullptr, *single_ = nullptr;
  bool skipShadowCasters_ = false, lightsChanged_ = true, sorted_ = false;
  const void* sortedElement_ = nullptr;
  uint32_t version_ = 1;
  const void* shadingMaterial_ = nullptr;
  LightTerms terms_;
};

// The exponent of highlights: in sixteenths for small values, in whole steps for large ones, from 1 to 128.
float highlightPower(float power);

// How a vertex colour counts without lighting. In the multiply pass it only darkens, by a little.
Vec3f preparedColour(const Vec3f& colour, bool multiplyPass, float alpha);

}  // namespace kelvor
