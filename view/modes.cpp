#include "view/modes.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "draw/projection.h"
#include "draw/rdglib.h"
#include "frame/luminance.h"
#include "frame/window_context.h"
#include "rendara/resources.h"
#include "rendara/view.h"
#include "resources/material.h"
#include "resources/symbology.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

using namespace ModeBit;

constexpr size_t mostModes = 256;  // entries keep the row in a byte

const MatSymb* given(const MatSymb* edge) { return edge == &defaultMatSymb ? nullptr : edge; }

void unpackMonochrome(RDRenderState& state) {
  for (int i = 0; i < 3; ++i)
    state.monochromeColourF[i] = static_cast<float>(state.monochromeColour >> 8 * i & 255) / 255;
  state.monochromeBlack = state.monochromeColour == 0xFFFFFF;
}

void takeMode(RDRenderState& state, const ViewMode& mode, uint32_t asked) {
  state.attributes = mode.attributes;
  static_cast<EdgeOverride&>(state.edge) = mode.edge;
  state.monochromeColour = mode.monochromeColour;
  state.monochromeMaterial = mode.monochromeMaterial;
  state.viewAttributes = mode.viewAttributes;
  applyAttributes(state, asked);
}

// What a flag of a view-mode export adds to the attribute word.
struct ModeFlag {
  uint32_t flag, attributes;
};
constexpr ModeFlag common[] = {{2, Monochrome}, {16, SecondTextures}};
constexpr ModeFlag wireframe[] = {{1, FilledOutlines}, {0x8000, KeepMarked}};
constexpr ModeFlag shaded[] = {{1, Edges}, {4, Textures}, {8, Materials}};
constexpr ModeFlag smooth[] = {{32, Unlit}, {0x8000, KeepMarked}};

template <size_t N>
uint32_t adds(const ModeFlag (&table)[N], uint32_t flags) {
  uint32_t attributes = 0;
  for (const ModeFlag& row : table) attributes |= flags & row.flag ? row.attributes : 0;
  return attributes;
}
uint32_t commonAttributes(uint32_t flags) { return adds(common, settings().monochrome ? flags | 2 : flags); }

uint16_t wireframeAttributes(uint32_t flags) {
  return static_cast<uint16_t>(Wireframe | Textures | commonAttributes(flags) | adds(wireframe, flags));
}
uint16_t smoothAttributes(uint32_t flags) {
  return static_cast<uint16_t>(commonAttributes(flags) | adds(shaded, flags) | adds(smooth, flags));
}
uint16_t phongAttributes(uint32_t flags) {
  if (!(flags & 0x80000000)) flags = 0x8000000C;
  return static_cast<uint16_t>(Phong | commonAttributes(flags) | adds(shaded, flags));
}
uint16_t hiddenLineAttributes(uint32_t flags) {
  uint32_t attributes = HiddenLine | Edges | commonAttributes(flags) | adds(shaded, flags & ~1u);
  if (flags & 0x2000) attributes |= MarkAll;
  if (!(flags & 1)) attributes |= PaperFill | (flags & 0x4000);
  if (!(attributes & 0x4000)) attributes |= flags & KeepMarked;
  return static_cast<uint16_t>(attributes);
}

enum class WhileBusy { Apply, Refuse };

// The luminance request of a shaded view, when it has one.
std::optional<int16_t> shadedMetering() { return settings().testhdri ? std::optional<int16_t>(-1) : std::nullopt; }

// The common way of the four view-mode exports.
void setMode(RDView* handle, int32_t allViewlets, uint16_t attributes, std::optional<int16_t> metering,
             WhileBusy whileBusy) {
  RDView* view = target(handle);
  if (!view || isCapturing(*view)) return;
  RDWindowContext* window = windowOf(view);
  const bool busy = window && window->frameKind && view->asked;
  if (busy && whileBusy == WhileBusy::Refuse) return;
  if (whileBusy == WhileBusy::Apply) flushImmediateElement(*view);
  if (!busy && window && metering) window->metering = *metering;

  const auto put = [&](RDRenderState& state, uint32_t asked) {
    state.attributes = attributes;
    if (!(asked & paint::Overlay)) state.savedAttributes = attributes;  // whose end brings them back
    applyAttributes(state, asked);
  };
  put(view->renderState, busy ? view->asked : 0);
  if (allViewlets && !busy) {
    forEachViewlet(*view, [&](RDView& viewlet) { put(viewlet.renderState, 0); });
  }
}

