// Which colour an element is drawn in, and in which pass.
#include "draw/colour.h"

#include <algorithm>

#include "draw/rdglib.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "resources/tone.h"

namespace {

float luminance(const float* rgb) { return 0.3f * rgb[0] + 0.59f * rgb[1] + 0.11f * rgb[2]; }

void setRgb(float* colour, const float* rgb) { colour[0] = rgb[0], colour[1] = rgb[1], colour[2] = rgb[2]; }
void setRgb(float* colour, const Vec3f& rgb) { setRgb(colour, &rgb.x); }
void setGrey(float* colour, float grey) { std::fill_n(colour, 3, grey); }

bool onWhitePaper(const RDRenderState& view) {
  return std::all_of(view.background, view.background + 3, [](float c) { return c == 1; });
}

bool printsBlack(const RDRenderState& view, uint32_t flags, uint32_t white, uint32_t whiteFromTable) {
  return flags & white && onWhitePaper(view) &&
         (view.viewAttributes & ViewBit::BlackForWhite ||
          (view.viewAttributes & ViewBit::BlackForTableWhite && flags & whiteFromTable));
}

constexpr float black[3] = {};
void setLineColour(const RDRenderState& view, const MatSymb& symbology, float* colour) {
  setRgb(colour, printsLineBlack(view, symbology) ? black : symbology.lineRgba);
}
void setFillColour(const RDRenderState& view, const MatSymb& symbology, float* colour) {
  setRgb(colour, printsFillBlack(view, symbology) ? black : symbology.fillRgba);
}

void setMonochromeColour(const RDRenderState& view, bool mayBeBlack, float* colour) {
  const bool printed = mayBeBlack && view.monochromeBlack && onWhitePaper(view) &&
                       view.viewAttributes & (ViewBit::BlackForWhite | ViewBit::BlackForTableWhite);
  setRgb(colour, printed ? black : view.monochromeColourF);
}

// A blank element shows its fill colour, or hides what lies behind it in the background's.
bool hidesBackground(const RDDrawContext& context) {
  return context.symbology->flags & symb::BlankMerged || context.monochrome;
}
bool resolveBlank(const RDDrawContext& context, bool translucent, float* colour) {
  const MatSymb& symbology = *context.symbology;
  if (hidesBackground(context)) {
    std::copy_n(context.renderState->background, 4, colour);
    return false;
  }
  setFillColour(*context.renderState, symbology, colour);
  if (translucent) colour[3] = 1 - symbology.fillRgba[3];
  return colour[3] < 0.99f;
}

bool hasOwnMaterialColour(const RDDrawContext& context, uint32_t ownColour) {
  const MatSymb& symbology = *context.symbology;
  return context.materials && symbology.renderMaterial && symbology.renderMaterial->hasColor &&
         (!(symbology.flags & ownColour) || symbology.flags & symb::MaterialOverridden);
}

}  // namespace

bool printsLineBlack(const RDRenderState& view, const MatSymb& symbology) {
  return printsBlack(view, symbology.flags, symb::LineWhite, symb::LineTableWhite);
}
bool printsFillBlack(const RDRenderState& view, const MatSymb& symbology) {
  return printsBlack(view, symbology.flags, symb::FillWhite, symb::FillTableWhite);
}

float RDRenderState::contrastGrey(const float* colour) const {
  const float behind = luminance(background), beside = colour ? luminance(colour) : behind;
  if (beside > 0.81f) return behind > 0.57f ? 0.0f : 0.699f;
  if (beside > 0.57f) return behind > 0.57f ? 0.0f : 1.0f;
  return behind < 0.81f ? 1.0f : 0.699f;
}

uint32_t packedColour(const float* rgb) {
  uint32_t packed = 0;
  for (int i = 0; i < 3; ++i) packed |= uint32_t(channelToByte(rgb[i])) << 8 * i;
  return packed;
}

void keepColourApart(float* colour, const float* reference, const RDRenderState& view) {
  const float r = colour[0] - reference[0], g = colour[1] - reference[1], b = colour[2] - reference[2];
  if (r * r + g * g + b * b < 0.01f) setGrey(colour, view.contrastGrey(reference));
}

void constantColour(const RDDrawContext& context, float* colour) {
  const float* background = context.renderState->background;
  const bool contrast = context.requestedState & state::Contrast;
  if (context.meterPass) {
    setGrey(colour, 0);
  } else if (contrast) {
    setGrey(colour, luminance(background) > 0.57f ? 0.0f : 1.0f);
  } else {
    setRgb(colour, background);
  }
  colour[3] = contrast ? 1.0f : background[3];
}

