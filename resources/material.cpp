#include "resources/material.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/lasting.h"
#include "resources/definitions.h"

static constinit Lasting<RenderMaterial> lastingDefault, lastingPlain;
constinit RenderMaterial& defaultRenderMaterial = lastingDefault.value;
constinit RenderMaterial& plainRenderMaterial = lastingPlain.value;

namespace {

void setColour(float* block, const float* colour, double factor) {
  for (int i = 0; i < 3; ++i) block[i] = colour[i] * float(factor);
}

// A row that at most mirrors the texture and moves it by whole repeats.
bool isPlain(double along, double across, double start) {
  const double off = std::abs(along) - 1, moved = start - std::round(start);
  return off * off + across * across + moved * moved <= 1e-6;
}

void copyVector(Vec3d& to, const double* from) {
  if (from) to = {from[0], from[1], from[2]};
}

}  // namespace

void RenderMaterial::setDefaults() {
  const uint32_t kept = id;
  *this = RenderMaterial();
  id = kept;
}

void defineMaterial(RenderMaterial& material, const MaterialArgs& args, bool raiseDark) {
  double d = args.diffuse, a = args.ambient, s = args.specular, t = args.transparency;
  if (raiseDark) {
    if (args.coefficient4 > d) {
      if (d > 1e-6) a = a / d * args.coefficient4;
      d = args.coefficient4;
    }
    const double sum = d + s + t;
    if (sum < 0.7) {
      if (sum >= 1e-6) {
        const double k = 0.7 / sum;
        d *= k, a *= k, s *= k, t *= k;
      } else {
        d = 0.7;
      }
    }
  }
  if (d + a > 1) {
    const double k = 1 / (d + a);
    d *= k, a *= k, s *= k;
  }
  if (d + a + s > 1.5) {
    const double k = 1.5 / (d + a + s);
    d *= k, a *= k, s *= k;
  }

  material.defined = 1;
  material.optionClear = args.castsShadows;
  material.diffuseCoef = float(d);
  material.ambientCoef = float(a);
  material.specularCoef = float(s);
  material.transparency = float(t);
  material.coefficient4 = float(args.coefficient4);
  material.coefficient7 = float(args.coefficient7);
  material.power = args.power >= 1 ? float(std::min(args.power, 127.0)) : 1;
  material.diffuse[3] = float(1 - t);
  material.specular[3] = material.ambient[3] = material.emissive[3] = 1;

  material.hasColor = args.color != nullptr;
  if (args.color) {
    std::copy_n(args.color, 3, material.color);
    setColour(material.diffuse, args.color, d);
    setColour(material.ambient, args.color, a);
  }
  const float* specular = args.specularColor ? args.specularColor : args.color;
  material.hasSpecularColor = specular != nullptr;
  if (specular) setColour(material.specular, specular, s);
  for (int i = 0; i < 3; ++i) material.emissive[i] = args.emissive ? args.emissive[i] : 0;

  material.name = {};
  std::strncpy(material.name.data(), args.name ? args.name : "<none>", material.name.size() - 1);
}

TextureRecord* defineMapping(MappingRecord& mapping, const MappingArgs& args) {
  mapping = {};
  if (!args.texture) return nullptr;
  mapping.kind = args.mode | (args.worldSize ? 1 : 0);
  if (args.uv) std::copy_n(args.uv, 6, mapping.uvTransform);
  copyVector(mapping.frameAxes[0], args.xAxis);
  copyVector(mapping.frameAxes[1], args.yAxis);
  copyVector(mapping.frameAxes[2], args.zAxis);
  copyVector(mapping.frameOrigin, args.origin);
  copyVector(mapping.size, args.scale);
  const double* uv = mapping.uvTransform;
  mapping.simpleUv = mapping.kind == 0 && isPlain(uv[0], uv[1], uv[2]) && isPlain(uv[4], uv[3], uv[5]);
  return referToTexture(args.texture);
}

LineStyle* referToLineStyle(uint32_t id) { return definitions<LineStyle>().refer(id); }
ExtSymbology* referToExtSymbology(uint32_t id) { return definitions<ExtSymbology>().refer(id); }
RenderMaterial* referToRenderMaterial(uint32_t id) { return definitions<RenderMaterial>().refer(id); }
ExtSymbology* findExtSymbology(uint32_t id) { return definitions<ExtSymbology>().find(id); }
RenderMaterial* findRenderMaterial(uint32_t id) { return definitions<RenderMaterial>().find(id); }
