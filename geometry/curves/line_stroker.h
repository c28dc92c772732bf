// Turns wide, tapered, dashed and textured lines into triangles, or into outlines during vector output.
#pragma once

#include <cstddef>
#include <memory>

#include "base/point_array.h"
#include "base/vec.h"

struct RDDrawContext;

// Whether the current symbology needs to know how far along the line a point lies. A line style counts only where the
// caller says so.
bool strokeNeedsDistances(const RDDrawContext& context, bool withStyle);

// Strokes one line string in element coordinates, of any of the four layouts, without breaks.
void strokeLineString(RDDrawContext& context, const PointArray& points);

// One pass over a line that comes in pieces of view coordinates.
class LineStroker {
 public:
  // `length` is that of the whole line, in view units, or 0 without distances. `closes` joins a chain whose last point
  // repeats its first.
  LineStroker(RDDrawContext& context, float length, bool closes);
  ~LineStroker();
  LineStroker(const LineStroker&) = delete;
  LineStroker& operator=(const LineStroker&) = delete;

  // Distances are those of the points, or null; a range gives the distances of the first and the last point alone. The
  // next piece begins with the last point of this one, unless this is the `last` one of the line.
  void addPolyline(size_t n, const Vec3f* points, const float* distances, const float* range, bool last);
  // Ends the pass; without it nothing more is drawn.
  void finish();

 private:
  struct Work;
  std::unique_ptr<Work> work_;
};
