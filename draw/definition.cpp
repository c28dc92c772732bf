// What a view sees: its frame, box, pixel scales and planes, made from a frustum or a camera.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

#include "draw/draw_context.h"
#include "draw/paint_mode.h"
#include "draw/projection.h"
#include "draw/rdfx.h"
#include "draw/rdglib.h"
#include "rendara/frame.h"
#include "system/settings.h"
#include "system/startup.h"

int32_t referenceWidth = 1024;

namespace {

constexpr double depthStep = 0x1p-24;      // of a stored depth
constexpr float noticeablePixels = 0.1f;   // whatever a world unit is
constexpr double noticeableDepth = 0.001;  // of all that is seen

// Squares of large floats have room in doubles alone.
Plane planeThroughEye(Vec3d inside) { return {{}, to<float>(normalized(inside))}; }

// Planes through the edges of the window, given in view coordinates. So far out that both edges are the same number,
// they still leave out what lies beside it.
void makeSidePlanes(const ViewDefinition& def, float left, float right, float bottom, float top, Plane* planes) {
  if (def.perspective) {
    const float d = def.distance;
    planes[0] = planeThroughEye({-d, 0, -right});
    planes[1] = planeThroughEye({d, 0, left});
    planes[2] = planeThroughEye({0, -d, -top});
    planes[3] = planeThroughEye({0, d, bottom});
  } else {
    planes[0] = {{right, 0, 0}, {-1, 0, 0}};
    planes[1] = {{left, 0, 0}, {1, 0, 0}};
    planes[2] = {{0, top, 0}, {0, -1, 0}};
    planes[3] = {{0, bottom, 0}, {0, 1, 0}};
  }
}

void makeDepthPlanes(const ViewDefinition& def, Plane* planes) {
  planes[4] = {{0, 0, -def.near}, {0, 0, -1}};
  planes[5] = {{0, 0, -def.far}, {0, 0, 1}};
}

void makeAllPlanes(RDRenderState& state) {
  const ViewDefinition& def = state.def;
  makeSidePlanes(def, def.xMin, def.xMax, def.yMin, def.yMax, state.planes);
  makeDepthPlanes(def, state.planes);
}

bool usable(const ViewDefinition& def) {
  const float box[] = {def.xMin, def.yMin, def.near, def.xMax, def.yMax, def.far};
  return isFinite(def.rows[0]) && isFinite(def.rows[1]) && isFinite(def.rows[2]) && isFinite(def.origin) &&
         std::all_of(std::begin(box), std::end(box), [](float x) { return std::isfinite(x); }) && def.xMax > def.xMin &&
         def.yMax > def.yMin && def.far > def.near;
}

// What the corners of a frustum tell.
struct Frustum {
  ViewDefinition def;
  Vec3d toViewer;        // the line of sight of a parallel view, one unit deep
  bool tooDeep = false;  // for perspective: it is as good as parallel
};

// None for corners that span no volume.
std::optional<Frustum> makeFrustum(Vec3d p0, const Vec3d& p1, const Vec3d& p2, Vec3d p3, double fraction, bool flat) {
  Frustum made;
  ViewDefinition& def = made.def;
  Vec3d x = p1 - p0, y = p2 - p0, z = p0 - p3;
  if (fraction < 1 && dot(z, z) > dot(x, x) * 1e10) {
    made.tooDeep = true;
    fraction = 1;
    z = normalized(z);
    y = cross(x, z);
    x = cross(z, y);
  }

  const Vec3d n = normalized(cross(y, x));  // into the scene
  const Vec3d ax = normalized(cross(n, y)), ay = normalized(cross(ax, n));
  def.perspective = !flat && fraction <= 0.999;
  def.rows = {{ax, ay, -n}};
  made.toViewer = -n;
  if (flat) {
    const double excess = p3.z - p0.z - 16777211.0;  // depths stay whole numbers as floats
    if (excess > 0) p0.z += excess;
    def.origin = {(p1.x + p2.x) / 2, (p1.y + p2.y) / 2, p3.z + 1};
  } else if (def.perspective) {
    def.origin = p3 + (p3 - p0) * (fraction / (1 - fraction));
    const double nearest = rd_getFrustumNearScale();
    if (fraction < nearest) p3 = def.origin + (p0 - def.origin) * nearest;
  } else {
    const Vec3d along = (p3 - p0) * 1.01;
    def.origin = (p1 + p2) * 0.5 + along;
    // What lies along the sight line of a skewed box falls on one pixel.
    const double toEye = dot(along, n);
    if (toEye == 0) return std::nullopt;
    made.toViewer = along * (-1 / toEye);
    def.rows[0] = ax - n * (dot(along, ax) / toEye);
    def.rows[1] = ay - n * (dot(along, ay) / toEye);
  }
  def.xMin = static_cast<float>(dot(p0 - def.origin, ax));
  def.yMin = static_cast<float>(dot(p0 - def.origin, ay));
  def.xMax = static_cast<float>(dot(p1 - def.origin, ax));
  def.yMax = static_cast<float>(dot(p2 - def.origin, ay));
  def.near = static_cast<float>(dot(p3 - def.origin, n));
  def.far = static_cast<float>(dot(p0 - def.origin, n));
  def.distance = def.far;
  return usable(def) ? std::optional(made) : std::nullopt;
}

// The frustum that a host gave, for this viewport.
std::optional<Frustum> makeFrustum(const decltype(RDRenderState::lastFrustum)& given, const Rect& viewport, bool flat) {
  const auto& [p0, p1, p2, p3, fraction] = given;
  Vec3d shift;
  if (settings().matchd11 && viewport.w > 0 && viewport.h > 0) {  // half a pixel
    shift = (p1 - p0) * double(0.5f / static_cast<float>(viewport.w)) -
            (p2 - p0) * double(0.5f / static_cast<float>(viewport.h));
  }
  return makeFrustum(p0 + shift, p1 + shift, p2 + shift, p3 + shift * fraction, fraction, flat);
}

// A parallel view lies around its origin and has room for what lies exactly on its front and on its back.
void makeRoom(ViewDefinition& def, const Vec3d& toViewer, float unit) {
  const float atFront = std::max(unit, def.near * 0x1p-24f), atBack = std::max(unit, def.far * 0x1p-24f);
  def.near -= atFront;
  def.far += atBack;
  if (def.near <= 0) {
    def.origin += toViewer * double(atFront);
    def.near += atFront;
    def.far += atBack;
  }
  def.xMax = (def.xMax - def.xMin) / 2;
  def.xMin = -def.xMax;
  def.yMax = (def.yMax - def.yMin) / 2;
  def.yMin = -def.yMax;
}

// World coordinates are window pixels, y downward.
void makePixelDefinition(RDRenderState& state) {
  const float w = static_cast<float>(state.viewport.w) / 2, h = static_cast<float>(state.viewport.h) / 2;
  ViewDefinition& def = state.def;
  def = {};
  def.rows = {{{1, 0, 0}, {0, -1, 0}, {0, 0, -1}}};
  def.origin = {w, h, -11000};
  def.xMin = -w;
  def.xMax = w;
  def.yMin = -h;
  def.yMax = h;
  def.near = 1000;
  def.far = 21000;
  makeAllPlanes(state);
  if (state.viewDefined == 0) state.viewDefined = -1;
}

// Whether the view looks elsewhere than in the last frame, as its far corners show best. A parallel view may also look
// aslant in another way.
bool isTurned(const RDRenderState& state) {
  const ViewDefinition &def = state.def, &frame = state.frameDef;
  const Vec3d &x = frame.rows[0], &y = frame.rows[1], &z = frame.rows[2];
  const double span = std::max(def.far - def.near, frame.far - frame.near);
  for (const double u : {frame.xMin, frame.xMax})
    for (const double v : {frame.yMin, frame.yMax}) {
      const Vec3d corner = cross(y, z) * u + cross(z, x) * v - cross(x, y) * double(frame.far);
      const double depth = -dot(corner, def.rows[2]), scale = def.perspective ? frame.far / depth : 1;
      const double right = dot(corner, def.rows[0]) * scale - u, up = dot(corner, def.rows[1]) * scale - v;
      if (std::fabs(depth - frame.far) > noticeableDepth * span ||
          std::fabs(right * state.pixelsPerUnit[0]) > noticeablePixels ||
          std::fabs(up * state.pixelsPerUnit[1]) > noticeablePixels)
        return true;
    }
  return false;
}

// How the definition differs from that of the last frame.
int32_t compareWithFrame(RDRenderState& state) {
  const ViewDefinition &def = state.def, &frame = state.frameDef;
  state.scrollShift[0] = state.scrollShift[1] = 0;  // that of an earlier definition
  if (state.frameFlags == 0 || def.perspective != frame.perspective) return 113;
  if (isTurned(state)) return 112;
  const Vec3d shift = def.origin - frame.origin;
  const float sx = state.pixelsPerUnit[0], sy = state.pixelsPerUnit[1];
  // What is nearest moves most.
  if (def.perspective && std::sqrt(dot(shift, shift)) * sx * def.distance / def.near > noticeablePixels) return 111;

  const float dx0 = (def.xMin - frame.xMin) * sx, dy0 = (def.yMin - frame.yMin) * sy;
  const float dx1 = (def.xMax - frame.xMax) * sx, dy1 = (def.yMax - frame.yMax) * sy;
  const bool scrolls = state.frameFlags & picture::Full && !state.backdrop;  // which stays in its place
  const auto scrollBy = [&](float x, float y) {
    state.scrollShift[0] = x;
    state.scrollShift[1] = y;
    return 110;
  };
  if (std::fabs(dx0) > noticeablePixels || std::fabs(dy0) > noticeablePixels) {
    const bool sameSize = std::fabs(dx0 - dx1) < noticeablePixels && std::fabs(dy0 - dy1) < noticeablePixels;
    return def.perspective && scrolls && sameSize ? scrollBy(dx0, dy0) : 113;
  }
  if (std::fabs(dx1) > noticeablePixels || std::fabs(dy1) > noticeablePixels) return 113;
  const float span = std::max(def.far - def.near, frame.far - frame.near);
  const double ahead = -dot(shift, def.rows[2]);
  const auto sameDepth = [&](float a, float b) { return std::fabs((a - b + ahead) / span) <= noticeableDepth; };
  if (!sameDepth(def.near, frame.near) || !sameDepth(def.far, frame.far)) return 113;
  const float right = float(dot(shift, def.rows[0]) * sx), up = float(dot(shift, def.rows[1]) * sy);
  if (!def.perspective && (std::fabs(right) > noticeablePixels || std::fabs(up) > noticeablePixels))
    return scrolls ? scrollBy(right, up) : 113;
  return 0;
}

// How far the plot's rotation moves the middle of a view box that is not centred, in pixels.
Vec2f rotationOffset(const RDRenderState& state) {
  if (!state.plotRotated) return {};
  const ViewDefinition& def = state.def;
  const Vec2f middle = {(def.xMin / (def.xMin - def.xMax) - 0.5f) * static_cast<float>(state.viewport.w),
                        (def.yMin / (def.yMin - def.yMax) - 0.5f) * static_cast<float>(state.viewport.h)};
  return turned(state.plotMatrix, middle) - middle;
}

}  // namespace