bool resolveLineColour(const RDDrawContext& context, float* colour, bool boundary, const TextureRecord* own) {
  const RDRenderState& view = *context.renderState;
  if (context.requestedState & state::FixedColour) {
    std::copy(view.fixedColour, view.fixedColour + 4, colour);
    return false;
  }
  std::fill_n(colour, 4, 1.0f);
  if (!context.symbology || context.locate.mode) return false;
  const MatSymb& symbology = *context.symbology;
  if (context.requestedState & state::ConstantColour) {
    constantColour(context, colour);
    return false;
  }
  if (symbology.flags & symb::Blank) return resolveBlank(context, true, colour);

  if (context.monochrome && !(context.requestedState & state::Override) && !(symbology.flags & symb::LineOverridden)) {
    setMonochromeColour(view, true, colour);
  } else {
    setLineColour(view, symbology, colour);
  }
  if (own && !own->isAlphaOnly()) setGrey(colour, 1);  // the texture has the colours
  const float transparency = context.passKind == PassKind::Soft && boundary ? 0.5f : symbology.lineRgba[3];
  if (!(transparency > 0.01f)) return false;
  colour[3] = 1 - transparency;
  return true;
}

bool resolveFillColour(const RDDrawContext& context, float* colour, const TextureRecord* texture, bool* fromMaterial,
                       const TextureRecord* own, bool tinted) {
  const RDRenderState& view = *context.renderState;
  const bool paper = view.hiddenLineFill && !tinted;
  const bool overridden = context.requestedState & state::Override;
  if (context.requestedState & state::ConstantColour) {
    constantColour(context, colour);
    return false;
  }
  std::fill_n(colour, 4, 1.0f);
  if (!context.symbology || context.locate.mode) return false;
  const MatSymb& symbology = *context.symbology;
  if (symbology.flags & symb::Blank) return resolveBlank(context, !view.hiddenLineDisplay || overridden, colour);

  float alpha = 1 - symbology.fillRgba[3];
  if (texture) {
    if (overridden) {
      setRgb(colour, symbology.lineRgba);
    } else if (context.monochrome && !(symbology.flags & symb::LineOverridden)) {
      setMonochromeColour(view, texture->isAlphaOnly(), colour);
    } else if (texture->isAlphaOnly()) {
      setLineColour(view, symbology, colour);
    }
    if (overridden || pictureRole(*texture) == Role::Icon) alpha = 1 - symbology.lineRgba[3];
  } else if (overridden) {
    setRgb(colour, symbology.fillRgba);
  } else {
    setRgb(colour, symbology.fillRgba);
    const bool blends = !view.hiddenLineDisplay && !(symbology.flags & symb::Light);
    const RenderMaterial* const material =
        context.materials && !view.wireframeDisplay ? symbology.renderMaterial : nullptr;
    const bool hasOwnColour = material && hasOwnMaterialColour(context, symb::FillOverridden);
    if (view.hiddenLineDisplay && paper) {
      setRgb(colour, view.background);
    } else if (context.monochrome && !(symbology.flags & symb::FillOverridden)) {
      setMonochromeColour(view, !context.edgesOn, colour);
    } else if (context.materialTexture2 && !paper && !(symbology.flags & symb::FillOverridden)) {
      setRgb(colour, context.materialTexture2->meanColour());
    } else if (hasOwnColour && !paper) {
      setRgb(colour, material->color);
      if (fromMaterial) *fromMaterial = true;
    } else if (!context.edgesOn) {
      setFillColour(view, symbology, colour);
    }
    if (own && !own->colorBlock && !own->isAlphaOnly()) setGrey(colour, 1);  // the texture has the colours
    if (!blends) return false;
    // Faces are as clear as their material, as in the light; pictures only where it has a colour for them.
    if (material && (hasOwnColour || !tinted)) {
      if (!(symbology.flags & symb::FillTransparencyOverridden)) alpha = 1;
      alpha *= 1 - material->transparency;
    }
  }
  if (!(alpha <= 0.99f)) return false;
  colour[3] = alpha;
  return true;
}

int32_t resolveEdgeColour(const RDDrawContext& context, float* colour, float* hiddenColour) {
  const RDRenderState& view = *context.renderState;
  const auto finish = [&] {
    if (hiddenColour) std::copy(colour, colour + 4, hiddenColour);
    return 0;
  };
  std::fill_n(colour, 4, 1.0f);
  if (!context.symbology || context.locate.mode) return finish();
  const MatSymb& symbology = *context.symbology;
  if (context.requestedState & state::ConstantColour) {
    constantColour(context, colour);
    return finish();
  }
  if (symbology.flags & symb::Blank) {
    resolveBlank(context, false, colour);
    return finish();
  }
  setLineColour(view, symbology, colour);
  if (!context.edgesOn || context.requestedState & state::Override) return finish();

  const bool keepsLineColour = symbology.flags & symb::LineOverridden;
  const bool ownVisible = view.edge.visibleOptions & EdgeOption::Colour && !keepsLineColour;
  const bool ownHidden = view.edge.hiddenOptions & EdgeOption::Colour;
  if (!ownVisible && !(context.edge.hiddenWidth && ownHidden) && !view.wireframeDisplay) {
    float fill[4];
    if (view.hiddenLineFill) {
      const bool fromTexture = context.materialTexture2 && !keepsLineColour;
      const bool fromMaterial = !fromTexture && hasOwnMaterialColour(context, symb::LineOverridden);
      if (fromTexture) setRgb(colour, context.materialTexture2->meanColour());
      if (fromMaterial) setRgb(colour, symbology.renderMaterial->color);
      if (fromTexture || fromMaterial) keepColourApart(colour, view.background, view);
    } else if (view.hiddenLineDisplay) {
      resolveFillColour(context, fill, nullptr);
      setGrey(colour, view.contrastGrey(fill));
    } else if (!keepsLineColour && !context.lightingOn) {
      resolveFillColour(context, fill, nullptr);
      keepColourApart(colour, fill, view);
    }
  }
  const bool apart = hiddenColour && context.edge.hiddenWidth;
  if (apart) {
    setRgb(hiddenColour, ownHidden && !keepsLineColour ? view.edge.hidden->lineRgba : colour);
    hiddenColour[3] = colour[3];
  }
  if (ownVisible) setRgb(colour, view.edge.visible->lineRgba);
  return apart ? 0 : finish();
}

