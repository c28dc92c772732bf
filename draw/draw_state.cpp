// What the back end is told before a primitive of each class is drawn.
#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/drawing_colours.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "draw/texture_choice.h"
#include "resources/light.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"

namespace {

constexpr float widestHalf = 1023.0f;  // pixels

int32_t pixelWidth(const MatSymb& symbology) { return static_cast<int32_t>(symbology.halfWidth * 2 + 0.5f); }

uint32_t styleOf(const MatSymb* symbology) { return symbology && symbology->lineStyle ? symbology->lineStyle->id : 0; }

// Tells the host the looks of what follows, in the current colour.
void exportLooks(RDDrawContext& context, int32_t width, uint32_t style, bool extended, bool material) {
  if (!context.symbology || context.exportState) return;
  const MatSymb& s = *context.symbology;
  const float transparency = context.blending ? 1 - context.colour[3] : 0;
  const uint32_t colour = packedColour(context.colour) | uint32_t(channelToByte(transparency)) << 24;
  context.looks = {colour,
                   colour,
                   width,
                   style,
                   extended && s.extSymbology ? static_cast<int32_t>(s.extSymbology->id) : 0,
                   material && s.renderMaterial ? static_cast<int32_t>(s.renderMaterial->id) : 0};
  context.renderState->exports.send(context.looks);
}

// Of a line, in pixels of the page; 0 for the host's own thinnest.
int32_t exportWidth(const RDRenderState& view, const MatSymb& symbology) {
  const float scale = view.dashScale();
  if (symbology.flags & symb::WidthDefaulted && scale == 1) return 0;
  const int32_t width = view.viewAttributes & ViewBit::LineWidths ? symbology.width : std::min(symbology.width, 1);
  return toPixel(float(width) * scale + 0.5f);
}

// The common start of a hook; false when the back end is told nothing.
bool enter(RDDrawContext& context, uint32_t drawClass) {
  context.requestedState &= ~state::Resend;
  context.currentState = context.requestedState | drawClass;
  context.material = nullptr;
  context.boundTexture = nullptr;
  context.alpha = 1;
  context.modeWord = 0;
  return !context.locate.mode && context.shadowPass != ShadowPass::Volume;
}

void sendTexture(RDDrawContext& context, TextureRecord* texture) {
  if (texture) {
    context.bindTexture(*texture);
  } else {
    context.glib->setTexture(nullptr, 0);
  }
}

void sendBlending(RDDrawContext& context, bool on) {
  if (on) {
    context.glib->ensureBlendOn();
  } else {
    context.glib->ensureBlendOff();
  }
}

// The end of a hook for what no light shines on. It shows in the first shadow pass: those of single lights add nothing,
// unless the lights are off and each has its share of the colour.
void sendUnlit(RDDrawContext& context, bool takesShadows = false) {
  const bool single = context.shadowPass == ShadowPass::Lit;
  const float share = context.shadowPass && takesShadows ? context.renderState->lightShare : 0;
  context.glib->takesShadows = takesShadows;
  if (single || share > 0)
    for (int i = 0; i < 3; ++i) context.colour[i] *= share;
  if (single && share == 0) context.glib->setMode(1);  // nor do colours of vertices
  context.glib->lightingOff();
  context.glib->setColor(context.colour);
}

// The passes that make transparent parts darken, then cover, what lies behind them have colours of their own.
bool sendPassColour(RDDrawContext& context, TextureRecord* texture) {
  if (context.passKind != PassKind::Multiply && context.passKind != PassKind::DepthOnly) return false;
  float* c = context.colour;
  context.blending = true;
  context.alpha = c[3];
  if (context.passKind == PassKind::Multiply) {
    if (texture) {
      std::fill_n(c, 3, c[3] * 0.1f);
    } else {
      const float strength = (3.5f - c[0] - c[1] - c[2]) * 0.05f;
      for (int i = 0; i < 3; ++i) c[i] = 1 - (1 - c[i] * c[3]) * strength;
    }
  }
  sendTexture(context, texture);
  if (texture && context.passKind == PassKind::Multiply) context.glib->prepareTexture(1);
  context.glib->ensureBlendOn();
  context.glib->setColor(c);
  return true;
}

// Colours of the texture itself replace the symbology's.
void whitenUnder(const TextureRecord* texture, float* colour) {
  if (texture && !texture->isAlphaOnly()) std::fill_n(colour, 3, 1.0f);
}

constexpr float black[4] = {0, 0, 0, 1}, white[4] = {1, 1, 1, 1};

// A drawing on a fill takes colours that suit it. Where the fill itself is not seen, its lines are.
void adjustDrawingOnFill(RDDrawContext& context, TextureRecord& drawing) {
  int32_t& wireframe = context.renderState->wireframeDisplay;
  const bool oneColour = context.monochrome || (context.symbology && context.symbology->flags & symb::FillOverridden);
  const Restore display(wireframe);
  if (wireframe && context.alpha >= 0.003f && oneColour) {
    adjustDrawingColours(context, drawing, context.colour, black);
  } else {
    wireframe += drawing.hasAlphaChannel();
    adjustDrawingColours(context, drawing, context.colour, nullptr);
  }
  if (!wireframe || drawing.colorBlock->backgroundColor > 0xFFFFFF) return;
  drawing.alphaMode = 1;
  float line[4];
  context.blending = resolveLineColour(context, line);
  context.colour[3] = context.alpha = line[3];
}

}  // namespace

