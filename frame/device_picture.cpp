#include "frame/device_picture.h"

#include <algorithm>
#include <utility>

#include "base/area_list.h"
#include "d3d/scratch.h"
#include "frame/painting_device.h"

namespace {

gpu::Area areaOf(const Rect& r) { return {r.x, r.y, r.w, r.h}; }

}  // namespace

DevicePicture::DevicePicture(uint32_t* words, int32_t width, int32_t height) : words_(words) {
  frame_.width = width, frame_.height = height;
}
DevicePicture::~DevicePicture() { finish(); }

bool DevicePicture::moveTo(std::shared_ptr<PaintingDevice> device, bool hasPicture) {
  if (device_ == device) return true;
  if (device_) fetch(all());
  painter_ = nullptr, painted_ = written_ = {};
  device_.reset();
  const auto make = [&](gpu::Format format) {
    return makeEmpty(device->gpu(), {.format = format, .width = frame_.width, .height = frame_.height, .target = true});
  };
  frame_ = {frame_.width, frame_.height, make(gpu::Format::BGRA8), make(gpu::Format::DepthStencil), device->scratch()};
  if (!frame_.colour || !frame_.depth) return false;
  device_ = std::move(device);
  if (hasPicture) written_ = all();
  return true;
}

void DevicePicture::finish() {
  if (painter_) painter_->finish();
}

bool DevicePicture::upload() {
  if (isEmpty(written_)) return true;
  finish();
  const uint32_t* const from = words_ + size_t(written_.y) * size_t(frame_.width) + size_t(written_.x);
  if (!device_->gpu().write(*frame_.colour, areaOf(written_), from, size_t(frame_.width) * sizeof *from)) return false;
  written_ = {};
  return true;
}

std::shared_ptr<const void> DevicePicture::beginPaint(RDGlibD3D& painter) {
  if (!upload() || !painter.bind(frame_)) return nullptr;
  painter_ = &painter;
  painted_ = all();
  const auto open = std::make_shared<char>();
  open_ = open;
  return open;
}

void DevicePicture::write(const Rect& area) {
  if (!isEmpty(painted_)) upload();  // between two areas the words may be old
  written_ = around(written_, area);
}

bool DevicePicture::fetch(const Rect& area) {
  const Rect part = newer(area);
  if (isEmpty(part)) return true;
  if (!isEmpty(intersection(part, written_)) && !upload()) return false;
  finish();
  uint32_t* const to = words_ + size_t(part.y) * size_t(frame_.width) + size_t(part.x);
  if (!device_->gpu().read(*frame_.colour, areaOf(part), to, size_t(frame_.width) * sizeof *to)) return false;
  if (part == painted_ && open_.expired()) painted_ = {};
  return true;
}

bool DevicePicture::isLost() const { return !isEmpty(painted_) && device_->gpu().loss() != gpu::Loss::None; }

bool DevicePicture::copy(DevicePicture& from, int32_t x, int32_t y, const Rect& place, bool depth) {
  if (!from.upload() || !upload()) return false;
  from.finish(), finish();
  gpu::Device& gpu = device_->gpu();
  const gpu::Area area{x, y, place.w, place.h};
  if (!gpu.copy(*frame_.colour, place.x, place.y, *from.frame_.colour, area)) return false;
  if (depth && !gpu.copy(*frame_.depth, place.x, place.y, *from.frame_.depth, area)) return false;
  painted_ = around(painted_, place);
  return true;
}
