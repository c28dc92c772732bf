#include "device/views.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "draw/render_state.h"

namespace device {

void Views::begin(const RDRenderState& state) {
  state_ = &state;
  matrix_.reset(), layer_ = 0;
  isKnown_ = false;
}

void Views::setMatrix(const float* m) {
  if (m)
    std::copy_n(m, 16, matrix_.emplace().begin());
  else
    matrix_.reset();
  isKnown_ = false;
}

void Views::setLayer(int layer) { isKnown_ &= std::exchange(layer_, layer) == layer; }

void Views::setViewport(const gpu::Area& whole, std::optional<Vec2<int32_t>> picture) {
  whole_ = viewport_ = whole, isKnown_ = false;
  // Devices know no larger ones, and none that is turned inside out.
  constexpr int32_t most = 1 << 13;
  const auto& [x, y, width, height] = whole;
  const bool fits = std::min(width, height) >= 0 && std::min(x, y) >= -most && width <= most - x && height <= most - y;
  if (fits || !picture) return;
  const Rect seen = intersection({x, y, width, height}, {0, 0, picture->x, picture->y});
  viewport_ = {seen.x, seen.y, std::max(seen.w, 0), std::max(seen.h, 0)};
}

DepthOfLines Views::depthOfLines() const {
  const float* const m = matrix_ ? matrix_->data() : state_->projection[0];
  return state_->def.perspective ? DepthOfLines{m[14] / state_->def.far, m[10]} : DepthOfLines();
}

uint32_t Views::find() {
  const Projector projector{.matrix = matrix_ ? matrix_->data() : state_->projection[0],
                            .perspective = state_->def.perspective,
                            .mirrored = state_->plotMirror,
                            .far = state_->def.far,
                            .layer = layer_,
                            .whole = whole_,
                            .viewport = viewport_};
  return numberOf(projector.view(), inverseOf(projector));
}

uint32_t Views::numberOf(const View& view, const Entry& inverse) {
  const auto known = std::ranges::find(known_, view, &Known::view);
  const auto number = uint32_t(known - known_.begin());
  if (known == known_.end()) known_.push_back({view, inverse, table_.find(inverse)});
  return number;
}

gpu::Slice Views::show(gpu::Device& device, uint32_t number) {
  Known& known = known_[number];
  if (known.slice.data) return known.slice;
  known.slice = device.room(sizeof known.view, gpu::Until::FrameEnd);
  if (known.slice.data) std::memcpy(known.slice.data, &known.view, sizeof known.view);
  return known.slice;
}

void Views::forgetSlices() {
  for (Known& known : known_) known.slice = {};
}

}  // namespace device
