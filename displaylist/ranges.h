// The bounding ranges that a host puts around groups of elements during a paint.
#pragma once

#include <cstdint>
#include <utility>

#include "base/handles.h"
#include "base/vec.h"
#include "displaylist/element.h"
#include "displaylist/record_pool.h"

struct BoundingRangeRecord {
  BoundingRangeRecord* next = nullptr;  // the one around it
  Vec3f corners[8];                     // in view coordinates
  bool visible = false;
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
