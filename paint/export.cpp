// Plots in tiles, and exports, which send what the view shows to the host as paths.

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/restore.h"
#include "displaylist/display_list.h"
#include "displaylist/image_tiles.h"
#include "draw/colour.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "frame/window_context.h"
#include "paint/clip_switch.h"
#include "paint/export.h"
#include "paint/frame.h"
#include "paint/host_calls.h"
#include "paint/paint.h"
#include "paint/pdf_plot.h"
#include "paint/walk.h"
#include "platform/environment.h"
#include "system/log.h"
#include "view/kept.h"
#include "view/modes.h"

namespace {

// Points of the page are measured from its bottom.
void placeOnPage(RDRenderState& state, const RDWindowContext& window) {
  state.deviceOrigin[0] = state.viewport.x;
  state.deviceOrigin[1] = toPixel(double(window.pageHeight) - state.viewport.h - state.viewport.y);
}

// Sends the part of the page that shows a view as a path.
void sendOutline(const RDRenderState& state, const RDWindowContext& window, const ExportCallbacks::Path& path) {
  const std::vector<Vec2d> outline = seenBox(state, clipToBox(state, {0, 0, window.pageWidth, window.pageHeight}));
  if (outline.size() < 3) return;
  std::vector<uint8_t> ops(outline.size(), 'l');
  ops[0] = 'm', ops.push_back('h');
  std::vector<Vec2f> points;
  for (const Vec2d& p : outline) points.push_back({float(p.x), float(window.pageHeight - p.y)});
  path(int32_t(ops.size()), ops.data(), &points[0].x, 0);
}

// Whether nothing of a page lies beside the view.
bool fillsPage(const RDRenderState& state, const RDWindowContext& window) {
  const std::vector<Vec2d> outline = seenBox(state, {0, 0, window.pageWidth, window.pageHeight});
  double area = 0;
  for (size_t i = 2; i < outline.size(); ++i) area += cross(outline[i - 1] - outline[0], outline[i] - outline[0]) / 2;
  return std::abs(area) >= double(window.pageWidth) * window.pageHeight - 1;
}

// While it lives, what is drawn goes to the host.
class VectorEffects {
 public:
  explicit VectorEffects(RDDrawContext& context) : context_(context) { bindEffects(context, FxMode::Vectors); }
  ~VectorEffects() { releaseEffects(context_); }
  VectorEffects(const VectorEffects&) = delete;
  VectorEffects& operator=(const VectorEffects&) = delete;

 private:
  RDDrawContext& context_;
};

// Sends the elements of one view.
int32_t exportElements(const Paint& paint, uint32_t exportFlags, HostCalls& calls) {
  RDView& view = paint.view;
  const RDWindowContext& window = *paint.window;
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  paint.walk().at = nullptr;
  applyAttributes(state, paint.asked);
  context.resetPaint();
  releasePaintState(view, paint.walk(), false);
  context.passKind = PassKind::AtOnce;
  state.order = orderOf(view);
  context.ignoreDepthOffset = state.view2d;
  context.exportFlags = exportFlags;
  context.exportState = context.clipStateDepth = 0;
  placeOnPage(state, window);
  view.frame = {};
  // A callback may end the export with an exception.
  const AtExit over([&] {
    context.passKind = PassKind::None;
    context.exportFlags = context.exportState = context.clipStateDepth = 0;
    context.depthOffset = 0;  // else the next element that is assigned lies in the layer of the last one here
  });

  int32_t status = 0;
  const Rect page = clipToBox(state, {0, 0, window.pageWidth, window.pageHeight});
  if (page.w > 0 && page.h > 0) {
    const Restore vectors(context.vectorMode, true);
    const bool paperFills = state.hiddenLineDisplay && state.hiddenLineFill;
    const Restore paper(calls.paper, paperFills ? std::optional(packedColour(state.background)) : std::nullopt);
    uint32_t clipStates = state.exports.clip && !fillsPage(state, window);  // fills and texts come whole
    if (clipStates) sendOutline(state, window, state.exports.clip);
    const AtExit whole([&] { state.restoreViewBounds(); });
    state.setSidePlanes(page);
    const VectorEffects effects(context);
    status = paintOneView(paint);
    leaveClips(view);
    context.fx->sendLines();
    popClipStates(state, clipStates);
  }
  state.needsPaint = false;
  return status;
}

PageInk::Box boxOnPage(const RDRenderState& state, const RDWindowContext& window) {
  const Rect seen = clipToBox(state, {0, 0, window.pageWidth, window.pageHeight});
  const float left = float(seen.x), top = float(window.pageHeight - seen.y);
  return {{left, top - float(seen.h)}, {left + float(seen.w), top}};
}

// The background of a viewlet that has one of its own covers its parent's drawing.
void exportBackground(const RDView& view, const RDView& viewlet, const RDWindowContext& window, HostCalls& calls) {
  const RDRenderState &state = view.renderState, &inner = viewlet.renderState;
  if (inner.backgroundKind & 1 || !state.exports.polygons) return;
  const uint32_t colour = packedColour(inner.background);
  state.exports.symbology(colour, colour, 0, 0, 0, 0);
  sendOutline(inner, window, state.exports.polygons);
  if (!inner.plotRotated) calls.ink.clear(boxOnPage(inner, window));
}

int32_t exportViewlet(RDView& view, RDView& viewlet, RDWindowContext& window, HostCalls& calls) {
  RDRenderState& state = view.renderState;
  RDDrawContext& context = view.drawContext;
  uint32_t clipStates = 0;
  if (viewlet.renderState.viewletFrame && state.exports.clip) {
    const Restore vectors(context.vectorMode, true);
    const VectorEffects effects(context);
    drawViewletFrame(view, viewlet);
    clipStates = std::exchange(context.clipStateDepth, 0u);
    if (!clipStates) return 0;  // nothing of it is seen
  }
  exportBackground(view, viewlet, window, calls);
  RDRenderState& inner = viewlet.renderState;
  inner.exports = state.exports;
  inheritTone(view, viewlet);
  const Restore asked(viewlet.asked, view.asked);
  const Restore current(view.currentViewlet, &viewlet);
  const uint32_t flags = state.exports.flags & ~(inner.backgroundKind & 1 ? 2u : 0u);
  const int32_t status = exportElements({viewlet, &window, view.asked}, flags, calls);
  if (!(inner.backgroundKind & 1)) calls.ink.add(boxOnPage(inner, window));  // no paper to the other views
  popClipStates(state, clipStates);
  return status;
}

// Pictures come in pieces as large as the device: on a page that has more than so many of them they are coarser.
double finestPictures(const RDWindowContext& window) {
  constexpr double most = 1 << 16;
  const double across = double(window.pageWidth) / window.width, down = double(window.pageHeight) / window.height;
  return std::min({std::sqrt(most / (across * down)), most / across, most / down});
}

}  // namespace