int32_t RDRenderState::defineFrustum(const Vec3d& p0, const Vec3d& p1, const Vec3d& p2, const Vec3d& p3,
                                     double fraction, bool flat, bool plot) {
  const Vec3d x = p1 - p0, y = p2 - p0, z = p0 - p3;
  const double depth2 = dot(z, z);
  const bool finite = isFinite(p0) && isFinite(p1) && isFinite(p2) && isFinite(p3) && std::isfinite(fraction);
  if (!finite || dot(x, x) < 1e-5 || dot(y, y) < 1e-5 || depth2 < 1e-5 || depth2 > FLT_MAX) return 15;
  const decltype(lastFrustum) given{p0, p1, p2, p3, fraction};
  const std::optional<Frustum> made = makeFrustum(given, viewport, flat);
  if (!made) return 15;

  lastFrustum = given;
  if (plotBound && (plot || viewDefined != 1)) viewport.h = 0;  // as high as the new box asks for
  viewDefined = 1;
  view2d = flat;
  def = made->def;
  drawContext->preparedEntry = nullptr;
  axisAligned = flat || (!def.perspective && def.rows[0].z == 0 && def.rows[1].z == 0);
  tone.current = 0;
  if (viewport.w == 0) viewport.w = viewport.h = referenceWidth;
  updatePixelScales();
  if (plot) placeByPlotCentre();
  if (!def.perspective) makeRoom(def, made->toViewer, flat ? 1.0f : 1 / pixelsPerUnit[0]);
  makeAllPlanes(*this);
  savePlanes(*this);
  return made->tooDeep ? 114 : compareWithFrame(*this);
}