uint32_t packRgb(const float* colour, uint32_t none) {
  if (!colour) return none;
  uint32_t packed = 0;
  for (int i = 0; i < 3; ++i) {
    const float c = colour[i] * 255;
    packed |= static_cast<uint32_t>(c > 0 ? std::min(c, 255.0f) : 0.0f) << 8 * i;
  }
  return packed;
}

float opacityLimit(double transparency) {
  const double opacity = 1 - transparency;
  return static_cast<float>(opacity > 0 ? std::min(opacity, 1.0) : 0.0);
}

}  // namespace

void applyAttributes(RDRenderState& state, uint32_t asked) {
  state.modeChanged = true;
  state.wireframeDisplay = state.attributes & Wireframe;
  state.hiddenLineDisplay = state.attributes & HiddenLine;
  state.hiddenLineFill = state.attributes & PaperFill;
  state.phongDisplay = state.attributes & Phong;
  if (asked == 0 || asked & paint::Capture) return;

  RDDrawContext& context = *state.drawContext;
  context.symbology = nullptr;
  context.textures = state.attributes & (Textures | SecondTextures);
  context.materials = state.attributes & Materials;
  context.edgesOn = state.attributes & Edges;
  context.monochrome = state.attributes & Monochrome;
  context.outlinedFills = state.attributes & FilledOutlines;
  context.markMode = state.attributes & MarkAll;
  context.lightingOn = !(state.attributes & Unlit);
  context.textAsGeometry = state.viewAttributes & ViewBit::TextAsGeometry;
  if (context.shadowPass > ShadowPass::Ambient) {
    context.markMode = 0;
    context.hasMarks = false;
  }
  // White-outs keep textures and materials: what has them is divided and stroked in its own way.
  if (asked & (paint::Metered | paint::Export | paint::WhiteOut)) context.markMode = 0;
  if (asked & paint::Metered) context.edgesOn = false;
  // What is metered is the lit scene. An export paints its pictures as plots; its paths have no light.
  const bool paths = (asked & (paint::Export | paint::Plot)) == paint::Export;
  if (!paths && !(asked & paint::WhiteOut)) switchLighting(context);
  if (context.monochrome) unpackMonochrome(state);
  updateEdgeStyle(state);

  if (context.markMode) {
    context.hasMarks = true;
  } else if (context.hasMarks && context.glib) {
    if (state.attributes & KeepMarked) {
      context.glib->beginSoftPass();  // lines that wait leave their marks
      context.glib->addStencilBits(StencilBit::Marked);
    } else {
      context.glib->removeStencilBits(StencilBit::Marked);
    }
  }
  const bool always = !context.glib || asked & (paint::Export | paint::Plot);
  const auto allows = [&](uint32_t on, uint32_t off) { return always || (state.viewAttributes & (on | off)) == on; };
  state.smoothLines = allows(ViewBit::SmoothLines, ViewBit::NoSmoothLines);
  state.smoothText = allows(ViewBit::SmoothText, ViewBit::PlainText);
  state.anchorPatterns = state.viewAttributes & ViewBit::AnchorPatterns;
}

void switchLighting(RDDrawContext& context) {
  RDRenderState& state = *context.renderState;
  if (!context.glib || !context.lightingOn || state.wireframeDisplay || state.hiddenLineDisplay || context.shadowPass)
    return;
  if (context.lightMode > 2 && !context.luminanceRequest)
    ensureToneMap(state);
  else
    state.tone.apply = state.tone.clamp = 0;
  context.glib->applyLights(context.lights.head());
}

void setShadingFlags(RDRenderState& state, uint32_t asked, uint32_t flags) {
  state.attributes = smoothAttributes(flags);
  applyAttributes(state, asked);
}

ViewMode modeOf(const RDRenderState& state) {
  return {state.attributes, state.edge, state.monochromeColour, state.monochromeMaterial, state.viewAttributes};
}

