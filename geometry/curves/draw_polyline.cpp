#include "geometry/curves/draw_polyline.h"

#include <algorithm>
#include <cmath>

#include "display/display_context.h"
#include "draw/rdfx.h"
#include "draw/thinning.h"
#include "geometry/curves/clip_polyline.h"
#include "geometry/curves/line_stroker.h"
#include "geometry/curves/point_buffer.h"
#include "resources/material.h"

namespace {

// From here on points fall together often enough to be worth a look.
constexpr size_t longLine = 32;

// Hands a run in view coordinates on.
void drawRun(RDDrawContext& context, size_t n, const Vec3f* points, uint32_t word) {
  if (n < 2) return;
  if (context.displayContext->clipPathMode()) {
    context.displayContext->setPointArrays(n, points, nullptr, nullptr, nullptr);
    context.displayContext->drawPolyline(word);
  } else {
    context.fx->lines({word, {n, points}});
  }
}

struct RunSink {
  RDDrawContext& context;
  uint32_t word;  // of the whole line
  bool isString;  // of more than one segment
  Vec3f* run;     // room for all points and one more
  size_t count = 0;

  void start(bool outside) {
    if (outside) word &= LineFlag::Smooth;  // the others are those of a whole one
  }
  void add(const Vec3f& p) { run[count++] = p; }
  void passed(bool outside) {
    if (!outside) return;
    word &= LineFlag::Smooth;
    end();
  }
  void end() {
    drawRun(context, count, run, word | (count == 2 && isString ? uint32_t(LineFlag::LoneSegment) : 0));
    count = 0;
  }
};

void clipAndDraw(RDDrawContext& context, size_t n, const Vec3f* points, uint32_t joinWord) {
  PointBuffer<Vec3f> run(n + 1);
  const JoinedLines joined(*context.fx, joinWord & LineFlag::JoinStart);
  RunSink sink{context, joinWord, n > 2 || joinWord & LineFlag::LoneSegment, run.data()};
  // A line that turns beside the view is not cut there: halves of a joint would cover each other.
  const ViewMargin margin = lineMargin(context) * 4 + patternMargin(context);
  clipPolyline(
      *context.renderState, n, [=](size_t i) { return points[i]; }, margin, sink);
  sink.end();
}

void drawInView(RDDrawContext& context, const PointArray& points, uint32_t joinWord) {
  if (context.displayContext->clipPathMode()) {
    if (points.size() < longLine)
      context.displayContext->load(points);
    else
      context.displayContext->loadThinned(points);
    context.displayContext->drawPolyline(joinWord);
  } else {
    context.fx->setTransformPoints(true);
    context.fx->lines({joinWord, points});
  }
}

// A line without length is a dot, as long as it is wide, or its caps alone. False when it has a length, or is too thin.
bool drawDot(RDDrawContext& context, const PointArray& points) {
  const MatSymb* const s = context.symbology;
  const bool hasLength = points.visit([n = points.size()](const auto* p) {
    return std::any_of(p + 1, p + n, [&](const auto& other) { return !(other == *p); });
  });
  if (hasLength || !s || context.lineMethod == LineMethod::Thin) return false;
  const bool worldWidth = s->flags & symb::WorldWidth;
  if (context.fx->wanted().paths && !worldWidth) return false;
  const RDRenderState& view = *context.renderState;
  const Vec3f p = context.placement.toView(to<float>(points[0]));
  const float pixel = (view.def.perspective ? -p.z / view.def.distance : 1) / view.pixelsPerUnit[0];
  float half = worldWidth ? std::max(s->startHalfWorldWidth, s->endHalfWorldWidth) * context.widthScale()
                          : context.halfWidth() * pixel;
  if (s->extSymbology && s->extSymbology->finishes & finish::CapMask) half = pixel / 20;
  const Vec3f ends[] = {p - Vec3f{half, 0, 0}, p + Vec3f{half, 0, 0}};
  drawCurvePolyline(context, 2, ends, 0);
  return true;
}

}  // namespace

bool comesBack(const PointArray& points) {
  return points.visit([n = points.size()](const auto* p) {
    if (n < 4) return false;
    const auto away2 = [=](const auto& q) { return double(dot(q - *p, q - *p)); };
    const double gap2 = away2(p[n - 1]) * 1e12;
    const auto isFar = [=](const auto& q) { return away2(q) >= gap2 && std::isfinite(away2(q)); };  // and no break
    return gap2 == 0 || std::any_of(p, p + n, isFar);
  });
}

void drawPolyline(RDDrawContext& context, const PointArray& points) {
  const bool closes = context.lineMethod == LineMethod::BackEnd && comesBack(points);
  drawPolyline(context, points, closes ? uint32_t(LineFlag::Outline) : 0);
}

void drawPolyline(RDDrawContext& context, const PointArray& points, uint32_t joinWord) {
  const size_t n = points.size();
  if (n < 2 || drawDot(context, points)) return;
  const bool worldWidth = context.symbology && context.symbology->flags & symb::WorldWidth;
  if (context.lineMethod == LineMethod::Stroker && (!context.fx->wanted().paths || worldWidth))
    return strokeLineString(context, points);

  if (context.insideView) return drawInView(context, points, joinWord);

  context.fx->setTransformPoints(false);
  PointBuffer<Vec3f> view(n);
  const size_t kept = points.visit([&](const auto* p) {
    if (n >= longLine) return thinning::thin(context, n, p, view.data());
    const thinning::ToView<std::remove_cvref_t<decltype(*p)>> toView(context.placement);
    std::transform(p, p + n, view.data(), toView);
    return n;
  });
  clipAndDraw(context, kept, view.data(), joinWord);
}

void drawCurvePolyline(RDDrawContext& context, size_t count, const Vec3f* xyz, uint32_t joinWord) {
  if (count < 2) return;
  if (context.lineMethod == LineMethod::Stroker) return strokeCurve(context, count, xyz, joinWord);
  context.fx->setTransformPoints(false);
  if (context.insideView)
    drawRun(context, count, xyz, joinWord);
  else
    clipAndDraw(context, count, xyz, joinWord);
}