void RDRenderState::installDefaultView() {
  makePixelDefinition(*this);
  updatePixelScales();
  savePlanes(*this);
}

void RDRenderState::enterPixelView() {
  if (drawContext->pixelMode) return;
  drawContext->preparedEntry = nullptr, drawContext->clipDirty = true;  // made for the other definition
  savedDef = def;
  const Rect narrowed = sidePlaneRect;
  makePixelDefinition(*this);
  updatePixelScales();
  sidePlaneRect = narrowed;
  updatePixelProjection(*this);
  if (drawContext->fx) drawContext->fx->updateViewTolerances();
}

void RDRenderState::restoreDefinition() {
  if (drawContext->pixelMode) return;
  drawContext->preparedEntry = nullptr, drawContext->clipDirty = true;
  def = savedDef;
  const Rect narrowed = sidePlaneRect;
  updatePixelScales();
  makeAllPlanes(*this);
  if (narrowed != viewport) setSidePlanes(narrowed);
  if (drawContext->glib) drawContext->glib->setMatrix(nullptr);
  if (drawContext->fx) drawContext->fx->updateViewTolerances();
}

void RDRenderState::updatePixelScales() {
  if (viewport.w == 0 || viewDefined == 0) return;
  const float width = def.xMax - def.xMin, height = def.yMax - def.yMin;
  pixelsPerUnit[0] = static_cast<float>(viewport.w) / width;
  if (viewport.h == 0) {
    pixelsPerUnit[1] = std::min(pixelsPerUnit[0], float(farPixel) / height);
    viewport.h = toPixel(height * pixelsPerUnit[1] + 0.5f);
  } else {
    pixelsPerUnit[1] = static_cast<float>(viewport.h) / height;
  }
  pixelTol[0] = 1 / (pixelsPerUnit[0] * pixelsPerUnit[0]);
  pixelTol[1] = pixelTol[0] / 4;
  if (def.perspective) {
    const float distance2 = def.distance * def.distance;
    pixelTol[2] = pixelTol[0] / distance2;
    pixelTol[3] = pixelTol[1] / distance2;
    depthScale = double(def.near) * def.far / (double(def.far) - def.near);
  } else {
    depthEpsilon = static_cast<float>((def.far - def.near) * depthStep);
  }
  sidePlaneRect = viewport;
}

