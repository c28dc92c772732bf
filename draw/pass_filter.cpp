// Decides what of an element is drawn in this pass, and what in which later one.
#include <algorithm>

#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/rdfx.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"

namespace {

constexpr int32_t partsDiffer = -16;
constexpr int32_t softPass = 1;
constexpr float invisible = 0.003f;  // below this opacity nothing is drawn

// The material that says how transparent a fill is.
const RenderMaterial* fillMaterial(const RDDrawContext& context, bool strict) {
  const RDRenderState& view = *context.renderState;
  RenderMaterial* own = context.symbology->renderMaterial;
  if (context.materials && !strict) {
    if (context.monochrome && view.monochromeMaterial) return view.monochromeMaterial;
    if (own) return own;
    return defaultRenderMaterial.transparency >= 0.001f ? &defaultRenderMaterial : nullptr;
  }
  const bool counts = !(context.requestedState & state::Override) &&
                      (view.hiddenLineDisplay || (context.materials && !view.wireframeDisplay && strict));
  return counts ? own : nullptr;
}

// Whether the outline of a filled area looks different from the area.
bool outlineShows(const RDDrawContext& context) {
  const MatSymb& s = *context.symbology;
  const bool hatched = context.fillTexture && context.fillTexture->isAlphaOnly();
  return s.lineColor != s.fillColor || (s.width > 1 && context.renderState->viewAttributes & ViewBit::LineWidths) ||
         context.lineStyle || hatched || context.requestedState & state::Background;
}

// Gives each part to the pass that its transparency asks for.
void sortByPass(const RDDrawContext& context, const Transparency& codes, PassSwitches& p) {
  const auto now = static_cast<int32_t>(context.deferredPass);
  const auto passOf = [&](int32_t code) { return code == now ? 1 : now == 0 ? -code : 0; };
  if (context.passKind == PassKind::AtOnce) {
    p.raster = -1;
  } else if (codes.line == 3) {
    if (now == 3) return;
    p.text = p.fill = p.line = passOf(3);
    p.boundary = 0;
  } else {
    p.fill = passOf(codes.fill);
    if (context.meterPass) return;
    p.text = passOf(codes.text);
    p.line = passOf(codes.line);
    if (p.boundary) p.boundary = passOf(codes.boundary);
  }
}

// Whether wireframe display draws the outline of a filled area together with the area.
bool drawsFilledOutline(const RDDrawContext& context, bool strict) {
  if (!context.locate.mode && context.outlinedFills && outlineShows(context)) return true;
  // The outline of a fill that is painted later is drawn by itself. Exports have but one pass, as have the pictures
  // that are painted for them. In lists that paint in order no fill waits.
  const bool inOrder = context.renderState->order != ListOrder::ByDepth;
  const bool whiteOut = context.requestedState & state::Background;
  const bool atOnce = context.vectorMode || context.exportFlags || whiteOut;
  if (context.passKind != PassKind::RecordTexture && (!atOnce || inOrder)) return false;
  const Transparency codes = transparencyCodes(context, fillMaterial(context, strict));
  return codes.fill != codes.line;
}

void setAll(PassSwitches& p, int32_t word) { p.text = p.fill = p.outline = p.line = word; }

// Vector output sends everything in one pass.
void choosePartsForHost(const RDDrawContext& context, bool strict, PassSwitches& p) {
  const Transparency codes = transparencyCodes(context, fillMaterial(context, strict));
  if (codes.fillAlpha < invisible) p.fill = 0;
  if (codes.highlighted) p.visibleEdges = p.hiddenEdgeDefault = 1;
}

// When wireframe display draws the outline of a filled area: over its fill. Where that waits for a later pass, so does
// the outline. But of glass only the nearest is blended: there the outline comes at once, and once more over the fill.
int32_t passOfFilledOutline(const RDDrawContext& context, const Transparency& codes, const PassSwitches& p) {
  if (codes.fill == codes.line || context.passKind == PassKind::AtOnce) return p.line ? p.filledOutline : 0;
  if (codes.fill < codes.line) return p.line;
  if (codes.fill == 1) return p.fill;
  return p.line ? p.line : context.passKind == PassKind::Blend;
}

// The answer of choosePasses for parts that each have their pass.
int32_t passOfAll(const PassSwitches& p) {
  const int32_t parts[] = {p.line, p.fill, p.text, p.boundary};
  if (p.outline == 1 || std::find(std::begin(parts), std::end(parts), 1) != std::end(parts)) return 1;
  int32_t later = 0;
  for (const int32_t part : parts) {
    if (part && later && part != later) return partsDiffer;
    if (part) later = part;
  }
  return later;
}

}  // namespace

