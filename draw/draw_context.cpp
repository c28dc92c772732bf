// What of a symbology is drawn in this view, and what the back end or the host of an export is told of it.
#include <algorithm>

#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/page_piece.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "draw/texture_choice.h"
#include "resources/light.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "resources/texture.h"

namespace {

uint32_t styleOf(const MatSymb* symbology) { return symbology && symbology->lineStyle ? symbology->lineStyle->id : 0; }

// Of a line, in pixels of a drawing that no scale widens.
int32_t plainWidth(const RDRenderState& view, const MatSymb& symbology) {
  return view.viewAttributes & ViewBit::LineWidths ? symbology.width : std::min(symbology.width, 1);
}

// Of a line, in pixels of the page; 0 for the host's own thinnest.
int32_t exportWidth(const RDRenderState& view, const MatSymb& symbology) {
  const float scale = view.dashScale();
  if (symbology.flags & symb::WidthDefaulted && scale == 1) return 0;
  return toPixel(float(plainWidth(view, symbology)) * scale + 0.5f);
}

// What the host of an export is told of this look.
ExportLooks exportLooks(const RDDrawContext& context) {
  const Look& look = context.look;
  const MatSymb& s = *context.symbology;
  const RDRenderState& view = *context.renderState;
  const float transparency = look.transparent ? 1 - look.colour[3] : 0;
  ExportLooks told;
  told.line = told.fill = packedColour(look.colour) | uint32_t(channelToByte(transparency)) << 24;
  if (isFace(look.role)) {
    told.width = 1;
    told.materialId = s.renderMaterial ? static_cast<int32_t>(s.renderMaterial->id) : 0;
  } else {
    told.style = look.style, told.bit = view.dashScale();
  }
  if (look.role == Role::Edge) told.bit *= view.edgePatternScale, told.inDashes = view.edgePatternScale != 1;
  if (looksLikeEdge(context, look.role)) {
    const MatSymb* const wide = view.edge.visibleOptions & EdgeOption::Width ? view.edge.visible : &s;
    told.width = wide ? std::max(exportWidth(view, *wide), 1) : 1;
    return told;
  }
  if (!isFace(look.role)) told.width = exportWidth(view, s);
  told.extendedId = s.extSymbology ? static_cast<int32_t>(s.extSymbology->id) : 0;
  return told;
}

}  // namespace

float RDDrawContext::halfWidth() const {
  constexpr float widest = 1023.0f;
  if (!symbology) return 0.5f;
  return std::min(renderState->lineScale * static_cast<float>(plainWidth(*renderState, *symbology)), widest);
}

EdgeStyle edgeStyleOf(const RDRenderState& view, const MatSymb& symbology, int32_t width) {
  const auto& asked = view.edge;
  const bool ownStyle = asked.flags & EdgeFlag::SymbologyStyle && symbology.lineStyle;
  const auto widthFrom = [&](uint16_t options, const MatSymb* other, bool scaled) {
    constexpr float widest = 2047;
    if (!other || !(options & EdgeOption::Width)) return static_cast<uint16_t>(std::max(width, 1));
    const float half = scaled ? view.lineScale * static_cast<float>(other->width) : view.lineScale;
    return static_cast<uint16_t>(std::min(half * 2 + 0.5f, widest));
  };
  const auto styleFrom = [&](uint16_t options, const MatSymb* other) {
    return styleOf(!ownStyle && options & EdgeOption::Style ? other : &symbology);
  };
  EdgeStyle edge;
  edge.width = widthFrom(asked.visibleOptions, asked.visible, view.viewAttributes & ViewBit::LineWidths);
  if (asked.silhouettes) return edge;
  if (view.viewAttributes & ViewBit::LineStyles) edge.style = styleFrom(asked.visibleOptions, asked.visible);
  if (!asked.hidden || asked.hidden == &defaultMatSymb) return edge;
  edge.hiddenWidth = std::min(widthFrom(asked.hiddenOptions, asked.hidden, true), edge.width);
  edge.hiddenStyle = edge.style && !ownStyle ? edge.style : styleFrom(asked.hiddenOptions, asked.hidden);
  return edge;
}

void RDDrawContext::setDrawSymbology() {
  const RDRenderState& view = *renderState;
  static_cast<SymbologyInView&>(*this) = {.edge = view.edge};
  if (!symbology) return;
  const MatSymb& s = *symbology;
  lightingAllowed = !view.wireframeDisplay && !view.hiddenLineDisplay && lightingOn && !(s.flags & symb::Light);

  const auto width = static_cast<int32_t>(halfWidth() * 2 + 0.5f);
  if (s.width && view.viewAttributes & ViewBit::LineStyles) lineStyle = s.lineStyle;
  const ExtSymbology* extended = s.extSymbology;
  const TextureChoice choice = chooseTextures(*this, s);
  lineTexture = choice.line;
  fillTexture = choice.fill, textureMapping = choice.fillMapping;
  outlineTexture = choice.outline, outlineMapping = choice.outlineMapping;
  materialTexture2 = choice.hiddenLine;
  if (choice.unlit) lightingAllowed = false;
  fillHidden = s.flags & symb::FillInvisible || !(view.viewAttributes & ViewBit::Fills || s.flags & symb::Blank);

  if (edgesOn) {
    edge = edgeStyleOf(view, s, width);
    if (edge.width > 1) edgeMethod = LineMethod::BackEnd;
    if (view.edge.ownColour) return void(lineMethod = edgeMethod);
  }
  if (s.flags & symb::WorldWidth || (view.plotBound && width >= 2)) {
    lineMethod = LineMethod::Stroker;
  } else if (lineStyle || width >= 2) {
    lineMethod = LineMethod::BackEnd;
  }
  if (lineTexture ||
      (extended && (!extended->dashes.empty() || extended->finishes & (finish::JoinMask | finish::CapMask))))
    lineMethod = LineMethod::Stroker;
}

bool RDDrawContext::showsTexels() const {
  return fillTexture && fx->wanted().picture() && shadowPass != ShadowPass::Volume;
}

bool RDDrawContext::hasWorldSizeTexture() const { return textureMapping && textureMapping->kind & 0x1; }

void RDDrawContext::resetPaint() {
  static_cast<PaintPass&>(*this) = {};
  static_cast<ClipsInForce&>(*this) = {};
  static_cast<DrawnElement&>(*this) = {};
  static_cast<DrawnLooks&>(*this) = {};
}

void RDDrawContext::resetDrawState(uint32_t word) {
  requestedState = word;
  symbology = nullptr;
  setDrawSymbology();
}

void RDDrawContext::use(Role role, TextureRecord* picture) {
  if (locate.mode || shadowPass == ShadowPass::Volume) {
    look = {};
    look.role = role;
    return;
  }
  look = lookOf(*this, role, picture);
  if (vectorMode) {
    const ExportCallbacks& host = renderState->exports;
    const bool isPane = fx && host.polygons && isFace(role) && pieceOf(*this) == PagePiece::Glass;
    if (isPane && !fx->keepsFills()) fx->sendLines();  // which show through it
    if (symbology && !exportState) looks = exportLooks(*this), host.send(looks);
    return;
  }
  if (passKind == PassKind::RecordTexture) {
    if (look.texture) passTexture = look.texture;
    // What has no symbology is no part of the picture: it covers the page, or marks its border.
    if (symbology && isFace(look.role) && look.role != Role::Surface) passTransparency = look.leftToHost;
  }
  glib->setLook(look);
}
