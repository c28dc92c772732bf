// Cuts a line string at the view box, widened by what the line is wide, into the runs that can be seen.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "base/clip_params.h"
#include "base/cut_polygon.h"
#include "base/point_array.h"
#include "base/vec.h"
#include "draw/draw_context.h"
#include "draw/pixel_margin.h"
#include "resources/symbology.h"

// Pixels around the view in which a dashed line keeps its course: dashes are counted from its start, so that cut at the
// view they would move with it.
inline ViewMargin patternMargin(const RDDrawContext& context) {
  constexpr float reach = 0x1p20f;
  const RDRenderState& view = *context.renderState;
  const float units = context.lineStyle ? reach / view.pixelsPerUnit[0] : 0;
  return view.def.perspective ? ViewMargin{0, units / view.def.distance} : ViewMargin{units};
}

// `at(i)` gives point i in view coordinates, alone or with values that go with it: then position(point) and
// mix(a, b, t) are found beside its type. A point with x = FLT_MAX breaks the line.
//   sink.start(outside)  before the first point and after a break
//   sink.add(point)      the next point of the run, cut or whole
//   sink.passed(outside) behind each point; outside, the run has ended
inline const Vec3f& position(const Vec3f& p) { return p; }

// The part of a segment that is seen, from the cut in floats: these can miss the view when it is very long.
inline CutParams<double> seenPart(const RDRenderState& view, const Vec3f& a, const Vec3f& b, const ViewMargin& margin,
                                  const SegmentCut& cut) {
  constexpr float slack = 0x1p-21f, views = 4096;
  const auto isLong = [&] {
    return length(b - a) * view.pixelsPerUnit[0] > views * float(view.viewport.w + view.viewport.h);
  };
  if (std::abs(cut.a + cut.b - 1) < 2 * slack && isLong()) {
    double from[6], to[6];
    const uint32_t codeA = viewBoxOutcode(view.planes, ::to<double>(a), from, margin);
    const uint32_t codeB = viewBoxOutcode(view.planes, ::to<double>(b), to, margin);
    return cutSegment(codeA, from, codeB, to);
  }
  // Rounding may take a bit of a long line, but not let it end inside the view.
  const auto outward = [](float t) { return double(std::min(t + slack, 1.0f)); };
  return {cut.inside, outward(cut.a), outward(cut.b)};
}

template <class At, class Sink>
void clipPolyline(const RDRenderState& view, size_t n, At&& at, const ViewMargin& margin, Sink&& sink) {
  struct Slot {
    decltype(at(size_t())) point;
    float distances[6];
    uint32_t code;
  } slots[2];
  Slot *p = &slots[0], *q = &slots[1];
  bool broken = true;
  for (size_t i = 0; i < n; ++i) {
    q->point = at(i);
    if (position(q->point).x == FLT_MAX) {
      if (!broken) sink.passed(true);
      broken = true;
      continue;
    }
    q->code = viewBoxOutcode(view.planes, position(q->point), q->distances, margin);
    if (broken) {
      sink.start(q->code != 0);
      if (!q->code) sink.add(q->point);
    } else if (!(p->code & q->code)) {
      if (!(p->code | q->code)) {
        sink.add(q->point);
      } else if (const auto cut = seenPart(view, position(p->point), position(q->point), margin,
                                           cutSegment(p->code, p->distances, q->code, q->distances))) {
        if (p->code) sink.add(mix(q->point, p->point, cut.a));
        sink.add(q->code ? mix(p->point, q->point, cut.b) : q->point);
      } else if (!q->code) {
        sink.add(q->point);  // on the border: the next segment begins here
      }
    }
    sink.passed(q->code != 0);
    broken = false;
    std::swap(p, q);
  }
}
