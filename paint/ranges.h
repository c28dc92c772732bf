// Where a range lies in the view.
#pragma once

#include <array>
#include <cstdint>

#include "base/point_array.h"
#include "displaylist/ranges.h"
#include "draw/view_record.h"

struct EntryGroup;

// Whether the range can be seen. Sets the context's `insideView`, `subPixel` and `betweenPixels` and grows its damaged
// region. A range around it that lies wholly inside the view answers for it.
bool classifyRange(const RangeRecord& range, RDDrawContext& context, BoundingRangeRecord* around = nullptr);

// How far a range reaches: in pixels of the window, and along directions that can tell what lies behind what. What is
// endless reaches everywhere.
struct Extent {
  struct Reach {
    float low, high;
  };
  Reach across, down;
  std::array<Reach, 4> along;  // away from the eye, and the axes of the world
};
Extent extentOf(const RangeRecord& range, const RDDrawContext& context);

// Whether nothing can be seen of a part of an element that itself may be seen: as of most pads of a net, and most lines
// of a grid, when one looks closely. The part lies between two corners, or around points.
bool isPartBeside(const Vec3f& low, const Vec3f& high, const RDDrawContext& context);
bool isPartBeside(const PointArray& points, const RDDrawContext& context);

// Icons reach as far beyond their points as their pixels do.
RangeRecord withIcons(RangeRecord range, const RDDrawContext& context);

// In place of classifyRange while shadow volumes are counted: what casts them may lie anywhere. False for a range that
// no shadow in the view can come from.
bool mayCastShadow(const RangeRecord& range, RDDrawContext& context);
// Its clip then cuts the whole of it, not only what the view shows.
void seeWholeRange(const RangeRecord& range, RDDrawContext& context);

// How far away from the eye a group reaches at least, and at most.
Extent::Reach depthsOf(const EntryGroup& group, RDDrawContext& context);
// Whether lines may come before something that lies behind them, and it can be seen; in lists that are sorted, whether
// texts may come before an area of their plane. Tells the context whether depths wait: on paper alone pixels show how
// much of them lines have covered.
bool mayLinesComeFirst(DisplayList& list, RDDrawContext& context, bool onPaper);
// How many pixels the lines that may be seen reach beside their middles.
float reachOfLines(DisplayList& list, RDDrawContext& context);
// Groups of entries. Of the first 64 in a group each has a bit, which is 0 only when the functions above find that
// nothing of it can be seen; it is all 0 when that holds for the whole group.
uint64_t entriesInView(EntryGroup& group, RDDrawContext& context);
bool mayCastShadow(const EntryGroup& group, RDDrawContext& context);
// Whether no face of the group can cover a pixel.
bool liesBetweenPixels(const EntryGroup& group, RDDrawContext& context);

// Six doubles, or four: minimum and maximum corner. A null range holds nothing.
bool pointInRange3d(const double* range, const double* point);
bool pointInRange2d(const double* range, const double* point);

// 1: the group needs no tests of its own, 0: draw and test it, -1: it cannot be seen.
int32_t pushBoundingRange3d(RDView& view, const double* range);
int32_t pushBoundingRange2d(RDView& view, const double* range, double depth);
void popBoundingRange(RDView& view);
