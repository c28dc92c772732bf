#include "draw/look.h"

#include <algorithm>

#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/drawing_colours.h"
#include "draw/projection.h"
#include "resources/material.h"
#include "resources/symbology.h"

Role pictureRole(const TextureRecord& texture) {
  return texture.kind == TextureKind::Texture ? Role::Mosaic
         : texture.kind >= TextureKind::Icon  ? Role::Icon
                                              : Role::Picture;
}

Vec3f filterOf(const Vec3f& c, float opacity) {
  const float strength = std::max(3.5f - c.x - c.y - c.z, 0.0f) * 0.05f;
  const auto filter = [&](float channel) { return 1 - std::max(1 - channel * opacity, 0.0f) * strength; };
  return {filter(c.x), filter(c.y), filter(c.z)};
}

LitMaterial::LitMaterial(const RenderMaterial& m)
    : power(m.power), diffuseCoef(m.diffuseCoef), specularCoef(m.specularCoef), ambientCoef(m.ambientCoef) {
  std::copy_n(m.color, 3, color), std::copy_n(m.diffuse, 4, diffuse), std::copy_n(m.specular, 3, specular);
  std::copy_n(m.ambient, 3, ambient), std::copy_n(m.emissive, 3, emissive);
}

bool looksLikeEdge(const RDDrawContext& context, Role role) {
  return role == Role::Edge ||
         ((role == Role::Line || role == Role::Stroke) && context.edgesOn && context.renderState->edge.ownColour);
}

namespace {

constexpr float black[4] = {0, 0, 0, 1}, white[4] = {1, 1, 1, 1};

struct LookMaker {
  const RDDrawContext& context;
  Look& look;
  const RDRenderState& view = *context.renderState;
  const MatSymb* const symbology = context.symbology;
  const bool overridden = context.requestedState & state::Override;

  bool has(uint32_t flag) const { return symbology && symbology->flags & flag; }

  // The passes that make transparent parts darken, then cover, what lies behind them have colours of their own.
  bool takesPassColour() {
    if (context.passKind != PassKind::Multiply && context.passKind != PassKind::DepthOnly) return false;
    float* c = look.colour;
    look.transparent = true, look.alpha = c[3];
    if (context.passKind == PassKind::DepthOnly) return true;
    const Vec3f filter = look.texture ? Vec3f{0.1f, 0.1f, 0.1f} * c[3] : filterOf({c[0], c[1], c[2]}, c[3]);
    c[0] = filter.x, c[1] = filter.y, c[2] = filter.z;
    return true;
  }

  // What no light shines on shows in the first shadow pass: those of single lights add nothing, unless the lights are
  // off and each has its share of the colour.
  void leaveUnlit(bool takesShadows) {
    const bool single = context.shadowPass == ShadowPass::Lit;
    const float share = context.shadowPass && takesShadows ? view.lightShare : 0;
    if (takesShadows) look.light = Look::Light::ShadowsAlone;
    if (single || share > 0)
      for (int i = 0; i < 3; ++i) look.colour[i] *= share;
    if (single && share == 0) look.ownColours = false;
  }

  // Furniture, white-outs and the ground of masks. Pictures among the first are backdrops.
  void constant(TextureRecord* picture) {
    look.ownColours = false;
    constantColour(context, look.colour);
    if (isFace(look.role)) {
      if (!picture || !(context.requestedState & state::Furniture)) return;
      std::copy_n(white, 4, look.colour);
      return look.setTexture(picture, view.backdropKind);
    }
    const bool edge = looksLikeEdge(context, look.role);
    look.width = edge ? context.edge.width : lineWidth();
    if (!edge && view.smoothLines && context.requestedState & state::Background) look.smoothing = Look::WholePixels;
  }

  int32_t lineWidth() const {
    return !symbology || has(symb::WorldWidth) ? 1 : int32_t(context.halfWidth() * 2 + 0.5f);
  }

