#include "fx/vector_output.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "base/clip_params.h"
#include "base/restore.h"
#include "displaylist/element.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/page_piece.h"
#include "draw/paint_mode.h"
#include "draw/pixel_margin.h"
#include "draw/project.h"
#include "draw/projection.h"

// What is too bright keeps its hue.
static uint32_t packed(const Vec3f& rgb) {
  const Vec3f shown = rgb * (1 / std::max({rgb.x, rgb.y, rgb.z, 1.0f}));
  return packedColour(&shown.x);
}

static constexpr ExportCallbacks::Path nowhere;

// Viewers would show the outline of such a face, over what hides it.
static bool isSeenEdgeOn(const RDRenderState& view, std::span<const Vec3f> corners) {
  for (size_t i = 2; i < corners.size(); ++i) {
    const Vec3f normal = cross(corners[i - 1] - corners[0], corners[i] - corners[0]);
    if (!isEdgeOn(turnFromEye(view, corners[0], normal))) return false;
  }
  return true;
}

// Whether the host has these faces already.
static bool isSent(const RDDrawContext& context) {
  return context.fillsSent && (isFace(context.look.role) || pieceOf(context) == PagePiece::ClearPicture);
}

bool VectorSink::keepsLines() const {
  const RDRenderState& view = *context_->renderState;
  return keepsFills() || (view.linesWait() && !context_->exportState && view.exports.curves);
}

bool VectorSink::keepsFills() const {
  const RDRenderState& view = *context_->renderState;
  return !view.wireframeDisplay && !view.view2d && !context_->exportState;
}

// Areas of wide lines and characters come without the host's callbacks.
bool VectorSink::coversLines() const {
  // Flat ones of a plan have no lines of their layer behind them.
  if (context_->renderState->view2d && context_->element && context_->element->is2d()) return false;
  const bool covers =
      isFace(context_->look.role) ? context_->renderState->exports.curves && keepsLines() : keepsFills();
  return covers && pieceOf(*context_) != PagePiece::Glass;
}

FaceCover& VectorSink::coverOfLines() {
  hidden_.enterLayer(context_->depthOffset);
  if (pieceOf(*context_) != PagePiece::ClearPicture) return hidden_.faces;
  const TextureRecord* const ofLine = isFace(context_->look.role) ? nullptr : context_->lineTexture;
  hidden_.isLeaky = context_->look.transparent || isClearTexture(*context_) || (ofLine && ofLine->alphaMode);
  return hidden_.picture;
}

// Of more faces each hides only what came before it.
void VectorSink::limitFaces() {
  constexpr size_t most = size_t(1) << 22;
  const auto size = [this] { return std::max(hidden_.size(), fills_.size()); };
  if (size() < most) return;
  hidden_.dropHidden(), fills_.dropUnseen();
  if (size() < most / 2) return;
  sendLines(), hidden_.forgetFaces();
  context_->renderState->exports.send(context_->looks);
}

void VectorSink::keep(std::span<const uint8_t> ops, const Vec3f* points, double passed) {
  const RDRenderState& view = *context_->renderState;
  if (!keepsLines()) {  // it comes for its dashes alone
    HiddenLines seen;
    seen.add(context_->looks, nullptr, int32_t(context_->entryGroup), true, ops, points, passed);
    return seen.send(view.exports);
  }
  hidden_.enterLayer(context_->depthOffset);
  const bool areEdges = context_->look.role == Role::Edge;
  ExportLooks behind = context_->looks;
  const EdgeStyle& edge = context_->edge;
  behind.width = std::max<int32_t>(edge.hiddenWidth, 1), behind.style = edge.hiddenStyle;
  hidden_.add(context_->looks, areEdges && edge.hiddenWidth ? &behind : nullptr, int32_t(context_->entryGroup),
              areEdges, ops, points, passed, turn);
}