void findMode(RDRenderState& state) {
  ViewMode key = modeOf(state);
  if (!(key.attributes & Edges)) key.edge.visible = key.edge.hidden = nullptr;
  if (!(key.attributes & Monochrome)) key.monochromeColour = 0, key.monochromeMaterial = nullptr;
  const auto found = std::find(state.modes.begin(), state.modes.end(), key);
  const auto row = static_cast<size_t>(found - state.modes.begin());
  if (row == mostModes) return;
  if (found == state.modes.end()) state.modes.push_back(key);
  state.mode = static_cast<uint8_t>(row);
  state.modeChanged = false;
}

void selectMode(RDRenderState& state, size_t row, uint32_t asked) {
  state.mode = static_cast<uint8_t>(row);
  if (row >= state.modes.size() || state.drawContext->vectorMode) return;
  const ViewMode& own = *state.ownMode;
  ViewMode chosen = state.modes[row];
  // Phong display shows all in its light.
  if (own.attributes & Phong && !(chosen.attributes & Phong)) {
    if (chosen.attributes & (Wireframe | HiddenLine | PaperFill)) chosen = own;
    chosen.attributes |= Phong;
  }
  if (!(chosen.attributes & Edges)) chosen.edge = own.edge;
  if (!(chosen.attributes & Monochrome))
    chosen.monochromeColour = own.monochromeColour, chosen.monochromeMaterial = own.monochromeMaterial;
  takeMode(state, chosen, asked);
}

void exchangeModes(RDRenderState& state, uint32_t asked) {
  ViewMode& own = *state.ownMode;
  std::swap(state.mode, state.ownMode->row);
  if (state.drawContext->vectorMode) return;  // which has but one
  takeMode(state, std::exchange(own, modeOf(state)), asked);
}

void overrideEdges(RDRenderState& state, const EdgeOverride& asked) {
  static_cast<EdgeOverride&>(state.edge) = asked;
  updateEdgeStyle(state);
  state.drawContext->forgetSymbology();  // the next one gives what this leaves open
}

void updateEdgeStyle(RDRenderState& state) {
  auto& edge = state.edge;
  const RDDrawContext& context = *state.drawContext;
  state.modeChanged = true;
  // The default symbology stands for no override.
  if (!given(edge.visible)) edge.visibleOptions = 0;
  if (!given(edge.hidden)) edge.hiddenOptions = 0;
  edge.silhouettes = context.edgesOn && edge.flags & EdgeFlag::Silhouettes && !context.markMode;
  edge.ownColour = context.edgesOn && edge.flags & EdgeFlag::OwnColour;
  static_cast<EdgeStyle&>(edge) = context.edgesOn ? edgeStyleOf(state, defaultMatSymb, 1) : EdgeStyle();
}

void copySettings(RDRenderState& state, const RDRenderState& other) {
  static_cast<ViewSettings&>(state) = other;
  state.lastFrustum = other.lastFrustum;
  std::copy(other.savedPlanes, other.savedPlanes + 6, state.savedPlanes);
  state.restoreViewBounds();
  followViewport(state);
  savePlanes(state);
  state.noBoundingRanges = settings().nobrange;
  state.rangeCulling = true;
  state.drawContext->preparedEntry = state.drawContext->activeClipSet = nullptr;
  state.drawContext->clipDirty = true;
  state.tone = {};
  forgetModes(state);
  applyAttributes(state, 0);
}

void rd_viewWireframe(RDView* view, int32_t allViewlets, uint32_t flags) {
  setMode(view, allViewlets, wireframeAttributes(flags), 0, WhileBusy::Apply);
}

void rd_viewSmooth(RDView* view, int32_t allViewlets, uint32_t flags) {
  setMode(view, allViewlets, smoothAttributes(flags), shadedMetering(), WhileBusy::Apply);
}

void rd_viewPhong(RDView* view, int32_t allViewlets, uint32_t flags) {
  setMode(view, allViewlets, phongAttributes(flags), shadedMetering(), WhileBusy::Refuse);
}

void rd_viewRasterHLine(RDView* view, int32_t allViewlets, uint32_t flags) {
  setMode(view, allViewlets, hiddenLineAttributes(flags), 0, WhileBusy::Apply);
}

