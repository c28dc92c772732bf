#include "device/face_batches.h"

namespace device {

constexpr size_t mostBatches = 1000;

void FaceBatches::clear() {
  constexpr size_t kept = 4;  // of their memory
  forEach([](Batch& batch) { batch.faces.clear(); });
  if (used_ > kept) batches_.resize(kept);
  used_ = triangles_ = 0;
  last_.clear();
}

bool FaceBatches::mayBegin(size_t vertices) const {
  return !used_ || (used_ < mostBatches && vertices <= FaceBatch::mostVertices);
}

bool FaceBatches::add(const DrawKind& kind, size_t vertices, FunctionRef<void(FaceBatch&)> add) {
  const auto known = last_.find(kind);
  const size_t at = known != last_.end() ? known->second : used_;
  const bool hasRoom = at < used_ ? batches_[at].faces.hasRoom(vertices) : mayBegin(vertices);
  const bool ordered = !used_ || at + 1 == used_ || kind.mayWaitBeside(batches_[0].kind);
  if (!hasRoom || !ordered) return false;

  const auto addTo = [&](size_t number) {
    if (number == batches_.size()) batches_.emplace_back();
    Batch& batch = batches_[number];
    if (number == used_) batch.kind = kind, last_[kind] = used_++;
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
  triangles_ += (group.end.indices - group.begin.indices) / 3;
  if (group.batch) order_.add(group);  // nothing comes before the first
  return true;
}

}  // namespace device