void RDDrawContext::setDrawSymbology() {
  RDRenderState& view = *renderState;
  lineStyle = nullptr;
  lineTexture = fillTexture = outlineTexture = materialTexture2 = nullptr;
  textureMapping = outlineMapping = nullptr;
  linePattern = 0;
  lightingAllowed = false;
  if (!symbology) return;
  const MatSymb& s = *symbology;
  lightingAllowed =
      !view.wireframeDisplay && !view.hiddenLineDisplay && lightingOn && !stencilDrawState && !(s.flags & symb::Light);

  int32_t width = 0;
  s.halfWidth = 0;
  if (s.width) {
    const int32_t pixels = view.viewAttributes & ViewBit::LineWidths ? s.width : 1;
    s.halfWidth = std::min(view.lineScale * static_cast<float>(pixels), widestHalf);
    width = pixelWidth(s);
    if (view.viewAttributes & ViewBit::LineStyles) lineStyle = s.lineStyle;
  }
  const ExtSymbology* extended = s.extSymbology;
  const TextureChoice choice = chooseTextures(*this, s);
  lineTexture = choice.line;
  fillTexture = choice.fill, textureMapping = choice.fillMapping;
  outlineTexture = choice.outline, outlineMapping = choice.outlineMapping;
  materialTexture2 = choice.hiddenLine;
  if (choice.unlit) lightingAllowed = false;
  fillHidden = s.flags & symb::FillInvisible || !(view.viewAttributes & ViewBit::Fills);

  lineMethod = 1;
  if (edgesOn) {  // the edge style takes what it leaves open from the symbology
    auto& edge = view.edge;
    const auto atLeastOne = static_cast<uint16_t>(std::max(width, 1));
    const bool ownStyle = edge.flags & EdgeFlag::SymbologyStyle && s.lineStyle;
    if (!(edge.visibleOptions & EdgeOption::Width)) edge.width = atLeastOne;
    edge.style = edge.hiddenStyle = 0;
    if (view.viewAttributes & ViewBit::LineStyles && !edge.silhouettes) {
      edge.style = styleOf(!ownStyle && edge.visibleOptions & EdgeOption::Style ? edge.visible : symbology);
    }
    if (edge.hidden && edge.hidden != &defaultMatSymb && !edge.silhouettes) {
      edge.hiddenWidth =
          std::min(edge.hiddenOptions & EdgeOption::Width ? edge.ownHiddenWidth : atLeastOne, edge.width);
      edge.hiddenStyle = ownStyle     ? styleOf(symbology)
                         : edge.style ? edge.style
                                      : styleOf(edge.hiddenOptions & EdgeOption::Style ? edge.hidden : symbology);
    }
    if (edge.ownColour) {
      if (edge.width > 1) lineMethod = 2;
      return;
    }
  }
  if (s.flags & symb::WorldWidth || (view.plotBound && width >= 2)) {
    lineMethod = 0;
  } else if (lineStyle || width >= 2) {
    lineMethod = 2;
  }
  if (lineTexture ||
      (extended && (!extended->dashes.empty() || extended->finishes & (finish::JoinMask | finish::CapMask))))
    lineMethod = 0;
}

