#include "geometry/curves/draw_polyline.h"

#include "base/restore.h"
#include "display/display_context.h"
#include "draw/rdfx.h"
#include "draw/thinning.h"
#include "geometry/curves/clip_polyline.h"
#include "geometry/curves/line_stroker.h"
#include "geometry/curves/point_buffer.h"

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
  size_t points;
  Vec3f* run;  // room for all points and one more
  RunWords words;
  size_t count = 0;

  void start(bool outside) {
    if (outside) words.startsOutside();
  }
  void add(const Vec3f& p) { run[count++] = p; }
  void passed(bool outside) {
    if (!outside || !count) return;
    draw(words.cut());
    count = 0;
  }
  void end() { draw(words.last()); }
  void draw(uint32_t word) {
    if (count == 2 && points > 2) word |= LineFlag::Part;
    drawRun(context, count, run, word);
  }
};

void clipAndDraw(RDDrawContext& context, size_t n, const Vec3f* points, uint32_t joinWord) {
  PointBuffer<Vec3f> run(n + 1);
  RunSink sink{context, n, run.data(), RunWords(joinWord)};
  const ViewMargin margin = context.vectorMode ? ViewMargin{} : lineMargin(context);
  clipPolyline(
      *context.renderState, n, [=](size_t i) { return points[i]; }, margin + patternMargin(context), sink);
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
    context.fx->setTransformPoints(1);
    context.fx->lines({joinWord, points});
  }
}

}  // namespace

void drawPolyline(RDDrawContext& context, const PointArray& points, uint32_t joinWord) {
  const size_t n = points.size();
  if (n < 2) return;
  const bool worldWidth = context.symbology && context.symbology->flags & symb::WorldWidth;
  if (context.lineMethod == 0 && (!context.vectorMode || worldWidth)) return strokeLineString(context, points);

  // The pieces of a closed outline are joined at its seam when they are complete.
  const bool closed = joinWord == LineFlag::Outline;
  const JoinedLines joined(*context.fx, closed);
  if (context.insideView) return drawInView(context, points, joinWord);

  context.fx->setTransformPoints(0);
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
  if (context.lineMethod == 0) return strokeCurve(context, count, xyz, joinWord & LineFlag::JoinStart);
  context.fx->setTransformPoints(0);
  if (context.insideView)
    drawRun(context, count, xyz, joinWord);
  else
    clipAndDraw(context, count, xyz, joinWord);
}
