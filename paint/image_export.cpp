// Pictures in vector output: what paths cannot show is painted, tile by tile, and handed to the host.

#include <algorithm>
#include <cmath>

#include "base/restore.h"
#include "display/display_context.h"
#include "displaylist/display_list.h"
#include "displaylist/image_tiles.h"
#include "draw/colour.h"
#include "draw/page_piece.h"
#include "draw/project.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "frame/copy_frame.h"
#include "frame/window_context.h"
#include "paint/clip_switch.h"
#include "paint/damage.h"
#include "paint/export.h"
#include "paint/frame.h"
#include "resources/symbology.h"
#include "resources/texture.h"
#include "view/modes.h"

namespace {

// Bits of RDDrawContext::exportFlags.
enum : uint32_t { OnGround = 0x2, PlacesTiles = 0x10, PlacesMosaics = 0x20, PlacesRasters = 0x40, LeftToRight = 0x100 };

bool isPlacedByHost(uint32_t flags, GeomCode code, const GeomByType& kind) {
  if (code == GeomCode::ImageTile) return flags & PlacesTiles;
  if (code != GeomCode::Mosaic) return false;
  const bool transient = kind.texture && kind.texture->kind == TextureKind::TransientRaster;
  return flags & (transient ? PlacesMosaics | PlacesRasters : PlacesMosaics);
}

void sendPlace(RDView& view, const GeomByType& kind) {
  RDDrawContext& context = view.drawContext;
  const ExportCallbacks& exports = view.renderState.exports;
  Vec3f corners[4];
  std::transform(kind.corners, kind.corners + 4, corners, [&](const Vec3f& p) { return context.placement.toView(p); });
  uint32_t clipStates = 0;
  if (exports.clip) {
    clipStates = drawAsClipPath(view, [&] {
      constexpr uint16_t around[] = {0, 1, 3, 2};
      DisplayContext& clip = *context.displayContext;
      if (clip.clipPathMode()) {
        clip.setPointArrays(4, corners, nullptr, nullptr, nullptr);
        return clip.drawIndexedFaces(false, true, TriFaceGroup::Quads, 4, around);
      }
      context.fx->setTransformPoints(false);
      context.fx->faces(
          {.kind = FaceKind::Quads, .indexCount = 4, .indices = around, .vertexCount = 4, .positions = corners});
    });
    if (!clipStates) return;  // nothing of it is seen
  }
  Vec2f points[4];
  projectPointsToPixels2d(context, 4, corners, points);
  const auto [left, right] = std::minmax({points[0].x, points[1].x, points[2].x, points[3].x});
  const auto [bottom, top] = std::minmax({points[0].y, points[1].y, points[2].y, points[3].y});
  const double corner0[] = {left, top}, corner1[] = {right, bottom};
  exports.raster(corner0, corner1, 0, 0, 0, 0, 0, nullptr, 0, int32_t(context.entryGroup));
  popClipStates(view.renderState, clipStates);
}

// The part of an area of the buffers that something was drawn on.
Rect drawnPart(const RDSoftwareSurface& surface, const Rect& area) {
  const float* const depth = surface.depthsOf(area);
  const auto isDrawn = [](float d) { return d != RDSoftwareSurface::emptyDepth; };
  int32_t left = area.w, right = 0, top = area.h, bottom = 0;
  for (int32_t y = 0; y < area.h; ++y) {
    const float* const row = depth + size_t(area.y + y) * size_t(surface.width) + area.x;
    const float* const first = std::find_if(row, row + area.w, isDrawn);
    if (first == row + area.w) continue;
    const float* last = row + area.w;
    while (!isDrawn(last[-1])) --last;
    left = std::min(left, int32_t(first - row)), right = std::max(right, int32_t(last - row));
    top = std::min(top, y), bottom = y + 1;
  }
  return {area.x + left, area.y + top, std::max(right - left, 0), std::max(bottom - top, 0)};
}

// Where a picture is to be seen, in pixels of the view: `scale` of them are one of the page, which is that high.
Rect pixelsAround(const CoveredPicture& picture, int32_t pageHeight, double scale) {
  const auto& [x, y, w, h] = picture.box;
  const double cell = picture.cell * scale, bottom = pageHeight * scale - y * cell;
  const int32_t left = toPixel(x * cell) - 1, top = toPixel(bottom - h * cell) - 1;
  return {left, top, toPixel((x + w) * cell) + 2 - left, toPixel(bottom) + 2 - top};
}

// Leaves of an area what is to be seen of a picture. `place` says where on the page a pixel lies.
Rect keepSeen(RDSoftwareSurface& surface, const Rect& area, const CoveredPicture& picture,
              FunctionRef<Vec2d(int32_t x, int32_t y)> place) {
  uint32_t* const pixels = surface.bits();
  int32_t left = area.x + area.w, right = area.x, top = area.y + area.h, bottom = area.y;
  for (int32_t y = area.y; y < area.y + area.h; ++y)
    for (int32_t x = area.x; x < area.x + area.w; ++x) {
      const Vec2d at = place(x, y);
      if (!picture.isSeen(at.x, at.y)) {
        pixels[size_t(y) * size_t(surface.width) + size_t(x)] = 0;
        continue;
      }
      left = std::min(left, x), right = std::max(right, x + 1), top = std::min(top, y), bottom = y + 1;
    }
  return {left, top, std::max(right - left, 0), std::max(bottom - top, 0)};
}

// How many colours the texels of a picture can have, when there is a table of them.
uint32_t formatOf(const TextureRecord* texture) {
  if (!texture) return 0;
  if (texture->kind >= TextureKind::TwoColourImageTile && texture->kind <= TextureKind::ImageTile)
    return uint32_t(currentColorTableSize());
  return texture->bytesPerTexel == 1 && !texture->alphaMode ? 256 : 0;
}

// Paints in place of vector output while it lives.
class PaintingAside {
 public:
  PaintingAside(RDView& view, RDWindowContext& window, bool onGround, bool linesWait)
      : view_(view),
        window_(window),
        vectors_((linesWait ? void() : sendLines(view.drawContext), view.drawContext)),
        damage_(window.damage),
        metering_(window.metering),
        alpha_(window.shareAlpha, 0),
        asked_(view.asked),
        sides_(view.renderState.sidePlaneRect) {
    // What waits stays with its effects, which nobody else may get meanwhile.
    if (std::exchange(view.drawContext.fx, nullptr)) vectors_.fx->attach(&vectors_, FxMode::Vectors);
    window.damage = {};
    view.drawContext.vectorMode = false;
    view.asked |= paint::Plot;
    if (!onGround) view.asked |= paint::RecordTexture, window.metering = 0;
    view.renderState.restoreViewBounds();
  }
  ~PaintingAside() {
    RDRenderState& state = view_.renderState;
    RDDrawContext& context = view_.drawContext;
    window_.endFrame();
    window_.metering = metering_;
    window_.damage = damage_;
    view_.asked = asked_;
    state.setSidePlanes(sides_);
    releaseEffects(context);  // of a frame that broke off
    // The back end and the stamps go on; what was made for the frames is not for the paths.
    static_cast<BoundTarget&>(vectors_) = context;
    vectors_.placement.stamp = context.placement.stamp + 1;
    context = std::move(vectors_);
    context.preparedEntry = nullptr;
    context.clipDirty = true;
    context.forgetSymbology();
    applyAttributes(state, asked_);
    context.fx ? context.fx->attach(&context, FxMode::Vectors) : bindEffects(context, FxMode::Vectors);
  }
  PaintingAside(const PaintingAside&) = delete;
  PaintingAside& operator=(const PaintingAside&) = delete;