void RDDrawContext::resetPaint() {
  static const RDDrawContext fresh;
  const auto reset = [&](auto... members) { ((this->*members = fresh.*members), ...); };
  using C = RDDrawContext;
  reset(&C::recordBands, &C::passKind, &C::shadowPass, &C::deferredPass, &C::shadowSlot, &C::meterPass, &C::pass);
  reset(&C::element, &C::entryGroup, &C::preparedEntry, &C::activeClipSet, &C::skipDrawing, &C::clipOverride,
        &C::clipProxy, &C::clipDirty, &C::compiledClipId, &C::rasterClipOn, &C::insideView, &C::subPixel,
        &C::betweenPixels, &C::depthOffset, &C::ignoreDepthOffset, &C::drawingClipMask, &C::drawingFrame,
        &C::stencilDrawState);
  reset(&C::requestedState, &C::currentState, &C::symbology, &C::resolvedList, &C::lineMethod, &C::linePattern,
        &C::lineStyle, &C::lineTexture, &C::fillTexture, &C::textureMapping, &C::outlineTexture, &C::outlineMapping,
        &C::materialTexture2, &C::boundTexture, &C::material, &C::lightingAllowed, &C::fillHidden, &C::alpha,
        &C::blending, &C::lineWidth, &C::lineStyleCode, &C::modeWord, &C::passTexture, &C::passTransparency);
  std::fill_n(colour, 4, 0.0f);
  std::fill_n(colour2, 4, 0.0f);
}

void RDDrawContext::resetDrawState(uint32_t word) {
  requestedState = currentState = word;
  constantColour(*this, colour);
  fillHidden = blending = false;
  lineWidth = 1;
  lineStyleCode = 0;
  symbology = nullptr;
  lineStyle = nullptr;
  lineTexture = fillTexture = outlineTexture = materialTexture2 = boundTexture = nullptr;
  textureMapping = outlineMapping = nullptr;
  alpha = colour[3];
  modeWord = 1;
  if (!glib) return;
  glib->setTexture(nullptr, 0);
  glib->ensureBlendOff();
  glib->lightingOff();
  glib->setColor(colour);
  glib->setMode(1);
  glib->lineSmoothing = 0;
  glib->setLineWidth(1);
  glib->setLineStyle(0);
}

void RDDrawContext::setStrokeState(bool boundary) {
  const RDRenderState& view = *renderState;
  if (edgesOn && view.edge.ownColour && !boundary) {
    setEdgeState();
    currentState = requestedState | state::Stroke;
    return;
  }
  const bool sends = enter(*this, state::Stroke);
  lineStyleCode = lineStyle ? lineStyle->id : 0;
  if (!sends) return;
  const bool blank = symbology && symbology->flags & symb::Blank;
  const bool oneColour =
      requestedState & state::Override || monochrome || blank || (symbology && symbology->flags & symb::LineOverridden);
  if (vectorMode) {
    const Restore plain(lineTexture, nullptr);  // paths have none
    blending = resolveLineColour(*this, colour);
    modeWord = oneColour;
    return exportLooks(*this, symbology ? exportWidth(view, *symbology) : 0, lineStyleCode, true, false);
  }

  const bool worldWidth = symbology && symbology->flags & symb::WorldWidth;
  lineWidth = !symbology || worldWidth || linePattern ? 1 : pixelWidth(*symbology);
  glib->setLineWidth(lineWidth);
  const bool mayBeSmooth = view.smoothLines && !worldWidth;
  if (requestedState & state::ConstantColour) {
    glib->lineSmoothing = view.smoothLines && requestedState & state::Background ? RDGlib::WholePixels : 0;
    return;
  }

  if (!blank) boundTexture = lineTexture;
  blending = resolveLineColour(*this, colour, boundary);
  bool smooth = false;
  if (!(requestedState & state::FixedColour)) {
    modeWord = oneColour;
    glib->setLineStyle(lineStyleCode);
    glib->setMode(modeWord);
    smooth = mayBeSmooth && !boundTexture;
    glib->lineSmoothing = smooth;
  }
  if (sendPassColour(*this, boundTexture)) return;
  if (passKind == PassKind::Additive && boundary) requestedState |= state::Resend;  // other lines are less transparent
  if (blending) alpha = colour[3];
  sendTexture(*this, boundTexture);
  whitenUnder(boundTexture, colour);
  // A texture with alpha has switched blending on by itself.
  if (!boundTexture || blending) sendBlending(*this, blending || smooth);
  sendUnlit(*this);
}

