#include "kelvor/face_queue.h"

#include <algorithm>
#include <climits>
#include <cstdint>

#include "kelvor/raster/shape.h"

namespace kelvor {

struct FaceQueue::Face {
  int top, end;
  Fill fill;
  Shape shape;
};

namespace {

constexpr size_t most = 4096;           // faces that wait
constexpr float worthWaking = 2000000;  // opaque pixels, or as much other work
constexpr float setUp = 30;             // of a face, in such pixels
constexpr int bands = 32;

}  // namespace

FaceQueue::FaceQueue() = default;
FaceQueue::~FaceQueue() = default;

void FaceQueue::begin(size_t count, float pixelCost) {
  waiting_.clear(), waits_ = false;
  expected_ = count, taken_ = 0;
  pixelCost_ = pixelCost, work_ = 0;
}

void FaceQueue::releaseMemory() { waiting_ = {}; }

void FaceQueue::add(const KelvorDrawState& state, Fill fill, const Shape& shape, bool onRaster) {
  const int top = shape.band[0].top, end = shape.band[size_t(shape.bands) - 1].end;
  if (!waits_) {
    // The faces so far tell what is to come.
    const auto [left, right] = std::minmax({shape.corner[0].x, shape.corner[1].x, shape.corner[2].x});
    const float widest = float(state.clip.right - state.clip.left);
    const float width = onRaster ? std::min((right - left) / 2, widest) : widest;
    work_ += setUp + pixelCost_ * float(end - top) * width, ++taken_;
    waits_ = work_ / float(taken_) * float(std::max(expected_, taken_)) > worthWaking;
    if (!waits_) return fill(state, shape);
    waiting_.reserve(std::min(expected_, most));
  }
  if (waiting_.size() == most) finish(state);
  waiting_.push_back({top, end, fill, shape});
}

void FaceQueue::finish(const KelvorDrawState& state) {
  if (waiting_.empty()) return;
  int top = INT_MAX, end = 0;
  for (const Face& f : waiting_) top = std::min(top, f.top), end = std::max(end, f.end);
  workers_.run(bands, [&](int band) {
    const auto row = [&](int i) { return top + int(int64_t(end - top) * i / bands); };
    KelvorDrawState part = state;
    part.clip.top = row(band), part.clip.bottom = row(band + 1);
    for (const Face& f : waiting_)
      if (f.top < part.clip.bottom && f.end > part.clip.top) f.fill(part, f.shape);
  });
  waiting_.clear();
}

}  // namespace kelvor
