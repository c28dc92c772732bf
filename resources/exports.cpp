// The exported functions of resources, but for those that override a view's symbology.
#include <algorithm>
#include <cmath>

#include "displaylist/display_list.h"
#include "frame/log.h"
#include "frame/settings.h"
#include "frame/window_context.h"
#include "rendara/resources.h"
#include "resources/color_table.h"
#include "resources/definitions.h"
#include "resources/gradient.h"
#include "resources/light.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "resources/tone.h"
#include "view/view.h"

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

namespace {

// True when the symbology became the list's current one; otherwise it went into the table, whose answer is kept.
bool setCurrent(DisplayList& list, const MatSymb* symbology, uint32_t index, SymbologyKey* answer) {
  if (index == 0 && list.currentMultiMatTable == &list.ownMultiMatTable) {
    list.currentMatSymb = symbology;
    return true;
  }
  *answer = list.currentMultiMatTable->setEntry(index, symbology);
  return false;
}

int32_t setViewSymbology(RDView* view, const MatSymb* symbology, uint32_t index) {
  DisplayList* list = listOf(view);
  SymbologyKey answer = 0;
  return list && !setCurrent(*list, symbology, index, &answer) && answer != 0;
}

}  // namespace

int32_t rd_matSymb(RDView* view, uint32_t index, uint32_t lineColor, uint32_t fillColor, int32_t width,
                   uint32_t style) {
  return setViewSymbology(view, rd_defineMatSymb(lineColor, fillColor, width, style), index);
}

int32_t rd_matSymbExt(RDView* view, uint32_t index, uint32_t lineColor, uint32_t fillColor, int32_t width,
                      uint32_t style, double worldWidth1, double worldWidth2, int32_t worldFlag, uint32_t extended,
                      uint32_t material) {
  return setViewSymbology(
      view,
      rd_defineMatSymbExt(lineColor, fillColor, width, style, worldWidth1, worldWidth2, worldFlag, extended, material),
      index);
}

intptr_t rd_matSymbLight(RDView* view, uint32_t color) {
  DisplayList* list = listOf(view);
  if (!list) return 0;
  MatSymb light;
  light.flags = symb::Light;
  light.lineColor = light.fillColor = color;
  light.width = 1;
  const MatSymb* symbology = internMatSymb(light);
  SymbologyKey answer = reinterpret_cast<SymbologyKey>(symbology);
  setCurrent(*list, symbology, 0, &answer);
  return intptr_t(answer);
}

int32_t rd_matSymbNull(RDView* view, uint32_t index) { return setViewSymbology(view, nullptr, index); }

void rd_setViewMatSymb(RDView* view, const MatSymb* symbology, uint32_t index) {
  setViewSymbology(view, symbology, index);
}

// Extended symbologies.

