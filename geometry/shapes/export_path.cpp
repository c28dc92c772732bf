#include "geometry/shapes/export_path.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "base/restore.h"
#include "display/display_context.h"
#include "draw/colour.h"
#include "draw/draw_context.h"
#include "draw/page_piece.h"
#include "draw/pixel_margin.h"
#include "draw/project.h"
#include "draw/rdfx.h"
#include "draw/thinning.h"
#include "geometry/curves/curve_chain.h"
#include "geometry/shapes/draw_filled.h"
#include "geometry/shapes/far_parts.h"
#include "geometry/shapes/pattern_way.h"
#include "kernel/regions/region_tessellator.h"
#include "resources/symbology.h"

namespace {

// The pieces in view coordinates, each loop with the number of its region.
void collect(const RDDrawContext& context, const CurveChain& outline, bool closed, RegionTessellator& contours) {
  const thinning::ToView<Vec3f> toView(context.placement);
  uint32_t region = 0;
  const auto add = [&](size_t first, size_t count, size_t degree, const float* weights, uint16_t flags) {
    // In perspective every curve is rational.
    ContourRecord contour =
        contours.newContour(count, degree, weights || (degree > 1 && context.renderState->def.perspective));
    for (size_t i = 0; i < count; ++i) {
      contour.points[i] = toView(to<float>(outline.points[first + i]));
      if (contour.weights) contour.weights[i] = weights ? weights[i] : 1;
    }
    contour.flags = flags;
    contour.id = region;
    contours.contours.append(contour);
  };
  const size_t n = outline.points.size(), degree = outline.segmentCount ? (n - 1) / outline.segmentCount : 1;
  if (outline.pieces.empty() && degree < 2) return add(0, n, 1, nullptr, 0);
  if (outline.pieces.empty()) {
    for (size_t i = 0; i < outline.segmentCount; ++i)
      add(i * degree, degree + 1, degree, outline.weights ? outline.weights + i * degree : nullptr, 0);
    return;
  }
  for (const CurvePiece& piece : outline.pieces) {
    const bool straight = piece.word & CurvePiece::Straight || piece.count() < 3;
    const bool begins = piece.word & CurvePiece::NewLoop && !contours.contours.empty();
    if (closed && begins && piece.word & CurvePiece::NewRegion) ++region;
    add(size_t(piece.firstPoint), piece.count(), straight ? 1 : piece.count() - 1,
        !straight && outline.weights && piece.firstWeight >= 0 ? outline.weights + piece.firstWeight : nullptr,
        begins ? ContourRecord::NewLoop : 0);
  }
}

class Path {
 public:
  Path() = default;
  explicit Path(size_t mostPoints) { ops_.reserve(mostPoints + 1), points_.reserve(mostPoints); }
  void add(char op, std::span<const Vec3f> points) {
    ops_.push_back(uint8_t(op));
    for (const Vec3f& p : points) points_.push_back(p), endless_ |= !isFinite(p);
    if (op == 'm') start_ = points_.back();
  }
  // Needs no line back to the start.
  void close() {
    const Vec3f& last = points_.back();
    if (ops_.back() == 'l' && last.x == start_.x && last.y == start_.y) ops_.pop_back(), points_.pop_back();
    ops_.push_back('h');
  }
  // Wild numbers give no path.
  bool empty() const { return points_.empty() || endless_; }
  void send(const RDDrawContext& context, const ExportCallbacks::Path& callback) const {
    if (context.looks.isDashed()) context.renderState->exports.send(context.looks.after(passed));
    std::vector<Vec2f> flat(points_.size());
    std::ranges::transform(points_, flat.begin(), [](const Vec3f& p) { return Vec2f{p.x, p.y}; });
    callback(int32_t(ops_.size()), ops_.data(), &flat[0].x, int32_t(context.entryGroup));
  }
  void keep(RDFX& fx) const { fx.keepPath(ops_, points_.data(), passed); }

  double passed = 0;  // pixels of the pattern before its lines

