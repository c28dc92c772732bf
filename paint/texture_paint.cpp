// Drawings become textures: an element is painted into a view that no one sees, once for each level.

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <memory>
#include <utility>

#include "base/restore.h"
#include "displaylist/cache.h"
#include "frame/pixels.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"
#include "paint/frame.h"
#include "paint/passes.h"
#include "paint/walk.h"
#include "rendara/resources.h"
#include "rendara/view.h"
#include "resources/definitions.h"
#include "resources/geometry_texture.h"
#include "resources/symbology.h"
#include "resources/texels.h"
#include "resources/texture.h"
#include "system/settings.h"
#include "view/kept.h"
#include "view/view.h"

namespace {

// In a place of its own: the dead handle of a host's view never has its address.
alignas(RDView) std::byte viewPlace[sizeof(RDView)];
RDView* textureView = nullptr;

RDView& hiddenView() {
  if (textureView) return *textureView;
  RDView* const view = std::construct_at(reinterpret_cast<RDView*>(viewPlace));
  prepareView(*view);
  view->windowContext = std::make_unique<RDWindowContext>();
  RDRenderState& state = view->renderState;
  constexpr float black[3] = {};
  setBackground(state, black);
  state.attributes = ModeBit::Wireframe | ModeBit::Textures;
  if (settings().monochrome) state.attributes |= ModeBit::Monochrome;
  state.savedAttributes = state.attributes;
  state.viewAttributes = ViewBit::Fills | ViewBit::LineStyles | ViewBit::LineWidths | ViewBit::LeastWidth |
                         ViewBit::Underlines | ViewBit::TextAsGeometry | ViewBit::NoSmoothLines | ViewBit::PlainText;
  return *(textureView = view);
}

struct Area {
  double x0, y0, x1, y1;
  double width() const { return x1 - x0; }
  double height() const { return y1 - y0; }
};

// What the view of a level shows along one side of the area. Lines go to the nearest pixel: half a texel before it each
// texel has what lies in it, and hatches go on straight from tile to tile. That both ends are seen as well costs the
// drawing a small part of a texel, of which pixels have 256.
struct Span {
  static constexpr int32_t before = 1;  // a pixel more, where dots at the beginning are not beside the view
  double from, to;

  Span(double low, double high, int32_t texels) {
    constexpr double lowWithin = 1 / 16.0, highWithin = 1 / 256.0;
    const double texel = (high - low) / (texels - lowWithin - highWithin);
    from = low + (0.5 - lowWithin - before) * texel, to = from + (before + texels) * texel;
  }
};

// The depths of its lowest and highest points, as far as views reach.
std::pair<double, double> depthsOf(const ElementRecord* element) {
  double low = HUGE_VAL, high = -HUGE_VAL;
  for (const ElementRecord& record : records(element)) {
    const double z = record.is2d() ? 0 : record.origin.z;
    low = std::min(low, z + record.rangeMin.z), high = std::max(high, z + record.rangeMax.z);
  }
  constexpr double farthest = 1e18;
  return {std::max(low, -farthest), std::min(high, farthest)};
}

// As in a list, where blank areas cover what lies lower: when a host draws an element at once they lie under the rest.
void drawElement(RDView& view, ElementRecord* element) {
  const double depth = 0;  // of flat elements
  for (ElementRecord& record : records(element))
    if (prepareRecord(&view, &record, &depth)) drawGeometry(view, record);
  recordElement(view, element, 0, nullptr, &depth);
  view.drawContext.element = nullptr;
}

int32_t paintLevel(const Paint& paint, ElementRecord* element, const Area& area, int32_t width, int32_t height) {
  RDView& view = paint.view;
  RDRenderState& state = view.renderState;
  RDWindowContext& window = *paint.window;
  const Span across(area.x0, area.x1, width), down(-area.y1, -area.y0, height);
  const double left = across.from, right = across.to, top = -down.from, bottom = -down.to;
  const auto [lowest, highest] = depthsOf(element);
  const double far = lowest - 10, near = highest + 10;
  state.viewport = {0, 0, window.width = Span::before + width, window.height = Span::before + height};
  if (state.defineFrustum({left, bottom, far}, {right, bottom, far}, {left, top, far}, {left, bottom, near}, 1, false,
                          false) == 15)
    return 15;
  setPaintRect(window, state.viewport);
  window.fullView = true;
  if (const int32_t status = bindFrame(paint, picture::Full)) return status;
  beginFrame(paint);
  view.drawContext.softTarget->watchDetail();
  drawElement(view, element);
  const int32_t later = paintDeferredPasses(paint, true);
  const int32_t ended = endFrame(paint);
  window.endFrame();
  return later ? later : ended;
}

// Paints the element into all levels. Where the largest one shows but a blur, the others are made of it.
int32_t renderToTexture(RDView& view, TextureRecord& texture, ElementRecord* element, const Area& area) {
  const bool grey = texture.bytesPerTexel == 1;
  const Restore asked(view.asked,
                      paint::IntoTexture | paint::Stepwise | paint::FromHead | paint::MainQueue | paint::Restart);
  bool isBlur = false;
  for (size_t i = 0; i < texture.levelCount; ++i) {
    const int32_t w = texture.levelWidth(i), h = texture.levelHeight(i);
    uint8_t* const texels = texture.levels[i];
    if (isBlur) {
      joinTexels(grey ? TexelJoin::SeenGrey : TexelJoin::Seen, texture.levels[i - 1], texture.levelWidth(i - 1),
                 texture.levelHeight(i - 1), texels);
      continue;
    }
    if (const int32_t status = paintLevel(openPaintOf(view), element, area, w, h)) return status;
    constexpr int32_t first = Span::before;
    const int32_t status = grey ? readDrawnPixels(view, first, first, texels, w, h)
                                : readBackPixels(view, first, first, texels, w, h, 4, 4 * w, true, true);
    if (status) return status;
    if (i > 0) continue;
    texture.colorBlock->conversionWord = view.drawContext.whites;
    isBlur = view.drawContext.softTarget->isBlur();
  }
  return 0;
}

}  // namespace