void followViewport(RDRenderState& state) {
  state.updatePixelScales();
  if (state.viewDefined != 1 || state.view2d || state.def.perspective || state.viewport.w == 0) return;
  std::optional<Frustum> made = makeFrustum(state.lastFrustum, state.viewport, false);
  if (!made) return;
  makeRoom(made->def, made->toViewer, 1 / state.pixelsPerUnit[0]);
  if (made->def.near == state.def.near && made->def.far == state.def.far) return;  // a scroll may have moved it since
  state.def = made->def;
  state.drawContext->preparedEntry = nullptr;
  makeAllPlanes(state);
}

void RDRenderState::placeByPlotCentre() {
  const Vec2f moved = rotationOffset(*this);
  viewport.x = toPixel(plotCentre[0] + moved.x - static_cast<float>(viewport.w) / 2);
  viewport.y = toPixel(plotCentre[1] - moved.y - static_cast<float>(viewport.h) / 2);
  sidePlaneRect = viewport;
}

RDRenderState::Extent RDRenderState::paintedExtent() const {
  constexpr int32_t smallWindow = 512, largest = 1 << 14;
  const int32_t most = std::clamp(std::max(sidePlaneRect.w, sidePlaneRect.h), smallWindow, largest);
  return {size_t(std::clamp(viewport.w, 0, most)), size_t(std::clamp(viewport.h, 0, most))};
}