namespace {

ExtSymbology& defineExtended(uint32_t id) {
  ExtSymbology& extended = *findOrCreateExtSymbology(id);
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
  defineExtended(id).lineTexture = texture ? findOrCreateTexture(texture) : nullptr;
}

void rd_setFillTexture(uint32_t id, uint32_t texture, const double* transform) {
  ExtSymbology& extended = defineExtended(id);
  extended.fillTexture = defineMapping(extended.fillMapping, {.texture = texture, .mode = 3, .uv = transform});
}

void rd_deleteExtendedSymbology(uint32_t id) {
  if (ExtSymbology* extended = findExtSymbology(id)) {
    *extended = {};
    extended->id = id;
  }
}

int32_t rd_haveExtendedSymbology(uint32_t id) {
  const ExtSymbology* extended = findExtSymbology(id);
  return extended && extended->defined;
}

// Render materials.

void rd_defineFullRenderMaterial(uint32_t id, const float* color, const float* specularColor, const float* emissive,
                                 double diffuse, double ambient, double power, double coefficient4, double transparency,
                                 double specular, double coefficient7, const char* name, uint32_t options) {
  defineMaterial(*findOrCreateRenderMaterial(id),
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

void rd_defineTextureMapping(uint32_t material, uint32_t texture, double param, const double* uv, uint32_t mode,
                             int32_t flag, const double* xAxis, const double* yAxis, const double* zAxis,
                             const double* origin, const double* scale) {
  RenderMaterial& m = *findOrCreateRenderMaterial(material);
  m.texture = defineMapping(m.mapping, {texture, mode, flag != 0, uv, xAxis, yAxis, zAxis, origin, scale});
  if (m.texture) m.mapping.mappingParam = float(param);
}

void rd_setRenderTexture(uint32_t material, uint32_t texture, double param, const double* uv, uint32_t mode,
                         int32_t flag) {
  rd_defineTextureMapping(material, texture, param, uv, mode & 6, flag, nullptr, nullptr, nullptr, nullptr, nullptr);
}

void rd_defineGeometryMapping(uint32_t material, uint32_t texture, const double* uv, uint32_t mode, int32_t flag,
                              const double* xAxis, const double* yAxis, const double* zAxis, const double* origin,
                              const double* scale) {
  RenderMaterial& m = *findOrCreateRenderMaterial(material);
  m.geometryTexture =
      defineMapping(m.geometryMapping, {texture, mode, flag != 0, uv, xAxis, yAxis, zAxis, origin, scale});
  m.geometryMapping.simpleUv = false;
}

void rd_deleteRenderMaterial(uint32_t id) {
  if (RenderMaterial* material = findRenderMaterial(id)) material->setDefaults();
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
  TextureRecord& texture = *findOrCreateTexture(id);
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
  if (TextureRecord* texture = findTexture(id)) texture->release();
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
  ColorTable& table = *definitions<ColorTable>().findOrCreate(id);
  table.defined = true;
  if (colors) {
    table.colors.assign(colors, colors + count);
  } else {
    table.colors.clear();
  }
  table.exemptIndex = exemptIndex;
  table.changed = 1;
  return exemptIndex;
}

int32_t rd_modifyColorTable(uint32_t id, int32_t index, uint32_t color) {
  ColorTable* table = findColorTable(id);
  if (!table || index < 0 || size_t(index) >= table->colors.size()) return 0;
  table->colors[size_t(index)] = color;
  table->changed = 1;
  return 1;
}

int32_t rd_selectColorTable(RDView* handle, uint32_t id) {
  RDView* view = target(handle);
  if (!view) return 0;
  ColorTable* table = id ? findColorTable(id) : nullptr;
  view->drawContext.colourTable = table;
  if (table) table->changed = 1;
  return table != nullptr;
}

void rd_deleteColorTable(uint32_t id) {
  ColorTable* table = findColorTable(id);
  if (!table) return;
  table->colors.clear();
  table->exemptIndex = -1;
  table->defined = false;
  table->changed = 1;
}

int32_t rd_defineCIFormat(int32_t kind, int32_t count, const uint32_t* colors) {
  return defineCIFormat(kind, count, colors);
}

// Lights.

namespace {

// Most lights stay as they are while the view's window is painted.
bool isPainting(const RDView& view) {
  const RDWindowContext* window = windowOf(&view);
  return window && window->frameKind != 0;
}

void changeLight(RDView* handle, const LightArgs& args) {
  RDView* view = target(handle);
  if (!view || isPainting(*view)) return;
  DisplayList& list = *view->currentList;
  if (addLight(list.lights, list.clips.lasting(), args)) view->renderState.tone.invalidate();
}

}  // namespace

void rd_addAmbientLight(RDView* handle, const float* color) {
  RDView* view = target(handle);
  if (!view || !color) return;
  std::copy_n(color, 3, view->currentList->lights.ambient()->colour);
  view->renderState.tone.invalidate();
}

void rd_addLight(RDView* view, const float* color, int32_t castsShadows, const double* position,
                 const double* direction, double outerAngle, double innerAngle) {
  changeLight(view, {color, castsShadows != 0, position, direction, outerAngle, innerAngle});
}

void rd_addDAttenuatedLight(RDView* view, const float* color, int32_t castsShadows, const double* position,
                            const double* direction, double outerAngle, double innerAngle, double distance) {
  changeLight(view, {color, castsShadows != 0, position, direction, outerAngle, innerAngle, distance});
}

void rd_addD2IntensityLight(RDView* view, const float* color, int32_t castsShadows, const double* position,
                            const double* direction, double outerAngle, double innerAngle, double factor) {
  changeLight(view, {color, castsShadows != 0, position, direction, outerAngle, innerAngle, 0, factor});
}

void rd_attenuatedLight(RDView* view, const double* position, const double* direction, double outerAngle,
                        double innerAngle, const float* color, double distance) {
  rd_addDAttenuatedLight(view, color, 1, position, direction, outerAngle, innerAngle, distance);
}

void rd_light(RDView* view, const double* position, const double* direction, double outerAngle, double innerAngle,
              const float* color) {
  if (position || direction) {
    rd_addLight(view, color, 1, position, direction, outerAngle, innerAngle);
  } else {
    rd_addAmbientLight(view, color);
  }
}

void rd_addFlashLight(RDView* handle, const float* color) {
  RDView* view = target(handle);
  if (!view) return;
  DisplayList& list = *view->currentList;
  setFlashLight(list.lights, list.clips.lasting(), color);
  view->renderState.tone.invalidate();
}

void rd_flashLight(RDView* view, const float* color) { rd_addFlashLight(view, color); }

void rd_addPortraitLights(RDView* handle, const float* colorA, const float* colorB) {
  RDView* view = target(handle);
  if (!view) return;
  setPortraitLights(view->currentList->lights, colorA, colorB, settings().matchknv8);
  view->renderState.tone.invalidate();
}

void rd_addSolarLight(RDView* view, const float* color, const double* direction) {
  constexpr double down[] = {0, -1, 0};
  const bool given = direction && length(normalized(Vec3d{direction[0], direction[1], direction[2]})) > 0;
  rd_addLight(view, color, 1, nullptr, given ? direction : down, 0, 0);
}

void rd_deleteLights(RDView* handle) {
  RDView* view = target(handle);
  if (!view || isPainting(*view)) return;
  view->currentList->lights.clear();
  view->renderState.tone.invalidate();
}

int32_t rd_haveLights(RDView* view) {
  const DisplayList* list = listOf(view);
  return list && !list->lights.empty();
}

// Images.

void rd_toneMapImage(float exposure, int32_t width, int32_t height, const float* rgb, const float* alpha,
                     const float* background, uint32_t* out) {
  ToneTerms terms;
  terms.key = std::exp2(exposure) * 0.18f;
  toneMapBuffer(1, &terms, nullptr, width, height, rgb, alpha, true, background, nullptr, 0, out);
}

void rd_calcLuminanceValuesImage(int32_t width, int32_t height, const float* rgb, const float* alpha, float* logAverage,
                                 float* white) {
  const LuminanceStats stats = alpha ? calcLuminanceStatsWeighted(width, height, size_t(width), rgb, alpha)
                                     : calcLuminanceStats(width, height, size_t(width), rgb);
  *logAverage = stats.logAverage;
  *white = stats.white;
}