 private:
  std::vector<uint8_t> ops_;
  std::vector<Vec3f> points_;
  Vec3f start_;
  bool endless_ = false;
};

// In pixels, of lines that are wider than a pixel.
float halfWidthOf(const RDDrawContext& context, PathMode mode) {
  const bool isEdge = mode == PathMode::Edge && context.edgesOn;
  const float half = isEdge ? float(context.edge.width) / 2 : context.symbology ? context.halfWidth() : 0;
  return half > 0.5f ? half : 0;
}

// False when it is an area whose outline strays from its plane, and triangles show it better: nothing is sent of it.
bool sendSeen(RDDrawContext& context, const CurveChain& outline, PathMode mode, const ExportCallbacks::Path& send,
              float tolerance = 1, const ExportLooks* looks = nullptr, bool hasTriangles = false) {
  if (!send || outline.points.size() < 2) return true;
  const bool closed = mode == PathMode::Filled || mode == PathMode::Outline;
  RegionTessellator contours;
  collect(context, outline, closed, contours);
  if (!contours.fitPlane()) {
    if (closed && (!contours.nonPlanar || hasTriangles)) return false;
    if (!closed) contours.setPlane({});
  }
  const PlaneBasis& fitted = contours.plane;
  if (closed && isEdgeOn(turnFromEye(*context.renderState, fitted.origin, fitted.normal()))) return true;
  const EdgeStyle& edge = context.edge;
  const bool mayHaveDashes = mode == PathMode::Edge ? edge.style || edge.hiddenStyle : !closed && context.lineStyle;
  const ContourList whole = mayHaveDashes ? contours.contours : ContourList();
  bool isCut = false;
  if (!context.insideView) {
    const FarParts far(*context.renderState);
    if (std::ranges::any_of(contours.contours, [&](const ContourRecord& c) {
          return far.reaches({c.points, c.count});
        })) {
      far.cut(contours, closed), isCut = true;
      if (contours.contours.empty()) return true;
      PlaneBasis plane = contours.plane;
      plane.origin = contours.contours[0].first();
      contours.setPlane(plane);
    }
  }
  contours.projectContours();
  if (closed) isCut ? contours.orientLoops() : contours.orientRegions();
  if (!context.insideView) {
    const std::array<Plane, 6> planes = viewAndAround(*context.renderState, closed ? 0 : halfWidthOf(context, mode));
    for (const Plane& plane : planes) {
      // What lies in the far plane is still seen.
      const float offset = dot(plane.normal, plane.point) * (&plane == &planes[5] ? 1.0000001f : 1);
      if (contours.liesBefore(plane.normal, offset)) continue;
      contours.keepFront(closed, plane.normal, offset), isCut = true;
      if (contours.contours.empty()) return true;
    }
  }
  if (context.displayContext->clipPathMode())
    contours.takeContours(context.displayContext->clipRegionContours(closed, contours)), isCut = true;
  std::optional<PatternWay> way;
  if (isCut && !whole.empty()) way.emplace(context, whole);

  const bool waits = !closed && context.fx->keepsLines();
  std::vector<float> unused, depths;
  for (ContourRecord& contour : contours.contours) {
    unused.resize(contour.count);
    depths.clear();
    for (size_t i = 0; waits && i < contour.count; ++i)
      depths.push_back(seenDepth(*context.renderState, contour.points[i].z));
    projectPointsToPixels(context, contour.count, contour.points, contour.weights, contour.points,
                          contour.weights ? contour.weights : unused.data());
    for (size_t i = 0; i < depths.size(); ++i) contour.points[i].z = depths[i];
  }
  contours.reduceToCubics(tolerance * tolerance);

  size_t count = 0;
  for (const ContourRecord& contour : contours.contours) count += contour.count;
  Path path(count);
  std::vector<Path> parts;  // that begin elsewhere in their pattern
  const ContourRecord* before = nullptr;
  for (const ContourRecord& contour : contours.contours) {
    const std::span<const Vec3f> points(contour.points, contour.count);
    if (closed && before && before->id != contour.id) path.close();
    const Vec2f start{points[0].x, points[0].y};
    if (!before || contour.flags & ContourRecord::LoopStart || (way && way->begins(start))) {
      if (const double passed = way ? way->before(start) : 0; passed != path.passed) {
        if (before) parts.push_back(std::exchange(path, {}));
        path.passed = passed;
      }
      path.add('m', points.first(1));
    }
    if (contour.isCurve())
      path.add('c', points.subspan(1));
    else
      for (size_t i = 1; i < points.size(); ++i) path.add('l', points.subspan(i, 1));
    before = &contour;
  }
  if (closed && !path.empty()) path.close();
  parts.push_back(std::move(path));
  if (std::ranges::any_of(parts, &Path::empty)) return true;
  if (looks)
    context.renderState->exports.send(*looks);
  else
    context.use(mode == PathMode::Filled ? Role::Area : mode == PathMode::Edge ? Role::Edge : Role::Stroke);
  if (!closed && context.look.width <= 0) return true;
  for (const Path& part : parts) waits || context.looks.inDashes ? part.keep(*context.fx) : part.send(context, send);
  return true;
}

}  // namespace

