#include "draw/texture_choice.h"

#include "resources/gradient.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"

namespace {

bool isThere(const TextureRecord* texture) { return texture && texture->hasSize(); }

// Under one colour a material still cuts holes with the alpha of its texture.
bool showsMaterialTexture(const RDDrawContext& context, const MatSymb& symbology, const TextureRecord& texture) {
  return !(symbology.flags & symb::FillOverridden) ||
         (!context.monochrome && symbology.flags & symb::MaterialOverridden) || texture.isAlphaOnly();
}

}  // namespace

TextureChoice chooseTextures(const RDDrawContext& context, const MatSymb& symbology) {
  const RDRenderState& view = *context.renderState;
  RenderMaterial* const material = symbology.renderMaterial;
  TextureChoice choice;

  if (material && (context.textures || context.shadowPass) && material->mapping.simpleUv) {
    TextureRecord* texture = material->texture;
    if (isThere(texture) && texture->bytesPerTexel == 4 && texture->alphaMode)
      choice.outline = texture, choice.outlineMapping = &material->mapping;
  }
  if (!context.textures) return choice;

  const auto fillWith = [&](TextureRecord* texture, MappingRecord& mapping) {
    if (!isThere(texture)) return false;
    choice.fill = texture, choice.fillMapping = &mapping;
    return true;
  };
  if (!context.monochrome) {
    ExtSymbology* extended = symbology.extSymbology;
    if (extended && isThere(extended->lineTexture)) choice.line = extended->lineTexture;
    if (extended && view.wireframeDisplay) fillWith(extended->fillTexture, extended->fillMapping);
    if (symbology.fillWord && !view.hiddenLineDisplay)
      fillWith(symbology.fillWord->drawn(), symbology.fillWord->mapping);
  }
  if (material && context.textures & ModeBit::SecondTextures &&
      fillWith(material->geometryTexture, material->geometryMapping))
    choice.unlit = choice.fill->hasAlphaChannel();
  if (!(context.textures & ~ModeBit::SecondTextures)) return choice;

  if (view.hiddenLineDisplay) {
    if (material && isThere(material->texture)) choice.hiddenLine = material->texture;
  } else if (context.materials) {
    RenderMaterial* shown = context.monochrome ? view.monochromeMaterial : material;
    if (shown && isThere(shown->texture) && showsMaterialTexture(context, symbology, *shown->texture))
      fillWith(shown->texture, shown->mapping);
  }
  return choice;
}
