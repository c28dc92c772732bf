// The exported functions of resources. Those that set the looks and lights of a view stand in view/.
#include <algorithm>
#include <cmath>

#include "rendara/images.h"
#include "rendara/resources.h"
#include "resources/color_table.h"
#include "resources/definitions.h"
#include "resources/gradient.h"
#include "resources/image.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "resources/tone.h"
#include "system/log.h"
#include "system/settings.h"

// Symbologies.

const MatSymb* rd_defineMatSymb(uint32_t lineColor, uint32_t fillColor, int32_t width, uint32_t style) {
  return defineSymbology(
      {.lineColor = lineColor, .fillColor = fillColor, .width = width, .style = style, .lineTakesFill = true});
}

const MatSymb* rd_defineMatSymbCI(int32_t lineIndex, int32_t fillIndex, uint32_t lineColor, uint32_t fillColor,
                                  int32_t width, uint32_t style) {
  return rd_defineFullMatSymbCI(lineIndex, fillIndex, lineColor, fillColor, width, style, 0, 0, 0, nullptr, 0, 0);
}

const MatSymb* rd_defineFullMatSymb(uint32_t lineColor, uint32_t fillColor, int32_t width, uint32_t style,
                                    double worldWidth1, double worldWidth2, int32_t worldFlag, GradientFill* gradient,
                                    uint32_t extended, uint32_t material) {
  return rd_defineFullMatSymbCI(-1, -1, lineColor, fillColor, width, style, worldWidth1, worldWidth2, worldFlag,
                                gradient, extended, material);
}

const MatSymb* rd_defineFullMatSymbCI(int32_t lineIndex, int32_t fillIndex, uint32_t lineColor, uint32_t fillColor,
                                      int32_t width, uint32_t style, double worldWidth1, double worldWidth2,
                                      int32_t worldFlag, GradientFill* gradient, uint32_t extended, uint32_t material) {
  return defineSymbology({.lineColor = lineColor,
                          .fillColor = fillColor,
                          .lineIndex = lineIndex,
                          .fillIndex = fillIndex,
                          .width = width,
                          .style = style,
                          .worldWidth1 = worldWidth1,
                          .worldWidth2 = worldWidth2,
                          .worldOption = worldFlag != 0,
                          .gradient = gradient,
                          .extended = extended,
                          .material = material,
                          .lineTakesFill = settings().compatible});
}

const MatSymb* rd_defineMatSymbExt(uint32_t lineColor, uint32_t fillColor, int32_t width, uint32_t style,
                                   double worldWidth1, double worldWidth2, int32_t worldFlag, uint32_t extended,
                                   uint32_t material) {
  return rd_defineFullMatSymb(lineColor, fillColor, width, style, worldWidth1, worldWidth2, worldFlag, nullptr,
                              rd_haveExtendedSymbology(extended) ? extended : 0, material);
}

const MatSymb* rd_defineBlankMatSymb(uint32_t color) { return rd_defineBlankMatSymbCI(-1, color); }

const MatSymb* rd_defineBlankMatSymbCI(int32_t index, uint32_t color) {
  return defineSymbology(
      {.form = SymbologyArgs::Blank, .lineColor = color, .fillColor = color, .lineIndex = index, .fillIndex = index});
}

const MatSymb* rd_defineWFOnlyMatSymb(uint32_t lineColor, int32_t width, uint32_t style) {
  return rd_defineWFOnlyMatSymbCI(-1, lineColor, width, style);
}

const MatSymb* rd_defineWFOnlyMatSymbCI(int32_t lineIndex, uint32_t lineColor, int32_t width, uint32_t style) {
  return defineSymbology({.form = SymbologyArgs::Wireframe,
                          .lineColor = lineColor,
                          .lineIndex = lineIndex,
                          .width = width,
                          .style = style});
}

const MatSymb* rd_defineWFOnlyEmptyMatSymb(void) { return &emptyMatSymb; }

// Extended symbologies.

namespace {

ExtSymbology& defineExtended(uint32_t id) {
  ExtSymbology& extended = *definitions<ExtSymbology>().define(id);
  extended.defined = true;
  return extended;
}

}  // namespace

void rd_defineLineDashLengths(uint32_t id, uint32_t count, const float* pairs) {
  ExtSymbology& extended = defineExtended(id);
  extended.dashes.resize(pairs ? count : 0);
  for (ExtSymbology::Dash& dash : extended.dashes) {
    dash = {pairs[0], pairs[1]};
    pairs += 2;
  }
}

