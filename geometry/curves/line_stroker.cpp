#include "geometry/curves/line_stroker.h"

#include <algorithm>
#include <cfloat>

#include "displaylist/element.h"
#include "draw/thinning.h"
#include "geometry/curves/clip_polyline.h"
#include "geometry/curves/point_buffer.h"
#include "resources/material.h"

namespace {

struct MeasuredPoint {
  Vec3f p;
  double distance;
};
const Vec3f& position(const MeasuredPoint& m) { return m.p; }
MeasuredPoint mix(const MeasuredPoint& a, const MeasuredPoint& b, double t) {
  return {::mix(a.p, b.p, t), a.distance + (b.distance - a.distance) * t};
}

struct ChainSink {
  StrokeChain& chain;
  void start(bool outside) {
    if (outside) chain.cut();
  }
  void add(const MeasuredPoint& m) { chain.add(m.p, m.distance); }
  void passed(bool outside) {
    if (outside) chain.cut();
  }
};

bool isTapered(const MatSymb& s) { return s.flags & symb::WorldWidth && s.startHalfWorldWidth != s.endHalfWorldWidth; }

// Whether the ends fall together, beside the extent of the element if there is one.
bool meets(const RDDrawContext& context, const PointArray& points) {
  if (points.size() < 4) return false;
  const ElementRecord* element = context.element;
  const Vec3f extent = element ? (element->rangeMax - element->rangeMin) * 1e-6f : Vec3f();
  const Vec3f gap = to<float>(points[0] - points[points.size() - 1]);
  return dot(gap, gap) <= dot(extent, extent);
}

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
  strokeCurve(context, n, view.data(), meets(context, points));
}

void strokeCurve(RDDrawContext& context, size_t n, const Vec3f* points, bool closes) {
  if (n < 2) return;
  PointBuffer<double> distances(n);  // floats would lose the dashes far along the line
  double length = 0;
  if (strokeNeedsDistances(context)) {
    // Widths in pixels go with distances as they are seen.
    const bool worldWidth = context.symbology->flags & symb::WorldWidth;
    const float stretch = stretchOf(context);
    distances[0] = 0;
    for (size_t i = 1; i < n; ++i) {
      Vec3d step = to<double>(points[i]) - to<double>(points[i - 1]);
      if (!worldWidth) step.y *= stretch, step.z = 0;
      distances[i] = length += ::length(step);
    }
    if (!(length >= FLT_MIN)) return;
  }
  LineStroker stroker(context, float(length), closes);
  stroker.addPolyline(n, points, length > 0 ? distances.data() : nullptr);
  stroker.endLine();
  stroker.finish();
}

LineStroker::LineStroker(RDDrawContext& context, float length, bool closes)
    : context_(context), style_(context, length), chain_(context, style_, closes && !style_.tapered) {}

void LineStroker::addPolyline(size_t n, const Vec3f* points, const double* distances) {
  if (n < 2 || !(style_.maxHalfWidth > 0)) return;
  const RDRenderState& view = *context_.renderState;
  const auto at = [&](size_t i) { return MeasuredPoint{points[i], distances ? distances[i] : 0.0}; };
  // Of a long dashed line only what is in sight is worth its dashes.
  const bool endless =
      distances && (distances[n - 1] - distances[0]) * view.pixelsPerUnit[0] > view.viewport.w + view.viewport.h;
  if (context_.insideView && !endless) {
    for (size_t i = 0; i < n; ++i) chain_.add(points[i], at(i).distance);
  } else {
    const ViewMargin margin = style_.worldWidths ? ViewMargin{style_.maxHalfWidth} : lineMargin(context_);
    clipPolyline(view, n, at, margin * (style_.anyJoin() ? 4 : 1), ChainSink{chain_});
  }
}

void LineStroker::endLine() {
  chain_.end();
  chain_.output().endLine();
}

void LineStroker::finish() { chain_.output().flush(); }
