#include "kelvor/settled_columns.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "base/sse.h"
#include "kelvor/items.h"
#include "kelvor/raster/line_pieces.h"

namespace kelvor {
namespace {

// A part of a row, painted once more beside the picture.
class Trial {
 public:
  static constexpr int most = 256;

  Trial(const Draw& draw, const KelvorDrawState& state, float z) : draw_(draw), state_(state), planes_(state.target) {
    state_.target = {.width = most, .height = 1, .depth = depth_.data()};
    state_.pattern = 0, state_.smoothed = false;  // pixels that are covered in part change even less
    if (planes_.word) state_.target.word = word_.data();
    if (draw.keepsDepth) state_.farthest = 0, state_.depthTestOffset = std::numeric_limits<float>::infinity();
    for (const auto& [x, y] : {std::pair(0, 0), {most, 0}, {most, 1}, {0, 1}})
      shape_.corner[size_t(corners_++)] = {float(x), float(y), z, {0, 0.5f, 1}, {}, {}};
  }
  // Calls changed(column) for the columns of the row that are not as they were.
  template <class Changed>
  void paint(int row, int from, int count, Changed changed) {
    const ptrdiff_t at = ptrdiff_t(row) * planes_.width + from;
    std::copy_n(planes_.depth + at, count, depth_.data());
    if (planes_.word) std::copy_n(planes_.word + at, count, word_.data());
    state_.clip = {0, 0, count, 1};
    paintFace(draw_, state_, Road::Screen, shape_, corners_);
    for (int i = 0; i < count; ++i)
      if (depth_[size_t(i)] != planes_.depth[at + i] || (planes_.word && word_[size_t(i)] != planes_.word[at + i]))
        changed(from + i);
  }

 private:
  const Draw& draw_;
  KelvorDrawState state_;
  const RasterTarget planes_;
  Shape shape_;
  int corners_ = 0;
  alignas(64) std::array<float, most> depth_{};
  alignas(64) std::array<uint32_t, most> word_{};
};

}  // namespace

void SettledColumns::count(const Draw& draw, const KelvorDrawState& state, const Vec3f& low, const Vec3f& high) {
  const auto [left, top, right, bottom] = state.clip;
  const auto within = [](float from, float to, int first, int end) {
    return std::max(std::min(to, float(end)) - std::max(from, float(first)), 0.0f) / float(end - first);
  };
  layers_ += float(counted) * within(low.x, high.x, left, right) * within(low.y, high.y, top, bottom);
  if (layers_ >= next_) find(draw, state);
}

// The lowest depth in an area: as long as a draw does not lower any, all below is hidden.
static float lowestDepth(const RasterTarget& planes, const ClipRect& area) {
  constexpr int together = 16;
  const __m128 most = _mm_set1_ps(std::numeric_limits<float>::max());
  __m128 lowest[] = {most, most, most, most};
  for (int row = area.top; row < area.bottom; ++row) {
    const float* const depth = planes.depth + ptrdiff_t(row) * planes.width;
    int x = area.left;
    for (; x + together <= area.right; x += together)
      for (int i = 0; i < 4; ++i) lowest[i] = _mm_min_ps(lowest[i], _mm_loadu_ps(depth + x + 4 * i));
    for (; x < area.right; ++x) lowest[0] = _mm_min_ps(lowest[0], _mm_set1_ps(depth[x]));
  }
  alignas(16) float four[4];
  _mm_store_ps(four, _mm_min_ps(_mm_min_ps(lowest[0], lowest[1]), _mm_min_ps(lowest[2], lowest[3])));
  return *std::min_element(four, four + 4);
}

// Finds the widest columns that stay as they are in all rows.
void SettledColumns::find(const Draw& draw, const KelvorDrawState& state) {
  const ClipRect& clip = state.clip;
  const int least = std::min(32, clip.right - clip.left);  // fewer are not worth it
  next_ = 2 * layers_, left_ = right_ = 0;
  if ((state.pattern || state.smoothed) && !liesOver(state)) return;
  if (draw.keepsDepth || state.depthTestOffset == state.depthOffset)
    floor_ = lowestDepth(state.target, clip) - state.depthTestOffset -
             0x1p-20f * (1 + std::abs(state.depthTestOffset));  // for what is rounded
  Trial trial(draw, state, z_);
  int left = clip.left, right = clip.right;
  for (int row = clip.top; row < clip.bottom; ++row) {
    int begun = left, widest = left, end = left;
    const auto changed = [&](int column) {
      if (column - begun > end - widest) widest = begun, end = column;
      begun = column + 1;
    };
    for (int from = left; from < right; from += Trial::most)
      trial.paint(row, from, std::min(right - from, Trial::most), changed);
    changed(right);
    left = widest, right = end;
    if (right - left < least) return;
  }
  left_ = left, right_ = right;
}

}  // namespace kelvor