 private:
  static void sendLines(RDDrawContext& context) { context.fx->sendLines(), releaseEffects(context); }

  RDView& view_;
  RDWindowContext& window_;
  RDDrawContext vectors_;
  const DamageRecord damage_;
  const int16_t metering_;
  const Restore<int32_t> alpha_;  // that of the page: pictures have their own
  const uint32_t asked_;
  const Rect sides_;
};

// A frame of one tile of the page: what of a part of it was drawn on, in the buffers. Nothing when it cannot be
// painted.
Rect paintTile(const Paint& paint, const Rect& tile, const Rect& part, FunctionRef<void()> draw) {
  RDView& view = paint.view;
  RDWindowContext& window = *paint.window;
  RDDrawContext& context = view.drawContext;
  RDView& owner = view.windowContext ? view : *view.parent;
  setPaintRect(window, part, tile);
  window.fullView = true;
  if (bindFrame(openPaintOf(owner), picture::Full)) return {};
  static_cast<BoundTarget&>(context) = owner.drawContext;
  beginFrame(paint);
  context.passKind = paint.asked & paint::RecordTexture ? PassKind::RecordTexture : PassKind::AtOnce;
  const Restore hard(view.renderState.smoothLines, false);  // in one pass no fill gets under soft borders
  const Restore order(context.overlayLevel, 1);
  draw();
  endFrame(paint);
  currentPixels(view.renderState, *window.frame);
  return drawnPart(*window.frame->software, {part.x - tile.x, part.y - tile.y, part.w, part.h});
}

}  // namespace

