// What symbologies point to, defined by the host's ids: line styles, extended symbologies and render materials. A
// record stays in its place until all definitions are deleted; deleting one resets it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/vec.h"
#include "resources/texture.h"

struct LineStyle {
  uint32_t id = 0;  // the on/off pattern, most significant bit first
};

// How texture coordinates come about.
struct MappingRecord {
  uint32_t kind = 0;  // the mode bits that the host gave; 0x1: in world size
  double uvTransform[6] = {1, 0, 0, 0, 1, 0};
  Vec3d frameAxes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  Vec3d frameOrigin;
  Vec3d size{1, 1, 1};
  bool simpleUv = false;  // kind 0, and uvTransform at most mirrors, besides whole repeats
  bool standsUp = false;  // of the element's xy plane: on upright areas it lies in their own, or it would show stripes
};

// ExtSymbology::finishes.
namespace finish {
enum : uint32_t {
  BevelJoin = 0x1,
  MitreJoin = 0x2,
  RoundJoin = 0x4,
  JoinMask = 0x7,
  SquareCap = 0x10,
  PointedCap = 0x20,
  RoundCap = 0x40,
  CapMask = 0x70,
};
}

struct ExtSymbology {
  struct Dash {
    float length = 0, gap = 0;
  };

  uint32_t id = 0;
  bool defined = false;
  uint32_t finishes = 0;
  float miterLimitCos = -0.5f;
  std::vector<Dash> dashes;
  TextureRecord *lineTexture = nullptr, *fillTexture = nullptr;
  MappingRecord fillMapping;  // kind 3 with a fill texture
};

struct RenderMaterial {
  uint32_t id = 0;
  uint16_t defined = 0;
  uint16_t optionClear = 1;  // the elements cast shadows
  uint16_t hasColor = 0, hasSpecularColor = 1;
  float color[3] = {1, 1, 1};
  float diffuse[4] = {0.8f, 0.8f, 0.8f, 1};  // the fourth is the opacity, which drawing rewrites
  float specular[4] = {0.4f, 0.4f, 0.4f, 1};
  float ambient[4] = {0.2f, 0.2f, 0.2f, 1};
  float emissive[4] = {0, 0, 0, 1};
  float power = 16;  // specular exponent, 1 to 127
  float diffuseCoef = 0.8f, coefficient4 = 0, transparency = 0, specularCoef = 0.4f, ambientCoef = 0.2f;
  float coefficient7 = 0;
  TextureRecord* texture = nullptr;
  MappingRecord mapping;
  TextureRecord* geometryTexture = nullptr;
  MappingRecord geometryMapping;
  std::array<char, 30> name{"<none>"};

  // Everything but the id.
  void setDefaults();
};

// What the host tells of a material. Colours may be null.
struct MaterialArgs {
  const float *color = nullptr, *specularColor = nullptr, *emissive = nullptr;
  double diffuse = 0, ambient = 0, power = 0, coefficient4 = 0, transparency = 0, specular = 0, coefficient7 = 0;
  const char* name = nullptr;
  bool castsShadows = true;
};
// Balances the coefficients so that surfaces are neither too bright nor, with `raiseDark`, too dark.
void defineMaterial(RenderMaterial& material, const MaterialArgs& args, bool raiseDark);

// What the host tells of a mapping. Arrays may be null.
struct MappingArgs {
  uint32_t texture = 0;
  uint32_t mode = 0;
  bool worldSize = false;
  const double *uv = nullptr, *xAxis = nullptr, *yAxis = nullptr, *zAxis = nullptr, *origin = nullptr, *scale = nullptr;
};
// Gives back the texture, null for id 0.
TextureRecord* defineMapping(MappingRecord& mapping, const MappingArgs& args);

// For elements without a material, when its transparency is at least 0.001; the host may change it.
extern RenderMaterial& defaultRenderMaterial;
// For elements drawn without materials; the host never changes it.
extern RenderMaterial& plainRenderMaterial;

// Make the record of an id that has none.
LineStyle* referToLineStyle(uint32_t id);
ExtSymbology* referToExtSymbology(uint32_t id);
RenderMaterial* referToRenderMaterial(uint32_t id);
// Null for an id without a record.
ExtSymbology* findExtSymbology(uint32_t id);
RenderMaterial* findRenderMaterial(uint32_t id);
