#include "geometry/curves/line_stroker.h"

#include <algorithm>
#include <cfloat>

#include "draw/thinning.h"
#include "geometry/curves/clip_polyline.h"
#include "geometry/curves/draw_polyline.h"
#include "geometry/curves/point_buffer.h"
#include "kernel/splines/bezier.h"
#include "resources/material.h"

namespace {

// How long a segment is that is seen in perspective, at distance 1 from the eye. What lies before the near plane does
// not count.
double seenLength(const Vec3f& a, const Vec3f& b, double near, double stretch) {
  const auto isSeen = [near](const Vec3f& p) { return -p.z >= near; };
  if (!isSeen(a) && !isSeen(b)) return 0;
  const auto onScreen = [&](const Vec3f& p, const Vec3f& other) {
    const Vec3d from = to<double>(p), way = to<double>(other) - from;
    const Vec3d at = isSeen(p) ? from : from - way * ((near + from.z) / way.z);
    return Vec2d{at.x, at.y * stretch} * (-1 / at.z);
  };
  return length(onScreen(b, a) - onScreen(a, b));
}

struct MeasuredPoint {
  Vec3f p;
  double distance;
  float near;  // of distances that are seen in perspective, else 0
};
const Vec3f& position(const MeasuredPoint& m) { return m.p; }
MeasuredPoint mix(const MeasuredPoint& a, const MeasuredPoint& b, double t) {
  const Vec3f p = ::mix(a.p, b.p, t);
  const double whole = a.near > 0 ? seenLength(a.p, b.p, a.near, 1) : 0;
  const double share = whole > 0 ? seenLength(a.p, p, a.near, 1) / whole : t;
  return {p, a.distance + (b.distance - a.distance) * share, a.near};
}

struct ChainSink {
  StrokeChain& chain;
  bool smooth;
  void start(bool outside) {
    if (outside) chain.cut();
  }
  void add(const MeasuredPoint& m) { chain.add(m.p, m.distance, smooth); }
  void passed(bool outside) {
    if (outside) chain.cut();
  }
};

bool isTapered(const MatSymb& s) { return s.flags & symb::WorldWidth && s.startHalfWorldWidth != s.endHalfWorldWidth; }

}  // namespace

bool strokeNeedsDistances(const RDDrawContext& context) {
  const MatSymb& s = *context.symbology;
  return context.lineTexture || context.lineStyle || (s.extSymbology && !s.extSymbology->dashes.empty()) ||
         isTapered(s);
}

void strokeLineString(RDDrawContext& context, const PointArray& points) {
  const size_t n = points.size();
  if (n < 2) return;
  PointBuffer<Vec3f> view(n);
  points.visit([&](const auto* p) {
    std::transform(p, p + n, view.data(), thinning::ToView<std::remove_cvref_t<decltype(*p)>>(context.placement));
  });
  strokeCurve(context, n, view.data(), comesBack(points) ? uint32_t(LineFlag::JoinStart) : 0);
}

void strokeCurve(RDDrawContext& context, size_t n, const Vec3f* points, uint32_t joinWord) {
  if (n < 2) return;
  PointBuffer<double> distances(n);  // floats would lose the dashes far along the line
  double length = 0;
  if (strokeNeedsDistances(context)) {
    const LineMeasure measured(context);
    distances[0] = 0;
    for (size_t i = 1; i < n; ++i)
      distances[i] = length += ::length(measured(to<double>(points[i]) - to<double>(points[i - 1])));
    if (!(length >= FLT_MIN)) return;
  }
  LineStroker stroker(context, float(length), joinWord & LineFlag::JoinStart);
  stroker.addPolyline(n, points, length > 0 ? distances.data() : nullptr, joinWord & LineFlag::Smooth);
  stroker.endLine();
  stroker.finish();
}

LineStroker::LineStroker(RDDrawContext& context, float length, bool closes)
    : context_(context), style_(context, length), chain_(context, style_, closes && !style_.tapered) {}

void LineStroker::addPolyline(size_t n, const Vec3f* points, const double* distances, bool smooth) {
  if (n < 2 || !(style_.maxHalfWidth > 0)) return;
  const RDRenderState& view = *context_.renderState;
  const auto at = [&](size_t i) {  // one after the other
    if (style_.onScreen) return MeasuredPoint{points[i], seenDistance(points[i]), view.def.near};
    return MeasuredPoint{points[i], distances ? distances[i] : 0.0, 0};
  };
  // Of a long dashed line only what is in sight is worth its dashes.
  const bool endless =
      distances && (distances[n - 1] - distances[0]) * view.pixelsPerUnit[0] > view.viewport.w + view.viewport.h;
  if (context_.insideView && !endless) {
    for (size_t i = 0; i < n; ++i) chain_.add(points[i], at(i).distance, smooth);
  } else {
    const ViewMargin margin = style_.worldWidths ? ViewMargin{style_.maxHalfWidth} : lineMargin(context_);
    clipPolyline(view, n, at, margin * (style_.anyJoin() ? 4 : 1), ChainSink{chain_, smooth});
  }
}

double LineStroker::seenDistance(const Vec3f& p) {
  const ViewDefinition& def = context_.renderState->def;
  if (seen_.begun) seen_.distance += def.distance * seenLength(seen_.last, p, def.near, style_.stretch);
  seen_.last = p, seen_.begun = isFinite(p);
  return seen_.distance;
}

void LineStroker::leaveOut(const BezierSeg& curve) {
  constexpr int steps = 16;  // whose chords are as long as the curve, to a thousandth
  for (int i = 0; style_.onScreen && i <= steps; ++i) seenDistance(curve.pointAt(float(i) / steps));
  chain_.cut();
}

void LineStroker::endLine() {
  seen_ = {};
  chain_.end();
  chain_.output().endLine();
}

void LineStroker::finish() { chain_.output().flush(); }