int32_t exportPaint(RDView& view) {
  RDWindowContext* const window = view.windowContext.get();
  if (!window || !window->isPlot) return 17;
  double& scale = view.renderState.plotScale;
  const Restore asked(view.asked, paint::Export | paint::MainQueue | paint::Restart);
  const Restore pictures(scale, std::min(scale, finestPictures(*window)));
  window->damage.active = window->damage.frozen = false;
  window->painting = window->stop = false;
  view.currentViewlet = nullptr;
  reportViewDynamics();

  layoutViewlets(view);
  HostCalls calls(view, {float(window->pageWidth), float(window->pageHeight)});
  int32_t status = 0;
  const auto exportViewlets = [&](bool first) {
    forEachViewlet(view, [&](RDView& viewlet) {
      const RDRenderState& inner = viewlet.renderState;
      if ((inner.listAttributes & ListBit::BeforeParent || inner.attachedInCapture) == first && !status)
        status = exportViewlet(view, viewlet, *window, calls);
    });
  };
  exportViewlets(true);
  if (!status) status = exportElements(openPaintOf(view), view.renderState.exports.flags, calls);
  exportViewlets(false);
  calls.finish();
  if (view.drawContext.glib) view.drawContext.glib->resetDrawCounters();
  trimImageTileCache();
  return status;
}

int32_t writeTestPdf(RDView& view) {
  RDRenderState& state = view.renderState;
  RDWindowContext* const window = view.windowContext.get();
  const bool ownPage = window && !window->isPlot;
  const Restore viewport(state.viewport), sides(state.sidePlaneRect);
  if (ownPage) {  // which is as large as the view
    state.viewport.x = state.viewport.y = 0;
    window->pageWidth = state.viewport.w;
    window->pageHeight = state.viewport.h;
    window->isPlot = true;
  }
  state.savedViewport = state.viewport;

  int32_t status;
  {
    const Restore exports(state.exports, pdfPlotCallbacks());
    status = pdfPlotBegin(temporaryFolder() + "/rdTest.pdf", float(state.viewport.w), float(state.viewport.h),
                          packedColour(state.background), &view);
    if (!status) status = exportPaint(view);
    pdfPlotEnd();
  }
  if (ownPage) {
    window->pageWidth = window->pageHeight = 0;
    window->isPlot = false;
  }
  return status;
}

int32_t rd_plotTile(RDView* view, uint32_t, const double* origin, const double* size) {
  if (isLive(view) && view->windowContext && !view->windowContext->isPlot) return 17;
  return runPaint(view, [&](RDView& v) {
    const Restore asked(v.asked, paint::Plot | paint::MainQueue | paint::Restart);
    const Paint paint = openPaintOf(v);
    if (const int32_t status = beginPlotPaint(paint, picture::Window, origin, size)) return status;
    reportViewDynamics();
    layoutViewlets(v);
    beginFrame(paint);
    v.renderState.needsPaint = true;
    forEachViewlet(v, [](RDView& viewlet) { viewlet.renderState.needsPaint = true; });
    return closePaint(paint, paintElements(paint));
  });
}

int32_t rd_paintExportPlot2(RDView* view, uint32_t flags, RDExportPath clip, RDExportPopState popState,
                            RDExportSymbology symbology, RDExportPath curves, RDExportPath polygons,
                            RDExportPath curves2, RDExportPath polygons2, RDExportText text, RDExportMesh mesh,
                            RDExportRaster raster) {
  if (!isLive(view)) return 17;
  if (ViewInUse::of(view)) return 12;
  closeOpenFrame(*view);
  const ViewInUse inUse(view);
  RDRenderState& state = view->renderState;
  state.savedViewport = state.viewport;
  if (flags & 0xF0) flags &= ~2u;
  state.exports = {flags,     {clip},      {popState}, {symbology}, {curves}, {polygons},
                   {curves2}, {polygons2}, {text},     {mesh},      {raster}};
  return exportPaint(*view);
}