void rd_defineLineFinishes(uint32_t id, uint32_t cap, uint32_t join, double limitAngle) {
  ExtSymbology& extended = defineExtended(id);
  extended.finishes = (cap & 7) << 4 | (join & 7);
  extended.miterLimitCos = join ? std::max(-0.5f, float(std::cos(limitAngle))) : -0.5f;
}

void rd_setLineTexture(uint32_t id, uint32_t texture) {
  defineExtended(id).lineTexture = texture ? referToTexture(texture) : nullptr;
}

void rd_setFillTexture(uint32_t id, uint32_t texture, const double* transform) {
  ExtSymbology& extended = defineExtended(id);
  extended.fillTexture = defineMapping(extended.fillMapping, {.texture = texture, .mode = 3, .uv = transform});
  extended.fillMapping.standsUp = true;
}

void rd_deleteExtendedSymbology(uint32_t id) {
  definitions<ExtSymbology>().remove(id, [=](ExtSymbology& extended) {
    extended = {};
    extended.id = id;
  });
}

int32_t rd_haveExtendedSymbology(uint32_t id) {
  const ExtSymbology* extended = findExtSymbology(id);
  return extended && extended->defined;
}

// Render materials.

void rd_defineFullRenderMaterial(uint32_t id, const float* color, const float* specularColor, const float* emissive,
                                 double diffuse, double ambient, double power, double coefficient4, double transparency,
                                 double specular, double coefficient7, const char* name, uint32_t options) {
  defineMaterial(*definitions<RenderMaterial>().define(id),
                 {color, specularColor, emissive, diffuse, ambient, power, coefficient4, transparency, specular,
                  coefficient7, name, !(options & 1)},
                 true);
}

void rd_defineRenderDefaults(const float* color, const float* specularColor, double diffuse, double ambient,
                             double power, double coefficient4, double transparency, double specular,
                             double coefficient7) {
  if (settings().matchknv8) return;
  defineMaterial(defaultRenderMaterial,
                 {color, specularColor, nullptr, diffuse, ambient, power, coefficient4, transparency, specular,
                  coefficient7, "<user-defined default>", true},
                 false);
}

void rd_defineTextureMapping(uint32_t material, uint32_t texture, double, const double* uv, uint32_t mode, int32_t flag,
                             const double* xAxis, const double* yAxis, const double* zAxis, const double* origin,
                             const double* scale) {
  RenderMaterial& m = *definitions<RenderMaterial>().define(material);
  m.texture = defineMapping(m.mapping, {texture, mode, flag != 0, uv, xAxis, yAxis, zAxis, origin, scale});
}

