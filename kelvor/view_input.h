// What Kelvor needs to know of the view, the element and the material that it draws.
#pragma once

#include <cstdint>

#include "base/vec.h"

struct LitMaterial;
struct RDDrawContext;
struct ToneTerms;

namespace kelvor {

// Of the view and the pass; read at every load and draw.
struct KelvorView {
  bool perspective = false, view2d = false;
  bool mirrored = false;              // faces turn the other way on the raster
  bool insideView = false;            // the element lies wholly in the view, and no shadow pass draws
  const float* projection = nullptr;  // 16 floats
  const Plane* planes = nullptr;      // of the view box
  float left = 0, bottom = 0, near = 0, right = 0, top = 0, far = 0, distance = 0;
  float pixelSize = 1;
  bool anchorPatterns = false;
  float patternScale = 1, edgePatternScale = 1;  // pixels of each bit: as lines get wider; and of anchored patterns
};

// From the element to the view.
struct KelvorPlacement {
  const Vec3d& origin;
  const Mat3f& normals;
  const Vec3d& translation;
  const Mat3d& rotationD;
};

struct KelvorMaterial {
  float diffuse[4] = {}, specular[3] = {}, ambient[3] = {}, emissive[3] = {};
  float power = 1, diffuseFactor = 0, specularFactor = 0, ambientFactor = 0;
  bool operator==(const KelvorMaterial&) const = default;
};

// What lighting adds to that.
struct KelvorLighting {
  KelvorMaterial material;
  float ambient[3] = {};  // colour of the ambient light
  bool mapTones = false, clampTones = false;
  float toneScale = 0, whiteTerm = 0;
  bool operator==(const KelvorLighting&) const = default;
};

// The sphere around an element, in view coordinates.
struct KelvorSphere {
  Vec3f centre;
  float radius = 0;
};

// Tells one element from another, and from itself in another place.
struct KelvorElement {
  const void* element = nullptr;
  uint32_t place = 0;
  bool operator==(const KelvorElement&) const = default;
};

void readView(const RDDrawContext& context, KelvorView& v);
KelvorPlacement readPlacement(const RDDrawContext& context);
KelvorLighting readLighting(const RDDrawContext& context, const LitMaterial& material);
const ToneTerms& readTone(const RDDrawContext& context);
KelvorSphere readSphere(const RDDrawContext& context);
// Squared length below which edges of the element decide nothing.
float readTolerance(const RDDrawContext& context);
KelvorElement elementOf(const RDDrawContext& context);
// Whether dark lines would look too heavy on the background.
bool hasLightPaper(const RDDrawContext& context);

}  // namespace kelvor