bool blendsNormals(const RDDrawContext& context) {
  if (context.locate.mode) return true;
  return !context.vectorMode && context.shadowPass != ShadowPass::Volume && context.glib->lightsInMerge();
}

// What no shadows fall on waits until all lights have shone on the rest.
static bool lightsCome(const RDDrawContext& context) { return context.lineOrder != LineOrder::AsDrawn; }

Transparency transparencyCodes(const RDDrawContext& context, const RenderMaterial* material) {
  const RDRenderState& view = *context.renderState;
  const MatSymb& symbology = *context.symbology;
  const bool overridden = context.requestedState & state::Override;
  const auto clearLine = [&] { return passOfGlass(view); };
  const auto clearFill = [&] { return context.meterPass ? 1 : passOfGlass(view); };
  Transparency codes;
  const auto fillAlpha = [&](bool hidden, bool multiply) {
    if (hidden || (context.fillHidden && view.wireframeDisplay)) return 0.0f;
    const float own = 1 - symbology.fillRgba[3];
    if (!material) return own;
    return multiply ? (1 - material->transparency) * own : 1 - material->transparency;
  };

  if (overridden && !context.meterPass) {
    codes.highlighted = view.highlightOpaque;
    if (view.highlightToOverlay) {
      codes.text = codes.line = codes.fill = codes.boundary = 3;
      codes.lineAlpha = 1 - symbology.lineRgba[3];
      if (view.wireframeDisplay) material = nullptr;
      codes.fillAlpha = fillAlpha(view.highlightOpaque, true);
      return codes;
    }
  }
  if (symbology.flags & symb::Light) return codes;
  if (symbology.flags & symb::Blank) {  // all of it has one colour
    float colour[4];
    if (!resolveFillColour(context, colour, nullptr)) return codes;
    codes.text = codes.line = clearLine(), codes.fill = clearFill();
    codes.lineAlpha = codes.fillAlpha = colour[3];
    return codes;
  }
  if (context.stencilDrawState) {
    if (context.fillHidden && view.wireframeDisplay) codes.fillAlpha = 0;
    return codes;
  }

  const bool edgeColours = context.edgesOn && view.edge.ownColour;
  codes.boundary = 1;
  codes.text = lightsCome(context) || !(view.viewAttributes & ViewBit::PlainText) ? 1 : 0;
  // Lines that wait for the faces do so for the lights, too, and come before the texts then.
  const bool softLine = (lightsCome(context) && !view.linesWait()) ||
                        (context.lineTexture && context.lineTexture->alphaMode) ||
                        (symbology.width && view.viewAttributes & ViewBit::SoftLines);
  codes.line = !edgeColours && softLine ? 1 : 0;
  if (context.fillTexture && context.fillTexture->alphaMode) {
    codes.fill = view.sortsGlass() || context.meterPass ? 1
                 : view.hiddenLineDisplay               ? 0
                                                        : context.fillTexture->alphaMode;
    // With sharp edges it can come before the lights, and so has shadows.
    if (context.fillTexture->cutsOut() && lightsCome(context) && context.lightingAllowed) codes.fill = 0;
  }
  codes.fillAlpha =
      fillAlpha(overridden && view.highlightOpaque, overridden || symbology.flags & symb::FillTransparencyOverridden);
  const TextureRecord* fill = context.fillTexture;
  const bool seesThrough = fill && fill->hasAlphaChannel();
  if (view.hiddenLineDisplay && !overridden) {
    codes.fillAlpha = codes.fillAlpha < view.hiddenLineOpacity && !seesThrough ? 0.0f : 1.0f;
    return codes;
  }
  if (codes.fillAlpha < 0.99f) codes.fill = clearFill();
  if (!edgeColours) codes.lineAlpha = 1 - symbology.lineRgba[3];
  if (codes.lineAlpha < 0.99f) codes.line = codes.text = clearLine();
  // The lines of a drawing show where the face itself does not.
  if (fill && fill->colorBlock && (view.wireframeDisplay || (seesThrough && codes.fillAlpha < 0.003f)))
    codes.fillAlpha = codes.lineAlpha, codes.fill = codes.line;
  return codes;
}