static bool isArea(RDGeom& geometry) {
  GeomByType kind;
  const GeomCode code = geometry.classify(kind);
  return code == GeomCode::Shape || code == GeomCode::FullEllipse || code == GeomCode::ComplexShape;
}

// Only wireframe display heeds the fill word.
bool showsFill(const RDDrawContext& context, RDGeom& geometry) {
  return geometry.isFilled() || (!context.renderState->wireframeDisplay && (isArea(geometry) || isSolid(geometry)));
}

bool isTexturedFill(const RDDrawContext& context, RDGeom& geometry) {
  if (!context.fillTexture || (context.renderState->wireframeDisplay && context.fillHidden)) return false;
  return showsFill(context, geometry);
}

static bool isTexturedLine(const RDDrawContext& context, RDGeom& geometry) {
  if (!paintsLines(context)) return false;
  GeomByType kind;
  const GeomCode code = geometry.classify(kind);
  if (code == GeomCode::Wire || code == GeomCode::Spline || code == GeomCode::ArcEllipse) return true;
  return isArea(geometry) && !showsFill(context, geometry);
}

bool isTexturedBorder(const RDDrawContext& context, RDGeom& geometry) {
  if (!context.renderState->wireframeDisplay || !paintsLines(context)) return false;
  const bool shows = context.pass.filledOutline || context.element->flags & ElementFlag::NoHiddenEdges;
  return shows && geometry.isFilled() && isArea(geometry);
}

bool isText(RDGeom& geometry) {
  GeomByType kind;
  return geometry.classify(kind) == GeomCode::Text;
}

bool isImage(RDGeom& geometry) {
  GeomByType kind;
  const GeomCode code = geometry.classify(kind);
  return code == GeomCode::Mosaic || code == GeomCode::ImageTile || code == GeomCode::Icon;
}

bool isPicture(const RDDrawContext& context, RDGeom& geometry) {
  return isImage(geometry) || isTexturedFill(context, geometry) || isTexturedLine(context, geometry);
}

Part::Kind wayToHost(const RDDrawContext& context, RDGeom& geometry) {
  if (!isPicture(context, geometry)) return Part::Paths;
  GeomByType kind;
  const GeomCode code = geometry.classify(kind);
  if (isPlacedByHost(context.exportFlags, code, kind)) return Part::Places;
  const float apart = transparencyOf(context, Role::Icon) - transparencyOf(context, Role::Picture);
  return code == GeomCode::Icon && std::fabs(apart) > 0.01f ? Part::Icons : Part::Pictures;
}

bool isOfPart(const Part& part, const RDDrawContext& context, RDGeom& geometry) {
  switch (part.kind) {
    case Part::Texts:
      return isText(geometry);
    case Part::Outlines:
      return isPicture(context, geometry);
    case Part::Borders:
      return isTexturedBorder(context, geometry);
    default:
      return wayToHost(context, geometry) == part;
  }
}

PictureScale::PictureScale(RDView& view) : state_(view.renderState), viewport_(state_.viewport), def_(state_.def) {
  if (!(view.asked & paint::Export) || !state_.exports.raster || state_.plotScale > 0.99) return;
  const double scale = state_.plotScale;
  // To whole pixels. Returns how far the middle lies beyond theirs.
  const auto place = [scale](int32_t& from, int32_t& size) {
    const double middle = (from + size / 2.0) * scale;
    size = std::max(toPixel(size * scale + 0.5), 1);
    from = toPixel(std::floor(middle - size / 2.0 + 0.5));
    return float(middle - (from + size / 2.0));
  };
  const float right = place(state_.viewport.x, state_.viewport.w), down = place(state_.viewport.y, state_.viewport.h);
  state_.updatePixelScales();
  // Pixels are seen at a corner, which is farther from the middle of a larger one.
  const Vec2f corner = intoPixel(state_) * float(1 - scale);
  moveView({right - corner.x, corner.y - down});
  state_.pixelsPerTexel = float(scale);
  view.drawContext.preparedEntry = nullptr;  // made for the other definition
}

