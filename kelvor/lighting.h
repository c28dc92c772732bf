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
// The normal of a flat face there, on the side that is seen, with length 1.
inline Vec3f towardsEye(const Vec3f& normal, const Vec3f& at, bool perspective) {
  const Vec3f n = unit(normal);
  const float away = perspective ? dot(at, n) : -n.z;
  return away > 0 ? -n : n;
}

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

// What comes to the colours of a picture in one light before they are rounded to bytes. It differs from light to light,
// so that many weak ones add up to what they are, and not to nothing.
float roundingOf(size_t light);
// A weak light is painted so many times doubled that its brightest place is near white, and keeps its hue in bytes.
// Pictures, on which no light shines, have a share of it.
int doublingsOf(const LightRecord& light, const ToneTerms& tone, float share);

class Lighting {
 public:
  // A new list; forgets everything that was derived from the old one.
  void setList(const LightRecord* list);
  // A shadow pass: one light alone, or without one all that cast no shadows.
  void setOptions(bool enable, const LightRecord* single, float rounding = 0, int doublings = 0);
  bool hasList() const { return list_ != nullptr; }  // in all passes of a lit picture

  // Sorts the lights for an element, unless it is still the last one in its last place. `sphere()` tells where it lies.
  template <class Sphere>
  void sortFor(const KelvorElement& element, Sphere&& sphere) {
    if (sorted_ && (reaches_.empty() || element == sortedElement_)) return;
    sort(sphere());
    sorted_ = true, sortedElement_ = element;
  }
  // Takes every light of the list as it is.
  void sortAll();
  // Derives the terms of a material.
  void setMaterial(const KelvorLighting& view);

  // Whether a copy of another state gives the same colours.
  bool isLike(const Lighting& o) const { return version_ == o.version_ && terms_.view == o.terms_.view; }

  void light(const UnlitVertices& vertices, size_t count, LitColour* out) const {
    shine(terms_, vertices, count, out);
    for (size_t i = 0; (rounding_ != 0 || gain_ != 1) && i < count; ++i)
      for (size_t k = 0; k < 3; ++k) {
        out[i].diffuse[k] *= gain_;
        out[i].specular[k] = out[i].specular[k] * gain_ + rounding_;  // texels do not change that
      }
  }

 private:
  enum class Reach : uint8_t { None, Cone, Everything };
  static Reach reachOf(const LightRecord& light, const KelvorSphere& sphere);
  void sort(const KelvorSphere& sphere);
  void clear();

  const LightRecord *list_ = nullptr, *single_ = nullptr;
  bool skipShadowCasters_ = false, sorted_ = false;
  float rounding_ = 0, gain_ = 1;  // of the picture in one light
  KelvorElement sortedElement_;
  std::vector<Reach> reaches_, nextReaches_;  // how each spot light meets it, and the next element
  uint64_t version_ = 1;                      // of the lights
  bool hasTerms_ = false;                     // of `terms_.view`
  float power_ = 0;                           // of highlights, that `terms_` are for
  LightTerms terms_;
};

// The exponent of highlights: in sixteenths for small values, in whole steps for large ones, from 1 to 128.
float highlightPower(float power);

}  // namespace kelvor
