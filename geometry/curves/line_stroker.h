// Turns wide, tapered, dashed and textured lines into triangles, or into outlines during vector output.
#pragma once

#include <cstddef>

#include "base/point_array.h"
#include "base/vec.h"
#include "geometry/curves/stroke_chain.h"
#include "geometry/curves/stroke_style.h"

struct BezierSeg;
struct RDDrawContext;

// Whether the current symbology needs to know how far along the line a point lies.
bool strokeNeedsDistances(const RDDrawContext& context);

// Strokes one line string without breaks: in element coordinates, or in those of the view. Of the flags JoinStart and
// Smooth count.
void strokeLineString(RDDrawContext& context, const PointArray& points);
void strokeCurve(RDDrawContext& context, size_t n, const Vec3f* points, uint32_t joinWord);

// One pass over lines that come in pieces of view coordinates.
class LineStroker {
 public:
  // `length` is that of all lines, in view units, or 0 without distances. `closes` joins those whose last point repeats
  // their first.
  LineStroker(RDDrawContext& context, float length, bool closes);

  // Distances are those of the points along the line, or null. The next piece begins with the last point of this one,
  // unless something was left out between them. A smooth one follows a curve.
  void addPolyline(size_t n, const Vec3f* points, const double* distances, bool smooth);
  void leaveOut(const BezierSeg& curve);
  void endLine();
  // Comes at last.
  void finish();

 private:
  // The distance of the next point as it is seen in perspective, counted from the near plane on.
  double seenDistance(const Vec3f& p);

  RDDrawContext& context_;
  StrokeStyle style_;
  StrokeChain chain_;
  struct {
    double distance = 0;
    Vec3f last;
    bool begun = false;
  } seen_;
};
