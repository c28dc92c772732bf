#include "kelvor/face_queue.h"

#include <algorithm>
#include <climits>
#include <cstdint>

#include "kelvor/raster/shape.h"

namespace kelvor {

struct FaceQueue::Face {
  Fill fill;
  Shape shape;
};

namespace {

constexpr size_t most = 4096;                              // faces that wait
constexpr float worthWaking = 500000, worthKeeping = 200;  // work of a draw and of a face, in ns
constexpr float setUp = 60;                                // of a face, in ns
constexpr int bands = 32;

}  // namespace

FaceQueue::FaceQueue() = default;
FaceQueue::~FaceQueue() = default;

void FaceQueue::begin(size_t count, float pixelCost) {
  waiting_.clear(), rows_.clear(), waits_ = false;
  expected_ = count, taken_ = 0;
  pixelCost_ = pixelCost, work_ = 0;
}

void FaceQueue::releaseMemory() { waiting_ = {}, rows_ = {}; }

void FaceQueue::add(const KelvorDrawState& state, Fill fill, const Shape& shape, bool onRaster) {
  const int top = shape.band[0].top, end = shape.band[size_t(shape.bands) - 1].end;
  if (!waits_) {
    // The faces so far tell what is to come.
    const auto [left, right] = std::minmax({shape.corner[0].x, shape.corner[1].x, shape.corner[2].x});
    const float widest = float(state.clip.right - state.clip.left);
    const float width = onRaster ? std::min((right - left) / 2, widest) : widest;
    work_ += setUp + pixelCost_ * float(end - top) * width, ++taken_;
    const float each = work_ / float(taken_);
    waits_ = each > worthKeeping && each * float(std::max(expected_, taken_)) > worthWaking && workers_.present();
    if (!waits_) return fill(state, shape);
    waiting_.reserve(std::min(expected_, most)), rows_.reserve(waiting_.capacity());
  }
  if (waiting_.size() == most) finish(state);
  waiting_.emplace_back(fill, shape), rows_.push_back({top, end});
}

void FaceQueue::finish(const KelvorDrawState& state) {
  if (waiting_.empty()) return;
  int top = INT_MAX, end = 0;
  for (const Rows& r : rows_) top = std::min(top, r.top), end = std::max(end, r.end);
  workers_.run(bands, [&](int band) {
    const auto row = [&](int i) { return top + int(int64_t(end - top) * i / bands); };
    KelvorDrawState part = state;
    part.clip.top = row(band), part.clip.bottom = row(band + 1);
    for (size_t i = 0; i < rows_.size(); ++i)
      if (rows_[i].top < part.clip.bottom && rows_[i].end > part.clip.top) waiting_[i].fill(part, waiting_[i].shape);
  });
  waiting_.clear(), rows_.clear();
}

}  // namespace kelvor