void VectorSink::sendLines() {
  if (context_->exportState) return;  // clip paths come in between
  const RDRenderState& view = *context_->renderState;
  const ExportCallbacks& host = view.exports;
  while (!fills_.sendCovered(host).empty()) continue;
  if (view.linesWait()) hidden_.orderAsDrawn();
  hidden_.send(host), fills_.sendGlass(host), hidden_.sendAhead(host);
}

// Lines wait on, so that no later fill covers them, and so does glass.
void VectorSink::beginPicture() {
  if (!context_->exportState) fills_.settle();
}

std::vector<CoveredPicture> VectorSink::sendCoveredFills() {
  if (context_->exportState) return {};
  const ExportCallbacks& host = context_->renderState->exports;
  if (hidden_.picture.size() > 0) hidden_.sendBehind(host);
  std::vector<CoveredPicture> pictures = fills_.sendCovered(host);
  hidden_.sendAhead(host);  // of the glass behind a picture
  return pictures;
}

// Whether the faces wait for all that shows through them: those of wide lines, too, unless the host has got these as
// paths.
bool VectorSink::isKeptGlass() const {
  const bool comes = isFace(context_->look.role) || context_->renderState->exports.polygons;
  return keepsFills() && comes && pieceOf(*context_) == PagePiece::Glass;
}

void VectorSink::noteFills(Batch& batch, const ExportLooks& looks) {
  const ExportCallbacks& host = context_->renderState->exports;
  const PagePiece piece = pieceOf(*context_);
  const bool isGlass = isKeptGlass();
  if (!keepsFills() || (piece == PagePiece::Glass && !isGlass)) return;
  fills_.enter(context_->depthOffset, turn);
  batch.order = &fills_;
  const bool isArea = piece == PagePiece::Line && !context_->renderState->linesWait();
  batch.source = {looks, int32_t(context_->entryGroup), 0, isArea ? PagePiece::Solid : piece,
                  piece == PagePiece::Line && !context_->textSent};
  if (isGlass && host.curves) batch.cover = &hidden_.glass;
  if ((piece == PagePiece::Picture || piece == PagePiece::ClearPicture) && host.raster) batch.source.picture = turn;
}

void VectorSink::Batch::send() {
  if (opCount_ > 0 && keeper) {
    Vec3f points[MaxPoints];
    for (size_t i = 0; i < pointCount_; ++i) points[i] = {points_[i].x, points_[i].y, depths_[i]};
    keeper->keep({ops_, opCount_}, points, passed_);
  } else if (opCount_ > 0) {
    if (context_.looks.isDashed()) context_.renderState->exports.send(context_.looks.after(passed_));
    send_(int32_t(opCount_), ops_, &points_[0].x, int32_t(context_.entryGroup));
  }
  opCount_ = pointCount_ = 0;
}

void VectorSink::Batch::step(char op, const Vec3f& p) {
  depths_[pointCount_] = seenDepth(*context_.renderState, p.z);
  projectPointsToPixels2d(context_, 1, &p, &points_[pointCount_++]);
  ops_[opCount_++] = uint8_t(op);
}

bool VectorSink::Batch::dropEndless(size_t points, size_t ops) {
  constexpr float most = 2 * float(farPixel);
  const auto sound = [](const Vec2f& p) { return std::abs(p.x) < most && std::abs(p.y) < most; };
  if (std::all_of(points_ + points, points_ + pointCount_, sound)) return false;
  pointCount_ = points, opCount_ = ops;
  return true;
}

void VectorSink::Batch::lineTo(const Vec3f& p) {
  if (pointCount_ == MaxPoints) {
    const Vec2f last = points_[MaxPoints - 1];
    const float depth = depths_[MaxPoints - 1];
    send();
    depths_[pointCount_] = depth;
    points_[pointCount_++] = last;
    ops_[opCount_++] = 'm';
  }
  step('l', p);
  dropEndless(pointCount_ - 1, opCount_ - 1);
}