  void line(TextureRecord* picture) {
    const bool blank = has(symb::Blank);
    TextureRecord* const texture = look.role == Role::Stroke && !context.vectorMode ? context.lineTexture : nullptr;
    look.width = lineWidth();
    look.style = context.lineStyle ? context.lineStyle->id : 0;
    look.ownColours = !(overridden || context.monochrome || blank || has(symb::LineOverridden));
    look.transparent = resolveLineColour(context, look.colour, look.role == Role::Boundary, texture);
    if (context.vectorMode) return;
    look.setTexture(picture ? picture : blank ? nullptr : texture);
    if (picture) look.sampling.repeatV = false;  // across a stroke: its one side must not show on the other
    if (view.smoothLines && !has(symb::WorldWidth) && !look.texture) look.smoothing = Look::Smooth;
    if (takesPassColour()) return;
    if (look.transparent) look.alpha = look.colour[3];
    if (look.texture && !look.texture->isAlphaOnly()) std::fill_n(look.colour, 3, 1.0f);
    leaveUnlit(false);
  }

  void edge() {
    resolveEdgeColour(context, look.colour, look.hiddenColour);
    // What is highlighted without its fills shows edges in every display.
    look.width = context.edgesOn ? context.edge.width : lineWidth(), look.style = context.edge.style;
    look.ownColours =
        !((context.edgesOn && (view.hiddenLineDisplay || view.edge.visibleOptions & EdgeOption::Colour)) ||
          has(symb::Blank) || overridden);
    if (context.vectorMode || takesPassColour()) return;
    leaveUnlit(false);
  }

  // A drawing on a fill takes colours that suit it. Where the fill itself is not seen, its lines are.
  void suitDrawing() {
    const bool oneColour = context.monochrome || has(symb::FillOverridden);
    bool wireframe = view.wireframeDisplay;
    if (wireframe && look.alpha >= 0.003f && oneColour) {
      look.drawing = drawingColours(context, look.drawing, look.colour, black, true);
    } else {
      wireframe |= look.texture->hasAlphaChannel();
      look.drawing = drawingColours(context, look.drawing, look.colour, nullptr, wireframe);
    }
    if (!wireframe || look.drawing.backgroundColor > 0xFFFFFF) return;
    look.alphaMode = 1;
    float line[4];
    look.transparent = resolveLineColour(context, line);
    look.colour[3] = look.alpha = line[3];
  }

  void area(TextureRecord* picture) {
    const bool blank = has(symb::Blank);
    // Some are tinted by the fill colour, on paper too.
    const bool takesFill = picture && (look.role == Role::Mosaic || look.role == Role::ColouredMesh);
    const bool onPaper = view.hiddenLineFill && !takesFill;
    TextureRecord *carried = takesFill ? nullptr : picture, *own = nullptr;
    if (!carried && !context.vectorMode) own = context.fillTexture;  // paths have none
    // Pictures take the colour of a highlight, when it has one.
    if (carried && (blank || (overridden && has(symb::FillOverridden) && !carried->isAlphaOnly()))) carried = nullptr;
    if (own && (blank || (overridden && !own->isAlphaOnly()))) own = nullptr;

    bool fromMaterial = false;
    look.transparent = resolveFillColour(context, look.colour, carried, &fromMaterial, own, takesFill);
    look.ownColours = !(fromMaterial || (view.hiddenLineDisplay && onPaper) || overridden || context.monochrome ||
                        blank || carried || has(symb::FillOverridden));
    if (context.vectorMode) return;
    if (look.transparent) look.alpha = look.colour[3];
    look.setTexture(picture ? picture : own);
    if (own && !picture && view.wireframeDisplay && own->bytesPerTexel == 4) look.alphaMode = 0;
    if ((carried || (own && !picture)) && look.texture->colorBlock) suitDrawing();
    if (context.passKind == PassKind::RecordTexture) {  // the host makes the picture transparent, as a whole
      look.leftToHost = look.transparent ? 1 - look.colour[3] : 0;
      look.colour[3] = look.alpha = 1, look.transparent = false;
    }
    if (takesPassColour()) return;
    const TextureRecord* const colours = carried ? carried : own;
    if (colours && !colours->isAlphaOnly()) std::fill_n(look.colour, 3, 1.0f);
    leaveUnlit(look.role == Role::Mosaic || (!context.lightingOn && look.role != Role::ColouredMesh));
  }