void clipContoursToView(RDDrawContext& context, const CurveChain& outline, PathMode mode,
                        const ExportCallbacks::Path& send, float tolerance, const ExportLooks* looks) {
  sendSeen(context, outline, mode, send, tolerance, looks);
}

void sendWholeDisc(RDDrawContext& context, const Vec3f& middle, float radius, const ExportLooks* looks) {
  constexpr float bow = 0.5522848f;  // of the cubic that comes nearest to a quarter of a circle
  constexpr uint8_t ops[] = {'m', 'c', 'c', 'c', 'c', 'h'};
  constexpr Vec2f circle[] = {{1, 0},     {1, bow},   {bow, 1}, {0, 1},    {-bow, 1}, {-1, bow}, {-1, 0},
                              {-1, -bow}, {-bow, -1}, {0, -1},  {bow, -1}, {1, -bow}, {1, 0}};
  const ExportCallbacks& exports = context.renderState->exports;
  if (!exports.polygons) return;
  Vec2f at;
  projectPointsToPixels2d(context, 1, &middle, &at);
  std::array<Vec2f, std::size(circle)> points;
  std::ranges::transform(circle, points.begin(), [&](Vec2f p) { return at + p * radius; });
  looks ? exports.send(*looks) : context.use(Role::Stroke);
  exports.polygons(int32_t(std::size(ops)), ops, &points[0].x, int32_t(context.entryGroup));
}

// Whether parts of a surface turn away from the eye, and others do not: its outline encloses these twice.
static bool foldsOver(const RDDrawContext& context, const PointArray& points, std::span<const uint16_t> triangles) {
  const thinning::ToView<Vec3f> toView(context.placement);
  bool towards = false, away = false;
  for (; triangles.size() >= 3 && !(towards && away); triangles = triangles.subspan(3)) {
    const auto corner = [&](size_t i) { return toView(to<float>(points[triangles[i]])); };
    const Vec3f a = corner(0);
    const float turn = turnFromEye(*context.renderState, a, cross(corner(1) - a, corner(2) - a));
    if (!isEdgeOn(turn)) (turn < 0 ? towards : away) = true;
  }
  return towards && away;
}

// Glass waits for what shows through it.
static bool waitsAsGlass(RDDrawContext& context) {
  if (!context.fx->keepsFills()) return false;
  context.use(Role::Area);
  return pieceOf(context) == PagePiece::Glass;
}

void exportArea(RDDrawContext& context, const CurveChain& outline, bool filled, const FillDecision& decision,
                FunctionRef<void(bool edges, bool faces)> area, std::span<const uint16_t> triangles) {
  const RDRenderState& view = *context.renderState;
  const bool fills =
      context.solidOnly() || (decision.fill && (!view.wireframeDisplay || (filled && !context.fillHidden)));
  const bool isGlass = fills && !context.fillsSent && waitsAsGlass(context);
  if (fills && !isGlass && !context.fillsSent &&
      (foldsOver(context, outline.points, triangles) ||
       !sendSeen(context, outline, PathMode::Filled, view.exports.polygons, 1, nullptr, !triangles.empty())))
    for (; triangles.size() >= 3; triangles = triangles.subspan(3)) {
      const auto corner = [&](size_t i) { return to<float>(outline.points[triangles[i]]); };
      const std::array ring{corner(0), corner(1), corner(2), corner(0)};
      sendSeen(context, {{}, 0, {ring.size(), ring.data()}}, PathMode::Filled, view.exports.polygons);
    }
  if (fills && context.fx->keepsLines()) {
    const Restore sent(context.fillsSent, !isGlass);
    area(false, true);
  }
  if ((fills && !decision.outline) || context.solidOnly()) return;
  if (filled && view.wireframeDisplay && view.exports.raster && paintsLines(context)) return;  // it comes as a picture
  if (decision.cutEdges) {
    const AtExit plain([&] { context.fx->setOutlineMode(false); });
    context.fx->setOutlineMode(!view.wireframeDisplay);
    area(true, false);
  }
  if (context.edgesOn) return clipContoursToView(context, outline, PathMode::Edge, view.exports.curves);
  if (context.symbology && context.symbology->flags & symb::WorldWidth) return drawCurveChain(context, outline);
  clipContoursToView(context, outline, PathMode::Open, view.exports.curves);
}