void rd_setEdgeStyle(RDView* handle, int32_t allViewlets, int32_t width, uint32_t lineStyle, const float* colour,
                     int32_t ownColour) {
  RDView* view = target(handle);
  if (!view) return;
  flushImmediateElement(*view);
  const uint32_t packed = packRgb(colour, 0x7F7FFF);
  const MatSymb* visible = rd_defineMatSymb(packed, packed, width, 0);
  const MatSymb* hidden = lineStyle ? rd_defineMatSymb(packed, packed, width, lineStyle) : nullptr;
  const uint16_t options = EdgeOption::Width | EdgeOption::Style | (colour ? EdgeOption::Colour : 0);
  const EdgeOverride edge{visible, hidden, options, hidden ? options : uint16_t(0),
                          ownColour ? uint16_t(EdgeFlag::OwnColour) : uint16_t(0)};
  setInAll(*view, allViewlets, [&](RDRenderState& state) { overrideEdges(state, edge); });
}

void rd_setEdgePatternScale(RDView* handle, double scale) {
  if (RDView* view = target(handle)) view->renderState.edgePatternScale = scale > 1 ? static_cast<float>(scale) : 1.0f;
}

void rd_setHighlightMode(RDView* handle, int32_t allViewlets, uint32_t mode, const float* line, const float* fill) {
  RDView* view = target(handle);
  if (!view) return;
  const MatSymb* symbology = rd_defineMatSymb(packRgb(line, 0xFFFF7F), packRgb(fill, 0xFFFF7F), 1, 0);
  setInAll(*view, allViewlets, [&](RDRenderState& state) {
    state.highlightToOverlay = mode & 2;
    state.highlightOpaque = mode & 1;
    state.highlightSymbology = symbology;
    state.highlightMerge = merge::LineColor | merge::LineTransparency | merge::FillColor | merge::FillTransparency |
                           merge::Extended | merge::Material;
  });
}

void rd_setMonochromeStyle(RDView* handle, int32_t allViewlets, uint32_t colour, uint32_t material) {
  RDView* view = target(handle);
  if (!view) return;
  flushImmediateElement(*view);
  RenderMaterial* record = material ? referToRenderMaterial(material) : nullptr;
  setInAll(*view, allViewlets, [&](RDRenderState& state) {
    state.modeChanged = true;
    state.monochromeMaterial = record;
    state.monochromeColour = colour;
    unpackMonochrome(state);
  });
}

void rd_setHLineMaxTransparency(RDView* handle, double transparency) {
  RDView* view = target(handle);
  if (view) setInAll(*view, 1, [&](RDRenderState& state) { state.hiddenLineOpacity = opacityLimit(transparency); });
}

void rd_setShadowMaxTransparency(RDView* handle, double transparency) {
  RDView* view = target(handle);
  if (view) setInAll(*view, 1, [&](RDRenderState& state) { state.shadowOpacity = opacityLimit(transparency); });
}

void rd_setExportPlotCurveTol(RDView* handle, double tolerance) {
  RDView* view = target(handle);
  if (view) view->renderState.exportCurveTolerance = tolerance > 1 ? static_cast<float>(tolerance) : 1.0f;
}

void rd_setLTrueMinWidth(RDView* handle, int32_t width) {
  if (RDView* view = target(handle)) view->renderState.minLineWidth = static_cast<float>(std::max(1, width)) * 0.5f;
}

void rd_setRasterLineScale(RDView* handle, double scale) {
  RDView* view = target(handle);
  if (!view) return;
  const float before = view->renderState.lineScale;
  view->renderState.setLineScale(scale);
  forEachViewlet(*view, [&](RDView& viewlet) {  // those with a scale of their own keep it
    if (viewlet.renderState.lineScale == before) viewlet.renderState.lineScale = view->renderState.lineScale;
  });
}

intptr_t rd_shareAlpha(RDView* view, int32_t on) {
  if (!isLive(view) || !view->windowContext) return reinterpret_cast<intptr_t>(view);
  return view->windowContext->shareAlpha = on ? -1 : 1;
}

intptr_t rd_shareDepth(RDView* view, RDView* other) {
  if (isLive(view) && view->windowContext) {
    view->windowContext->shareDepth = other;
    return reinterpret_cast<intptr_t>(other);
  }
  return reinterpret_cast<intptr_t>(view);
}

intptr_t rd_stopPaint(RDView* view) {
  RDWindowContext* window = isLive(view) ? windowOf(view) : nullptr;
  if (window) window->stop = true;
  return reinterpret_cast<intptr_t>(window);
}
