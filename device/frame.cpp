#include "device/frame.h"

#include <algorithm>

namespace device {

gpu::Area Frame::partIn(const Rect& area) const {
  const Rect r = intersection(area, {frame_->x, frame_->y, frame_->width, frame_->height});
  return {r.x - frame_->x, r.y - frame_->y, r.w, r.h};
}

gpu::Area Frame::common(const gpu::Area& a, const Rect& b) const {
  const Rect part = intersection(b, {0, 0, frame_->width, frame_->height});  // devices know no larger ones
  const Rect r = intersection({a.x, a.y, a.width, a.height}, part);
  return {r.x, r.y, r.w, r.h};
}

gpu::Draw Frame::drawIn(Views& views, const DrawKind& kind) const {
  const float(&depth)[4] = views.of(kind).depth;
  gpu::Draw draw;
  draw.constants[0] = views.show(*device_, kind.projection);
  draw.viewport = kind.viewport, draw.scissor = kind.scissor, draw.depths = {depth[2], depth[2] + depth[3]};
  if (kind.area) draw.scissor = common(kind.scissor.value_or(kind.viewport), kind.area->place.pixels);
  return draw;
}

Vec2<int32_t> Frame::endOfPage() const {
  return {std::min(frame_->width, frame_->pageWidth - frame_->x),
          std::min(frame_->height, frame_->pageHeight - frame_->y)};
}

bool Frame::grow(std::initializer_list<DeviceScratch::Use> uses) {
  const bool good = frame_->scratch->grow(*device_, uses, frame_->width, frame_->height);
  lacksDraws_ |= !good;
  return good;
}

gpu::Texture* Frame::copyOf(gpu::Texture& picture, DeviceScratch::Use use) {
  if (!grow({use})) return nullptr;
  gpu::Texture* const copy = scratch(use);
  return device_->copy(*copy, 0, 0, picture, all()) ? copy : nullptr;
}

void Frame::noteRefusals() {
  const uint64_t before = std::exchange(refusals_, device_->totals().refusals);
  lacksDraws_ |= refusals_ != before;
}

}  // namespace device