void RDDrawContext::setEdgeState() {
  const RDRenderState& view = *renderState;
  if (!enter(*this, state::Edge)) return;
  const bool oneColour = (edgesOn && (view.hiddenLineDisplay || view.edge.visibleOptions & EdgeOption::Colour)) ||
                         (symbology && symbology->flags & symb::Blank) || requestedState & state::Override;
  if (vectorMode) {
    modeWord = oneColour;
    blending = resolveEdgeColour(*this, colour, nullptr);
    const MatSymb* const wide = view.edge.visibleOptions & EdgeOption::Width ? view.edge.visible : symbology;
    return exportLooks(*this, wide ? std::max(exportWidth(view, *wide), 1) : 1, view.edge.style, false, false);
  }
  lineWidth = view.edge.width;
  glib->setLineWidth(lineWidth);
  glib->lineSmoothing = 0;
  if (requestedState & state::ConstantColour) return;
  lineStyleCode = view.edge.style;
  glib->setLineStyle(lineStyleCode);
  blending = resolveEdgeColour(*this, colour, colour2);
  modeWord = oneColour;
  glib->setMode(modeWord);
  if (sendPassColour(*this, nullptr)) return;
  glib->setTexture(nullptr, 0);
  sendBlending(*this, blending);
  glib->lightingOff();
  glib->setColor(colour);
}

void RDDrawContext::setFillState(TextureRecord* picture, Role role) {
  const RDRenderState& view = *renderState;
  if (!enter(*this, state::Fill) || requestedState & state::ConstantColour) return;
  const bool blank = symbology && symbology->flags & symb::Blank;
  const bool overridden = requestedState & state::Override;
  // Mosaics are tinted by the fill colour, on paper too, and lie in the shadows of lights that do not shine on them.
  const bool takesFill = picture && (role == Role::Mosaic || role == Role::ColouredMesh);
  const Restore paper(renderState->hiddenLineFill, view.hiddenLineFill && !takesFill);
  TextureRecord* carried = takesFill ? nullptr : picture;
  if (!carried && !vectorMode) boundTexture = fillTexture;  // paths have none
  // Pictures take the colour of a highlight, when it has one.
  const bool tints = overridden && symbology && symbology->flags & symb::FillOverridden;
  if (carried && (blank || (tints && !carried->isAlphaOnly()))) carried = nullptr;
  if (boundTexture && (blank || (overridden && !boundTexture->isAlphaOnly()))) boundTexture = nullptr;
  TextureRecord* const texture = carried ? carried : boundTexture;

  bool fromMaterial = false;
  blending = resolveFillColour(*this, colour, carried, &fromMaterial);
  modeWord = fromMaterial || (view.hiddenLineDisplay && view.hiddenLineFill) || overridden || monochrome || blank ||
             carried || (symbology && symbology->flags & symb::FillOverridden);
  if (vectorMode) {
    if (blending && fx && view.exports.polygons) {  // lines behind it show through it
      const Restore own(currentState);
      fx->sendLines();
    }
    return exportLooks(*this, 1, 0, true, true);
  }
  glib->setMode(modeWord);
  if (blending) alpha = colour[3];
  uint16_t none = 0;
  const Restore ownAlpha(texture ? texture->alphaMode : none);
  if (texture && view.wireframeDisplay && texture->bytesPerTexel == 4) texture->alphaMode = 0;
  if (texture && texture->colorBlock) adjustDrawingOnFill(*this, *texture);
  if (passKind == PassKind::RecordTexture) {  // the host makes the picture transparent, as a whole
    if (texture) passTexture = texture;
    passTransparency = blending ? 1 - colour[3] : 0;
    colour[3] = alpha = 1;
    blending = false;
  }
  if (sendPassColour(*this, texture ? texture : picture)) return;
  sendTexture(*this, texture);
  whitenUnder(texture, colour);
  if (!texture || blending) sendBlending(*this, blending);
  sendUnlit(*this, role == Role::Mosaic || (!lightingOn && role != Role::ColouredMesh));
}