// By less than a pixel or two, to the right and up on the page.
void PictureScale::moveView(Vec2f way) {
  ViewDefinition& def = state_.def;
  if (state_.plotRotated && !def.perspective) way = turned(state_.plotInverse, way);
  const float x = way.x / state_.pixelsPerUnit[0], y = way.y / state_.pixelsPerUnit[1];
  if (def.perspective)
    def.xMin -= x, def.xMax -= x, def.yMin -= y, def.yMax -= y;
  else
    def.origin -= def.rows[0] * double(x) + def.rows[1] * double(y);
}

PictureScale::~PictureScale() {
  state_.pixelsPerTexel = 1;
  if (state_.viewport == viewport_) return;
  state_.viewport = viewport_, state_.def = def_;
  state_.drawContext->preparedEntry = nullptr;
  state_.updatePixelScales();
}

void sendPlaces(RDView& view, DisplayEntry& entry, const Part& part) {
  if (!view.drawContext.pass.fill || !enterElement(view, entry)) return;
  for (RDGeom* geometry = part.firstOf(*entry.record); geometry != part.end; geometry = geometry->next) {
    GeomByType kind;
    if (belongsTo(part, view.drawContext, *geometry)) geometry->classify(kind), sendPlace(view, kind);
  }
}

void paintPictures(RDView& view, DisplayEntry& entry, bool linesWait, const CoveredPicture* seenPart,
                   FunctionRef<void()> draw) {
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  RDWindowContext& window = *windowOf(&view);
  const uint32_t flags = context.exportFlags;
  const bool onGround = flags & OnGround;
  const PaintingAside aside(view, window, onGround, linesWait);
  const PictureScale coarser(view);
  const double scale = state.plotScale > 0.99 ? 1 : state.plotScale;
  const auto scaled = [scale](int32_t n) { return toPixel(n * scale + 0.5); };
  context.damageRecord = &window.damage;
  const bool entered = enterElement(view, entry);
  context.damageRecord = nullptr;
  if (!entered) return;
  const Rect page = clipToBox(state, {0, 0, scaled(window.pageWidth), scaled(window.pageHeight)});
  Rect seen = intersection(page, pixelsOf(window.damage, state));
  if (seenPart) seen = intersection(seen, pixelsAround(*seenPart, window.pageHeight, scale));
  if (seen.w <= 0 || seen.h <= 0) return;

  const auto send = [&](const Rect& tile) {
    Rect part = paintTile(openPaintOf(view), tile, intersection(tile, seen), draw);
    if (seenPart && part.w > 0)
      part = keepSeen(*window.frame->software, part, *seenPart, [&](int32_t x, int32_t y) {
        return Vec2d{(tile.x + x) / scale, window.pageHeight - (tile.y + y) / scale};
      });
    if (part.w <= 0) return;
    const double left = (tile.x + part.x) / scale, top = window.pageHeight - (tile.y + part.y) / scale;
    const double corner0[] = {left, top}, corner1[] = {left + part.w / scale, top - part.h / scale};
    state.exports.raster(corner0, corner1, part.x, part.y, part.w, part.h, onGround ? 0 : formatOf(context.passTexture),
                         window.frame->software->bits(), context.passTransparency, int32_t(entry.id));
  };
  const int32_t w = std::min(window.width, page.x + page.w), h = std::min(window.height, page.y + page.h);
  bool backwards = false;
  for (int32_t y = seen.y / h * h; y < seen.y + seen.h; y += h) {
    const int32_t first = seen.x / w * w, last = (seen.x + seen.w - 1) / w * w;
    for (int32_t x = first; x <= last; x += w) send({backwards ? last - (x - first) : x, y, w, h});
    backwards = !backwards && !(flags & LeftToRight);
  }
}