void RDRenderState::setSidePlanes(Rect pixels) {
  // Around a turned view the page shows nothing of it, but for a pixel that lines along its edge need.
  const Rect whole{viewport.x - 1, viewport.y - 1, viewport.w + 2, viewport.h + 2};
  const Rect r = plotRotated ? intersection(boxOfTurned(*this, plotInverse, pixels), whole) : pixels;
  const float x = static_cast<float>(r.x) - static_cast<float>(viewport.x);
  const float y = static_cast<float>(r.y) - static_cast<float>(viewport.y);
  const float left = x / pixelsPerUnit[0] + def.xMin;
  const float right = (x + static_cast<float>(r.w)) / pixelsPerUnit[0] + def.xMin;
  const float top = def.yMax - y / pixelsPerUnit[1];
  const float bottom = def.yMax - (y + static_cast<float>(r.h)) / pixelsPerUnit[1];
  makeSidePlanes(def, left, right, bottom, top, planes);
  sidePlaneRect = pixels;
}

void RDRenderState::restoreViewBounds() {
  std::copy(savedPlanes, savedPlanes + 6, planes);
  sidePlaneRect = viewport;
  subRectOn = false;
}

void RDRenderState::pixelRectToView(int32_t x, int32_t y, int32_t width, int32_t height) {
  if (width <= 0 || height <= 0) return;
  const auto w = static_cast<float>(viewport.w), h = static_cast<float>(viewport.h);
  const float a = w / static_cast<float>(width), b = h / static_cast<float>(height);
  const float left = static_cast<float>(x) - static_cast<float>(viewport.x);
  const float below = static_cast<float>(viewport.y) + h - static_cast<float>(y) - static_cast<float>(height);
  const Vec2f moved = rotationOffset(*this);
  std::fill_n(&subRect[0][0], 16, 0.0f);
  subRect[0][0] = a;
  subRect[1][1] = b;
  subRect[2][2] = subRect[3][3] = 1;
  // One division each: parts and tiles round like the whole.
  subRect[3][0] = (w - 2 * left - static_cast<float>(width)) / static_cast<float>(width) - a * (2 * moved.x / w);
  subRect[3][1] = (h - 2 * below - static_cast<float>(height)) / static_cast<float>(height) - b * (2 * moved.y / h);
  subRectOn = true;
}

void RDRenderState::recordDefinition(uint32_t flags) {
  frameDef = def;
  frameFlags = flags;
}

void RDRenderState::shiftByPixels(float x, float y) {
  scrollShift[0] = scrollShift[1] = 0;  // the view is where the picture is
  const float rx = x / pixelsPerUnit[0], ry = y / pixelsPerUnit[1];
  if (def.perspective) {
    def.xMin += rx;
    def.xMax += rx;
    def.yMin += ry;
    def.yMax += ry;
    makeAllPlanes(*this);
    savePlanes(*this);
  } else {
    def.origin = def.origin + def.rows[0] * double(rx) + def.rows[1] * double(ry);
  }
}

double rd_getFrustumNearScale() { return startUp().nearScale; }