void RDDrawContext::setPrimitiveState() {
  if (!lightingAllowed || vectorMode) {
    useFill();
    return;
  }
  const RDRenderState& view = *renderState;
  if (!enter(*this, state::Surface) || requestedState & state::ConstantColour) return;
  const MatSymb& s = *symbology;
  const bool overridden = requestedState & state::Override, ownFill = s.flags & symb::FillOverridden;
  RenderMaterial* m = !materials                                          ? &plainRenderMaterial
                      : monochrome && !ownFill && view.monochromeMaterial ? view.monochromeMaterial
                      : s.renderMaterial                                  ? s.renderMaterial
                                                                          : &defaultRenderMaterial;
  const float own = 1 - s.fillRgba[3];
  float opacity = 1 - m->transparency;
  if (m == &plainRenderMaterial || (m == &defaultRenderMaterial && m->transparency < 0.001f)) {
    opacity = own;
  } else if (overridden || s.flags & symb::FillTransparencyOverridden) {
    opacity *= own;
  }
  if (fillTexture && (!overridden || fillTexture->isAlphaOnly())) boundTexture = fillTexture;
  const bool oneColour = monochrome && !overridden && !ownFill;
  const float* rgb = oneColour ? view.monochromeColourF : s.fillRgba;
  std::copy(rgb, rgb + 3, colour);
  colour[3] = opacity;
  blending = opacity <= 0.99f;
  modeWord = overridden || ownFill || monochrome || m->hasColor;
  glib->setMode(modeWord);
  if (boundTexture && boundTexture->colorBlock) {
    const bool free = !monochrome && !ownFill;
    adjustDrawingColours(*this, *boundTexture, free && m->hasColor ? m->color : colour, free ? nullptr : black);
  }
  if (passKind == PassKind::Multiply) {
    for (int i = 0; i < 3; ++i) colour[i] = m->hasColor && !monochrome ? m->diffuse[i] : colour[i] * m->diffuseCoef;
  }
  if (sendPassColour(*this, boundTexture)) return;

  // Materials are shared by elements of many colours: what is lit is a copy in this one's.
  if (!litMaterial) litMaterial = std::make_shared<RenderMaterial>();
  RenderMaterial& lit = *litMaterial;
  lit = *m;
  lit.diffuse[3] = opacity;
  const bool fixed = overridden || monochrome;
  const bool textured = boundTexture && !boundTexture->isAlphaOnly();
  if (!m->hasColor || fixed || textured) {
    const float* base = textured ? white : colour;
    std::copy(base, base + 3, lit.color);
    for (int i = 0; i < 3; ++i) {
      lit.diffuse[i] = base[i] * m->diffuseCoef;
      lit.ambient[i] = base[i] * m->ambientCoef;
      if (!m->hasSpecularColor) lit.specular[i] = base[i] * m->specularCoef;
    }
  }
  if (fixed) std::fill_n(lit.emissive, 3, 0.0f);
  material = &lit;
  alpha = opacity;
  sendTexture(*this, boundTexture);
  if (!boundTexture || blending) sendBlending(*this, blending);
  glib->applyMaterial();
  glib->lightingOn();
}

void RDDrawContext::bindMaterialTexture() {
  if (!boundTexture) {
    glib->setTexture(nullptr, 0);
    if (!blending) glib->ensureBlendOff();
  } else if (!(requestedState & state::FixedColour)) {
    bindTexture(*boundTexture);
    if (passKind == PassKind::RecordTexture) passTexture = boundTexture;
  }
}

void RDDrawContext::bindTexture(TextureRecord& texture) {
  if (texture.state & TextureRecord::SamplingUnset) texture.setSampling();
  const Restore threshold(texture.alphaThreshold);
  // What fades as a whole keeps its thin parts.
  if (blending && texture.alphaThreshold == 0.2f) texture.alphaThreshold = std::max(0.2f * alpha, 0.01f);
  glib->setTexture(&texture, blending);
}
