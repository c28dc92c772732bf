// Faces that wait to be drawn. Where depths decide what is seen they wait side by side, in a batch for each kind of
// draw: so faces by turns take few draws.
#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <unordered_map>

#include "base/function_ref.h"
#include "device/draw_kind.h"
#include "device/face_batch.h"
#include "device/face_order.h"

namespace device {

class FaceBatches {
 public:
  struct Batch {
    DrawKind kind;
    FaceBatch faces;
  };

  bool empty() const { return !used_; }
  template <class Visit>
  void forEach(Visit visit) {
    for (size_t i = 0; i < used_; ++i) visit(batches_[i]);
  }
  // All that wait, when they are of one kind.
  Batch* alone() { return used_ == 1 ? &batches_[0] : nullptr; }
  size_t triangles() const { return triangles_; }
  // Whether those wait through which lines show that came before.
  bool lieOverLines() const { return used_ && batches_[0].kind.overLines; }
  void clear();
  // How those are seen that come when none wait: see FaceOrder.
  void begin(const View& view, const Mat3f& place, float pixel) { order_.begin(view, place, pixel); }
  // `add` puts faces of a kind, with so many vertices, into the batch that it is given, and maybe into another one
  // instead. False when those that wait have to be drawn first.
  bool add(const DrawKind& kind, size_t vertices, FunctionRef<void(FaceBatch&)> add);

 private:
  bool mayBegin(size_t vertices) const;

  struct Hash {  // most kinds differ in one of these
    size_t operator()(const DrawKind& kind) const {
      return std::hash<const void*>()(kind.texture.texture) ^ std::hash<ClipAreas::Area>()(kind.area);
    }
  };

  std::deque<Batch> batches_;  // they stay where they are
  size_t used_ = 0, triangles_ = 0;
  std::unordered_map<DrawKind, size_t, Hash> last_;  // the number of the last batch of each kind
  FaceOrder order_;
};

}  // namespace device