bool outlinesFill(const RDDrawContext& context) {
  if (context.outlinedFills) return outlineShows(context);
  const Transparency codes = transparencyCodes(context, fillMaterial(context, true));
  return codes.fill != codes.line;  // in a pass of its own
}

float halfEdgeWidth(const RDDrawContext& context) {
  const RDRenderState& view = *context.renderState;
  if (!(view.attributes & ModeBit::Edges)) return 0;
  if (view.edge.visibleOptions & EdgeOption::Width) return float(view.edge.width) * 0.5f;
  return context.halfWidth();
}

bool waitsLikeGlass(const RDDrawContext& context, Role role, const TextureRecord* picture) {
  constexpr uint16_t seenThrough = 2;  // else it is cut out
  const RDRenderState& view = *context.renderState;
  if (view.order != ListOrder::ByDepth) return false;
  // These are as transparent as the fill colour, where a material says so of lit faces.
  float tint[4];
  const bool isTinted = role == Role::Mosaic || role == Role::ColouredMesh;
  if (isTinted && resolveFillColour(context, tint, nullptr, nullptr, nullptr, true)) return true;
  if (!picture || picture->alphaMode != seenThrough || !view.phongDisplay) return false;
  const LightRecord* light = context.lights.head();
  while (light && !light->castsShadows) light = light->next;
  return light;
}

int32_t passOfFill(const RDDrawContext& context, Role role, const TextureRecord* picture) {
  const int32_t fill = context.pass.fill;
  const bool comesAtOnce = !context.symbology || context.passKind >= PassKind::AtOnce || context.locate.mode ||
                           context.vectorMode || context.meterPass || context.requestedState & state::ConstantColour;
  if (comesAtOnce || !waitsLikeGlass(context, role, picture)) return fill;
  const Transparency codes = transparencyCodes(context, fillMaterial(context, false));
  const int32_t glass = passOfGlass(*context.renderState), now = int32_t(context.deferredPass);
  if (codes.fill >= glass || codes.fillAlpha < invisible) return fill;
  return now == glass ? 1 : now ? 0 : -glass;
}

float transparencyOf(const RDDrawContext& context, Role picture) {
  const MatSymb* const symbology = context.symbology;
  const bool filled = picture == Role::Picture && !(context.requestedState & state::Override);
  return !symbology ? 0 : filled ? symbology->fillRgba[3] : symbology->lineRgba[3];
}