void VectorSink::Batch::segment(const Vec3f& a, const Vec3f& b) {
  if (pointCount_ + 2 > MaxPoints) send();
  step('m', a);
  step('l', b);
  dropEndless(pointCount_ - 2, opCount_ - 2);
}

// The view may reach beyond its page.
bool VectorSink::Batch::isOnPage(std::span<const Vec2f> polygon) const {
  const RDRenderState& view = *context_.renderState;
  const Rect& page = view.sidePlaneRect;
  const float left = float(page.x), right = float(page.x + page.w);
  const float top = float(view.deviceOrigin[1] + view.viewport.h + view.viewport.y - page.y);
  const float bottom = top - float(page.h);
  return !std::ranges::all_of(polygon, [=](Vec2f p) { return p.x < left - 1; }) &&
         !std::ranges::all_of(polygon, [=](Vec2f p) { return p.x > right + 1; }) &&
         !std::ranges::all_of(polygon, [=](Vec2f p) { return p.y < bottom - 1; }) &&
         !std::ranges::all_of(polygon, [=](Vec2f p) { return p.y > top + 1; });
}

void VectorSink::Batch::polygon(const Vec3f* corners, size_t count) {
  if (isFace(context_.look.role) && isSeenEdgeOn(*context_.renderState, {corners, count})) return;
  ConvexFace polygon;
  polygon.count = count;
  std::copy_n(corners, count, polygon.corners);
  if (!context_.insideView && !polygon.clip(context_.renderState->savedPlanes)) return;
  if (pointCount_ + polygon.count > MaxPoints) send();
  const size_t first = pointCount_;
  for (size_t i = 0; i < polygon.count; ++i) step(i == 0 ? 'm' : 'l', polygon.corners[i]);
  if (dropEndless(first, opCount_ - polygon.count)) return;
  if (!context_.exportState && !isOnPage({points_ + first, polygon.count})) {
    pointCount_ = first, opCount_ -= polygon.count;
    return;
  }
  for (size_t i = 0; i < polygon.count; ++i)
    polygon.corners[i] = {points_[first + i].x, points_[first + i].y, depths_[first + i]};
  if (cover) cover->add({polygon.corners, polygon.count});
  if (order) order->add(source, {polygon.corners, polygon.count});
  ops_[opCount_++] = 'h';
}

void VectorSink::points(const PointArray& points, const uint8_t*) {
  const RDRenderState& view = *context_->renderState;
  if (!view.exports.curves) return;
  const Vec3f* p = inView(points, view_);
  Batch batch(*context_, view.exports.curves);
  float distances[6];
  for (size_t i = 0; i < points.size(); ++i)
    if (isFinite(p[i]) && !viewBoxOutcode(view.savedPlanes, p[i], distances)) batch.segment(p[i], p[i]);
  batch.send();
}

bool VectorSink::hasDashes() const {
  const EdgeStyle& edge = context_->edge;
  return context_->looks.isDashed() || (context_->look.role == Role::Edge && edge.hiddenWidth && edge.hiddenStyle);
}

