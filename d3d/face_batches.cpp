#include "d3d/face_batches.h"

#include <algorithm>
#include <numeric>

namespace d3d {

constexpr size_t mostBatches = 32;

size_t FaceBatches::triangles() const {
  const auto add = [](size_t sum, const Batch& b) { return sum + b.faces.indices().size() / 3; };
  return std::accumulate(batches_.begin(), batches_.begin() + ptrdiff_t(used_), size_t(0), add);
}

void FaceBatches::clear() {
  constexpr size_t kept = 4;  // of their memory
  for (Batch& batch : inOrder()) batch.faces.clear();
  if (used_ > kept) batches_.resize(kept);
  used_ = 0;
}

bool FaceBatches::mayBegin(size_t vertices) const {
  return !used_ || (used_ < mostBatches && vertices <= FaceBatch::mostVertices);
}

bool FaceBatches::add(const DrawKind& kind, size_t vertices, FunctionRef<void(FaceBatch&)> add) {
  size_t at = used_;  // the last one of the kind, or a new one
  while (at && batches_[at - 1].kind != kind) --at;
  at = at ? at - 1 : used_;
  const bool hasRoom = at < used_ ? batches_[at].faces.hasRoom(vertices) : mayBegin(vertices);
  const bool ordered = !used_ || at + 1 == used_ || kind.mayWaitBeside(batches_[0].kind);
  if (!hasRoom || !ordered) return false;

  const auto addTo = [&](size_t number) {
    batches_.reserve(mostBatches);  // they stay where they are
    if (number == batches_.size()) batches_.emplace_back();
    Batch& batch = batches_[number];
    if (number == used_) batch.kind = kind, ++used_;
    const FaceBatch::End begin = batch.faces.end();
    add(batch.faces);
    return FaceGroup{number, &batch.faces, begin, batch.faces.end(), kind.alphaLimit >= 0};
  };
  FaceGroup group = addTo(at);
  if (at + 1 < used_ && order_.meetsLater(group)) {
    batches_[at].faces.shrink(group.begin);
    if (!mayBegin(vertices)) return false;
    group = addTo(used_);
  }
  if (group.batch) order_.add(group);  // nothing comes before the first
  return true;
}

}  // namespace d3d