int32_t RDDrawContext::choosePasses() {
  const RDRenderState& view = *renderState;
  PassSwitches& p = pass;
  setAll(p, 1);
  p.raster = p.filledOutline = p.boundary = p.hiddenEdgeDefault = p.hiddenEdges = p.visibleEdges = 0;
  if (drawingClipMask) {
    p.outline = 0;
    return 1;
  }
  if (!symbology || requestedState & state::FixedColour) return 1;
  const MatSymb& s = *symbology;
  const bool strict = view.wireframeDisplay || view.hiddenLineDisplay || stencilDrawState ||
                      view.attributes & ModeBit::Unlit || s.flags & symb::Light;
  const bool locating = locate.mode;

  if (meterPass) {
    setAll(p, 0);
    if (strict) return 0;
    p.fill = 1;
  } else if (view.wireframeDisplay) {
    p.visibleEdges = p.hiddenEdgeDefault = 1;
    p.filledOutline = drawsFilledOutline(*this, strict);
  } else if (!locating && shadowPass != ShadowPass::Volume) {
    p.visibleEdges = p.hiddenEdgeDefault = edgesOn;
  }

  if (passKind == PassKind::RecordTexture) {
    if (view.wireframeDisplay && fillHidden) p.fill = 0;
    return 1;
  }
  if (vectorMode) {
    choosePartsForHost(*this, strict, p);
    return 1;
  }
  p.raster = 1;
  if (view.viewAttributes & ViewBit::SoftBoundaries && !view.phongDisplay && !meterPass && !(s.flags & symb::Light))
    p.boundary = 1;

  Transparency codes;
  const RenderMaterial* ofFill = nullptr;
  if (!locating && !(requestedState & state::ConstantColour)) {
    ofFill = fillMaterial(*this, strict);
    codes = transparencyCodes(*this, ofFill);
    if (codes.fillAlpha < 0.99f) p.boundary = 0;
    if (codes.highlighted) p.visibleEdges = p.hiddenEdgeDefault = 1;
    sortByPass(*this, codes, p);
  }

  if (codes.lineAlpha < invisible) {
    p.filledOutline = p.line = p.text = 0;
    if (edgesOn && !view.hiddenLineDisplay && !(view.edge.visibleOptions & EdgeOption::Colour)) p.outline = 0;
  }
  if (shadowPass > ShadowPass::Ambient) p.line = p.text = 0;
  if (lineOrder == LineOrder::Marked) p.line = p.line == -softPass, p.text = 0;
  if (shadowPass == ShadowPass::Volume) {
    if ((ofFill && !ofFill->optionClear) || codes.fillAlpha < view.shadowOpacity)
      p.raster = p.filledOutline = p.fill = p.visibleEdges = p.hiddenEdgeDefault = 0;
    // What is painted later is not in the depth buffer yet.
    if (fx) fx->setShadowOption(int32_t(shadowSlot) < codes.fill);
  }
  if (p.outline) {
    if (view.wireframeDisplay) {
      p.outline = p.line;
      p.filledOutline = passOfFilledOutline(*this, codes, p);
    } else if (codes.highlighted && !edgesOn) {
      p.outline = p.line;  // no edge: it waits for the lights as other lines do
    } else {
      p.outline = passKind == PassKind::Multiply ? 0 : p.fill == -2 ? 1 : p.fill;
    }
  }
  if (codes.fillAlpha < invisible) p.raster = p.fill = 0;

  if (codes.line == 3 || passKind == PassKind::AtOnce) return p.fill ? p.fill : p.line;
  return passOfAll(p);
}

int32_t RDDrawContext::acceptRasterElement(const TextureRecord* texture) const {
  const Role role = texture ? pictureRole(*texture) : Role::Area;
  // Icons go by the line colour: they are seen where the fill is not.
  const bool alone = role == Role::Icon && !pass.raster && !pass.fill && !vectorMode;
  if ((!pass.raster && !alone) || role == Role::Area || role == Role::Mosaic) return passOfFill(*this, role, texture);
  if (meterPass || shadowPass == ShadowPass::Volume) return 0;
  if (pass.raster < 0 || (alone && passKind >= PassKind::AtOnce)) return 1;
  if (locate.mode || requestedState & state::ConstantColour) return 1;  // whatever is seen through it
  const int32_t glass = passOfGlass(*renderState);
  int32_t code = std::min<int32_t>(texture->alphaMode, glass);
  if (transparencyOf(*this, role) > 0.01f) code = glass;
  if (requestedState & state::Override && renderState->highlightToOverlay) code = 3;
  if (code == static_cast<int32_t>(deferredPass)) return 1;
  return deferredPass ? 0 : -code;
}
