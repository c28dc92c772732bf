// Where a range lies in the view, and the bounding ranges that a host puts around groups of elements during a paint.
#pragma once

#include <cstdint>
#include <utility>

#include "base/handles.h"
#include "base/vec.h"
#include "displaylist/element.h"
#include "displaylist/record_pool.h"

struct EntryGroup;
struct RDDrawContext;
struct RDRenderState;
struct RDView;

struct BoundingRangeRecord {
  BoundingRangeRecord* next = nullptr;  // the one around it
  Vec3f corners[8];                     // in view coordinates
  uint32_t code = 0;                    // of classifyRange
  uint32_t occlusion = 0;               // how it lies to the clip: a code of Visibility
  bool subPixel = false, insideView = false;
  float regionTolerance = 0;
  float screenRect[4] = {};  // left, top, right, bottom in pixels
  bool rectValid = false;
};

class RangeStack {
 public:
  BoundingRangeRecord* top() const { return top_; }
  BoundingRangeRecord* push();
  void pop();
  void clear();

  // Puts the stack out of sight while something else is drawn.
  BoundingRangeRecord* exchangeTop(BoundingRangeRecord* top) { return std::exchange(top_, top); }

 private:
  RecordPool<BoundingRangeRecord, 100> pool_;
  BoundingRangeRecord* top_ = nullptr;
};

// 0 when the range cannot be seen; else 1 or, when the context records bands, the mask of the screen bands it touches.
// Sets the context's `insideView` and `subPixel` and grows its damaged region. A range around it that lies wholly
// inside the view answers for it.
uint32_t classifyRange(const RangeRecord& range, RDDrawContext& context, BoundingRangeRecord* around = nullptr);

// True only when classifyRange finds that nothing of a group can be seen.
bool liesOutside(const EntryGroup& group, RDDrawContext& context);

// 12 columns above 12 rows of the viewport, the first one highest.
uint32_t screenBandMask(const RDRenderState& view, float left, float top, float right, float bottom);

// Six doubles, or four: minimum and maximum corner. A null range holds nothing.
bool pointInRange3d(const double* range, const double* point);
bool pointInRange2d(const double* range, const double* point);

// 1: the group needs no tests of its own, 0: draw and test it, -1: it cannot be seen.
int32_t pushBoundingRange3d(RDView& view, const double* range);
int32_t pushBoundingRange2d(RDView& view, const double* range, double depth);
void popBoundingRange(RDView& view);
