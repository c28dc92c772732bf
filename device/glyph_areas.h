// Where characters lie that wait among glass. Glass that comes later in their plane lies over them, so they are painted
// before it.
#pragma once

#include "base/function_ref.h"
#include "device/face_order.h"

struct GlyphRun;

namespace device {

class GlyphAreas {
 public:
  bool empty() const { return areas_.empty(); }
  void clear() { areas_.clear(); }
  // Their places are in the view; `place` and `pixel` as in FaceOrder. Calls `full` when all that wait have to be
  // painted first.
  void add(const GlyphRun& run, const View& view, const Mat3f& place, float pixel, FunctionRef<void()> full);
  // Whether glass lies over some of them.
  bool lieUnder(const FaceBatch& glass, bool hasHoles) {
    return order_.meetsLater({0, &glass, {}, glass.end(), hasHoles});
  }

 private:
  FaceBatch areas_;
  FaceOrder order_;
};

}  // namespace device