void VectorSink::lines(const LineSet& set) {
  const RDRenderState& view = *context_->renderState;
  if (!view.exports.curves || context_->look.width <= 0) return;
  const Vec3f* points = inView(set.points, view_);
  Batch batch(*context_, view.exports.curves);
  if (keepsLines() || context_->looks.inDashes) batch.keeper = this;
  size_t openEnd = ~size_t(0);  // the point at which the line drawn last can go on
  const Vec3f* const colours = context_->look.ownColours ? set.colours : nullptr;
  const bool dashed = hasDashes();
  size_t lineEnd = ~size_t(0);  // the point at which the pattern runs on
  if (set.flags & LineFlag::GoesOn) lineEnd = 0;
  const Restore own(context_->looks);
  // The edge of a wide line may be seen where its middle is not.
  const int32_t width = context_->looks.width;
  const std::array<Plane, 6> sides = viewAndAround(view, width > 1 ? float(width) / 2 : 0);
  const auto colourLine = [&](size_t i, size_t j) {
    const uint32_t colour = packed((colours[i] + colours[j]) * 0.5f) | (context_->looks.line & 0xFF000000);
    if (colour == context_->looks.line) return;
    batch.send();
    openEnd = ~size_t(0);
    context_->looks.line = context_->looks.fill = colour;
    if (!batch.keeper) view.exports.send(context_->looks);
  };
  forEachSegment(set, [&](size_t i, size_t j) {
    const Vec3f &a = points[i], &b = points[j];
    if (colours) colourLine(i, j);
    const bool continues = i == openEnd;
    openEnd = ~size_t(0);
    const bool runsOn = i == std::exchange(lineEnd, ~size_t(0));
    if (!isFinite(a) || !isFinite(b)) return;
    lineEnd = j;
    const double passed = runsOn ? passed_ : 0;
    if (dashed) passed_ = passed + pixelsBetween(*context_, a, b);
    if (set.flags & LineFlag::Unseen) return;
    float distancesA[6], distancesB[6];
    const uint32_t codeA = viewBoxOutcode(sides.data(), a, distancesA);
    const uint32_t codeB = viewBoxOutcode(sides.data(), b, distancesB);
    if (codeA & codeB) return;
    const SegmentCut cut = cutSegment(codeA, distancesA, codeB, distancesB);
    if (!cut) return;
    const Vec3f end = codeB ? a + (b - a) * cut.b : b;
    if (continues && !(dashed && batch.isFull())) {
      batch.lineTo(end);
    } else {
      const Vec3f start = codeA ? b + (a - b) * cut.a : a;
      if (dashed) batch.beginAfter(passed + pixelsBetween(*context_, a, start));
      batch.segment(start, end);
    }
    if (!codeB) openEnd = j;
  });
  batch.send();
}

void VectorSink::faces(const FaceSet& set) {
  const RDRenderState& view = *context_->renderState;
  const bool sends = view.exports.polygons && !isSent(*context_) && !isKeptGlass(), covers = coversLines();
  if (!sends && !keepsLines()) return;
  const Vec3f* points = inView({set.vertexCount, set.positions}, view_);
  Batch batch(*context_, sends ? view.exports.polygons : nowhere);
  limitFaces();
  if (covers) batch.cover = &coverOfLines();
  noteFills(batch, context_->looks);
  const Vec3f* const colours = !context_->look.ownColours || isSent(*context_) ? nullptr : set.colours;
  std::optional<uint32_t> sent;
  forEachFace(set.kind, set.indexCount, set.indices, set.vertexCount, [&](const uint16_t* indices, size_t count) {
    Vec3f corners[4], sum;
    for (size_t i = 0; i < count; ++i) corners[i] = points[indices[i]];
    for (size_t i = 0; colours && i < count; ++i) sum += colours[indices[i]];
    const uint32_t colour = packed(sum * (1 / float(count))) | (context_->looks.fill & 0xFF000000);
    if (colours && sent != colour) {
      batch.send();
      view.exports.send({colour, colour, 1});
      noteFills(batch, {colour, colour, 1});
      sent = colour;
    }
    batch.polygon(corners, count);
  });
  batch.send();
}

void VectorSink::lists(const TessLists& lists) {
  const RDRenderState& view = *context_->renderState;
  const bool sends = view.exports.polygons && !isSent(*context_) && !isKeptGlass(), covers = coversLines();
  if (!sends && !keepsLines()) return;
  Batch batch(*context_, sends ? view.exports.polygons : nowhere);
  limitFaces();
  if (covers) batch.cover = &coverOfLines();
  noteFills(batch, context_->looks);
  forEachFace(lists, [&](const Vec3f* corners, const Vec3f*, size_t count) { batch.polygon(corners, count); });
  batch.send();
}