void deleteTextureView() {
  if (RDView* const view = std::exchange(textureView, nullptr)) std::destroy_at(view);
}

int32_t rd_defineGeometryTexture(uint32_t id, const char* name, RDElement* element, const double* corners,
                                 uint32_t flags, uint32_t colorTable) {
  if (!cacheOfElement(element)) return 12;
  if (!corners) return 15;
  const auto [x0, x1] = std::minmax(corners[0], corners[2]);
  const auto [y0, y1] = std::minmax(corners[1], corners[3]);
  const Area area{x0, y0, x1, y1};
  const auto isSound = [](double side) { return side > 0 && std::isfinite(side); };
  if (!isSound(area.width()) || !isSound(area.height())) return 15;

  RDView& view = hiddenView();
  if (ViewInUse::of(&view)) return 12;  // the host was asked for an image of the drawing that is being painted
  const ViewInUse inUse(&view);
  const bool grey = flags & ColorBlock::Grey;
  rd_selectColorTable(&view, colorTable);
  rd_overrideMatSymb(&view, grey ? rd_defineMatSymb(0xF0F0F0, 0xF0F0F0, 1, 0) : nullptr,
                     merge::LineColor | merge::FillColor);

  const DrawingSize size = sizeOfDrawing(area.width(), area.height());
  const auto prepare = [&](TextureRecord& texture) {
    texture.kind = TextureKind::Geometry;
    texture.load({.name = name,
                  .width = size.width,
                  .height = size.height,
                  .storageWidth = size.width,
                  .storageHeight = size.height,
                  .format = grey ? 4u : 7u,
                  .makeLevels = true});
    texture.levelCount = std::min(texture.levelCount, DrawingSize::mostLevels);
  };
  // The drawing may wear the texture, and the old texels stay when something fails.
  TextureRecord drawing;
  prepare(drawing);
  if (const int32_t status = renderToTexture(view, drawing, element, area)) return status;
  TextureRecord& texture = *definitions<TextureRecord>().define(id);
  prepare(texture);
  for (size_t i = 0; i < texture.levelCount; ++i)
    std::memcpy(texture.levels[i], drawing.levels[i],
                size_t(texture.levelWidth(i)) * size_t(texture.levelHeight(i)) * texture.bytesPerTexel);
  texture.colorBlock->blockFlags = flags;
  texture.colorBlock->conversionWord = drawing.colorBlock->conversionWord;
  return 0;
}

// The largest size is the only one.
void rd_setGeoTextureMaxSize(int32_t) {}