void rd_setRenderTexture(uint32_t material, uint32_t texture, double param, const double* uv, uint32_t mode,
                         int32_t flag) {
  rd_defineTextureMapping(material, texture, param, uv, mode & 6, flag, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void rd_defineGeometryMapping(uint32_t material, uint32_t texture, const double* uv, uint32_t mode, int32_t flag,
                              const double* xAxis, const double* yAxis, const double* zAxis, const double* origin,
                              const double* scale) {
  RenderMaterial& m = *definitions<RenderMaterial>().define(material);
  m.geometryTexture =
      defineMapping(m.geometryMapping, {texture, mode, flag != 0, uv, xAxis, yAxis, zAxis, origin, scale});
  m.geometryMapping.simpleUv = false;
}

void rd_deleteRenderMaterial(uint32_t id) {
  definitions<RenderMaterial>().remove(id, [](RenderMaterial& material) { material.setDefaults(); });
}

int32_t rd_haveRenderMaterial(uint32_t id) {
  const RenderMaterial* material = findRenderMaterial(id);
  return material && material->defined;
}

// Textures.

namespace {

// The side of a texture whose image is scaled to it: the nearer power of two.
int32_t scaledSide(int32_t n) {
  const int32_t p = storageSize(n);
  return n < p - p / 4 ? p / 2 : p;
}

void defineTexture(const char* caller, uint32_t id, uint16_t kind, TextureRecord::Source source) {
  if (source.format > 7) {
    rd_log("%s: invalid texel format %d specified\n", caller, int(source.format));
    return;
  }
  if (source.width < 1 || source.height < 1) return;
  const auto side = source.scaleToFit ? scaledSide : storageSize;
  source.storageWidth = side(source.width);
  source.storageHeight = side(source.height);
  TextureRecord& texture = *definitions<TextureRecord>().define(id);
  texture.kind = kind;
  texture.load(source);
}

}  // namespace

void rd_defineTexture(uint32_t id, const char* name, int32_t width, int32_t height, int32_t alpha, uint32_t format,
                      const void* texels) {
  defineTexture("rd_defineTexture", id, TextureKind::Texture,
                {.name = name,
                 .width = width,
                 .height = height,
                 .alpha = alpha != 0,
                 .format = format,
                 .texels = texels,
                 .scaleToFit = true,
                 .makeLevels = true});
}

void rd_defineTile(uint32_t id, const char* name, int32_t width, int32_t height, int32_t alpha, uint32_t format,
                   const void* texels) {
  rd_defineTileSection(id, name, 0, width, height, alpha, format, texels);
}

void rd_defineTileSection(uint32_t id, const char* name, int32_t rowBytes, int32_t width, int32_t height, int32_t alpha,
                          uint32_t format, const void* texels) {
  defineTexture("rd_defineTile", id, TextureKind::Tile,
                {.name = name,
                 .rowBytes = rowBytes,
                 .width = width,
                 .height = height,
                 .alpha = alpha != 0,
                 .format = format,
                 .texels = texels,
                 .makeLevels = true});
}

void rd_defineIcon(uint32_t id, const char* name, int32_t width, int32_t height, int32_t alpha, uint32_t format,
                   const void* texels) {
  defineTexture(
      "rd_defineIcon", id, TextureKind::Icon,
      {.name = name, .width = width, .height = height, .alpha = alpha != 0, .format = format, .texels = texels});
}

void rd_deleteTexture(uint32_t id) {
  definitions<TextureRecord>().remove(id, [](TextureRecord& texture) { texture.release(); });
}

int32_t rd_haveTexture(uint32_t id) {
  const TextureRecord* texture = findTexture(id);
  return texture && texture->hasSize();
}

GradientFill* rd_defineGradientFill(double angle, double shift, int32_t mode, int32_t count, const uint32_t* colors,
                                    const double* positions, const double* vector1, const double* vector2) {
  return defineGradientFill(angle, shift, mode, count, colors, positions, vector1, vector2);
}

// Colour tables.

int32_t rd_defineColorTable(uint32_t id, uint32_t count, const uint32_t* colors, int32_t exemptIndex) {
  ColorTable& table = *definitions<ColorTable>().define(id);
  table.defined = true;
  if (colors) {
    table.colors.assign(colors, colors + count);
  } else {
    table.colors.clear();
  }
  table.exemptIndex = exemptIndex;
  ++table.changes;
  return exemptIndex;
}

int32_t rd_modifyColorTable(uint32_t id, int32_t index, uint32_t color) {
  ColorTable* table = findColorTable(id);
  if (!table || index < 0 || size_t(index) >= table->colors.size()) return 0;
  table->colors[size_t(index)] = color;
  ++table->changes;
  return 1;
}

void rd_deleteColorTable(uint32_t id) {
  definitions<ColorTable>().remove(id, [](ColorTable& table) {
    table.colors = std::vector<uint32_t>();
    table.exemptIndex = -1;
    table.defined = false;
    ++table.changes;
  });
}

int32_t rd_defineCIFormat(int32_t kind, int32_t count, const uint32_t* colors) {
  return defineCIFormat(kind, count, colors);
}

// Images.

RDMultiResImage* rd_defineMultiResImage(const double* corners, int32_t width, int32_t height, int32_t tileWidth,
                                        int32_t tileHeight, int32_t alpha, int32_t format, uint32_t flags,
                                        int32_t levels) {
  return defineImage({reinterpret_cast<const Vec3d*>(corners), false, width, height, tileWidth, tileHeight, alpha != 0,
                      format, flags, levels});
}

RDMultiResImage* rd_defineMultiResImage2d(const double* corners, double depth, int32_t width, int32_t height,
                                          int32_t tileWidth, int32_t tileHeight, int32_t alpha, int32_t format,
                                          uint32_t flags, int32_t levels) {
  if (!corners) return nullptr;
  Vec3d points[4];
  for (size_t i = 0; i < 4; ++i) points[i] = {corners[2 * i], corners[2 * i + 1], depth};
  return defineImage({points, true, width, height, tileWidth, tileHeight, alpha != 0, format, flags, levels});
}

void rd_toneMapImage(float exposure, int32_t width, int32_t height, const float* rgb, const float* alpha,
                     const float* background, uint32_t* out) {
  if (!rgb || !out) return;
  ToneTerms terms;
  terms.key = std::exp2(exposure) * 0.18f;
  toneMapBuffer(1, &terms, nullptr, width, height, rgb, alpha, true, background, nullptr, 0, out);
}

void rd_calcLuminanceValuesImage(int32_t width, int32_t height, const float* rgb, const float* alpha, float* logAverage,
                                 float* white) {
  if (!rgb) return;
  const LuminanceStats stats = calcLuminanceStats(width, height, size_t(width), rgb, alpha);
  if (logAverage) *logAverage = stats.logAverage;
  if (white) *white = stats.white;
}