  void surface(TextureRecord* picture) {
    const MatSymb& s = *symbology;
    const bool ownFill = s.flags & symb::FillOverridden;
    const RenderMaterial* const m = !context.materials ? &plainRenderMaterial
                                    : context.monochrome && !ownFill && view.monochromeMaterial
                                        ? view.monochromeMaterial
                                    : s.renderMaterial ? s.renderMaterial
                                                       : &defaultRenderMaterial;
    const float own = 1 - s.fillRgba[3];
    float opacity = 1 - m->transparency;
    if (m == &plainRenderMaterial || (m == &defaultRenderMaterial && m->transparency < 0.001f)) {
      opacity = own;
    } else if (overridden || s.flags & symb::FillTransparencyOverridden) {
      opacity *= own;
    }
    TextureRecord* const texture =
        context.fillTexture && (!overridden || context.fillTexture->isAlphaOnly()) ? context.fillTexture : nullptr;
    look.setTexture(picture ? picture : texture);
    const bool oneColour = context.monochrome && !overridden && !ownFill;
    const float* rgb = oneColour ? view.monochromeColourF : s.fillRgba;
    std::copy(rgb, rgb + 3, look.colour);
    look.colour[3] = opacity;
    look.transparent = opacity <= 0.99f;
    look.ownColours = !(overridden || ownFill || context.monochrome || m->hasColor);
    if (texture && !picture && texture->colorBlock) {
      const bool free = !context.monochrome && !ownFill;
      look.drawing = drawingColours(context, look.drawing, free && m->hasColor ? m->color : look.colour,
                                    free ? nullptr : black, view.wireframeDisplay);
    }
    if (context.passKind == PassKind::Multiply)
      for (int i = 0; i < 3; ++i)
        look.colour[i] = m->hasColor && !context.monochrome ? m->diffuse[i] : look.colour[i] * m->diffuseCoef;
    if (takesPassColour()) return;

    // Materials are shared by elements of many colours.
    LitMaterial& lit = look.material = *m;
    lit.diffuse[3] = look.alpha = opacity;
    const bool fixed = overridden || context.monochrome, textured = texture && !texture->isAlphaOnly();
    if (!m->hasColor || fixed || textured) {
      const float* base = textured ? white : look.colour;
      std::copy(base, base + 3, lit.color);
      for (int i = 0; i < 3; ++i) {
        lit.diffuse[i] = base[i] * m->diffuseCoef;
        lit.ambient[i] = base[i] * m->ambientCoef;
        if (!m->hasSpecularColor) lit.specular[i] = base[i] * m->specularCoef;
      }
    }
    if (fixed) std::fill_n(lit.emissive, 3, 0.0f);
    look.light = Look::Light::Full;
  }
};

}  // namespace

Look lookOf(const RDDrawContext& context, Role role, TextureRecord* picture) {
  Look look;
  LookMaker maker{context, look};
  const RDRenderState& view = *context.renderState;
  if (role == Role::Surface && (!context.lightingAllowed || context.vectorMode)) role = Role::Area;
  look.role = role;
  if (context.requestedState & state::FixedColour) {
    std::copy_n(view.fixedColour, 4, look.colour);
    look.ownColours = false;
  } else if (context.requestedState & state::ConstantColour) {
    maker.constant(picture);
  } else if (looksLikeEdge(context, role)) {
    maker.edge();
  } else if (role == Role::Surface) {
    maker.surface(picture);
  } else if (isFace(role)) {
    maker.area(picture);
  } else {
    maker.line(picture);
  }
  look.blends = look.transparent || look.smoothing == Look::Smooth || look.alphaMode;
  // A whole picture ends at its border: there the opposite one would shine in.
  if (role == Role::Mosaic) look.sampling.repeatU = look.sampling.repeatV = false;
  look.sampling.intoPixel = intoPixel(view);
  // What fades as a whole keeps its thin parts.
  float& limit = look.sampling.alphaThreshold;
  if (look.transparent && limit == 0.2f) limit = std::max(0.2f * look.alpha, 0.01f);
  return look;
}
