#include "frame/device_picture.h"

#include <algorithm>
#include <utility>

#include "base/area_list.h"
#include "device/scratch.h"
#include "frame/painting_device.h"

DevicePicture::DevicePicture(uint32_t* words, int32_t width, int32_t height)
    : words_(words), width_(width), height_(height) {}
DevicePicture::~DevicePicture() { finish(); }

bool DevicePicture::moveTo(std::shared_ptr<PaintingDevice> device, bool hasPicture) {
  if (device_ == device) return true;
  if (device_) fetch(all());
  painter_ = nullptr, painted_ = written_ = {};
  device_.reset();
  if (!makeTextures(device, margin_)) return false;
  if (hasPicture) written_ = all();
  return true;
}

bool DevicePicture::makeTextures(const std::shared_ptr<PaintingDevice>& device, int32_t margin) {
  const int32_t width = width_ + 2 * margin, height = height_ + 2 * margin;
  const auto make = [&](gpu::Format format) {
    return makeEmpty(device->gpu(), {.format = format, .width = width, .height = height, .target = true});
  };
  DeviceFrame made{width, height, make(gpu::Format::BGRA8), make(gpu::Format::DepthStencil),
                   device->scratch(width, height)};
  if (!made.colour || !made.depth) return false;
  made.pageWidth = width, made.pageHeight = height;
  frame_ = std::move(made), device_ = device, margin_ = margin;
  return true;
}

bool DevicePicture::showTile(const Rect& tile, const Rect& painted, int32_t pageWidth, int32_t pageHeight) {
  const int32_t beside = std::max({tile.x - painted.x, tile.y - painted.y, painted.x + painted.w - tile.x - tile.w,
                                   painted.y + painted.h - tile.y - tile.h});
  const int32_t margin = std::max(margin_, beside);
  const int32_t x = std::min(tile.x, margin), y = std::min(tile.y, margin);
  if (margin != margin_ || x != x_ || y != y_) {
    if (!fetch(all()) || (margin != margin_ && !makeTextures(device_, margin))) return false;
    x_ = x, y_ = y, painted_ = {}, written_ = all();
  }
  frame_.x = tile.x - x, frame_.y = tile.y - y, frame_.pageWidth = pageWidth, frame_.pageHeight = pageHeight;
  return true;
}

void DevicePicture::finish() {
  if (painter_) painter_->finish();
}

bool DevicePicture::upload() {
  if (isEmpty(written_)) return true;
  finish();
  const uint32_t* const from = words_ + size_t(written_.y) * size_t(width_) + size_t(written_.x);
  if (!device_->gpu().write(*frame_.colour, inFrame(written_), from, size_t(width_) * sizeof *from)) return false;
  written_ = {};
  return true;
}

std::shared_ptr<const void> DevicePicture::beginPaint(RDGlibD3D& painter) {
  if (!upload() || !painter.bind(frame_)) return nullptr;
  painter_ = &painter;
  painted_ = all(), isKept_ = false;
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
  uint32_t* const to = words_ + size_t(part.y) * size_t(width_) + size_t(part.x);
  isKept_ = !device_->gpu().read(*frame_.colour, inFrame(part), to, size_t(width_) * sizeof *to);
  if (isKept_) return false;
  if (part == painted_ && open_.expired()) painted_ = {};
  return true;
}

bool DevicePicture::isLost() const { return !isEmpty(painted_) && device_->gpu().loss() != gpu::Loss::None; }

bool DevicePicture::present(HWND window, bool waits) {
  if (!upload()) return false;
  finish();
  return device_->gpu().present(*frame_.colour, inFrame(all()), uintptr_t(window), waits);
}

bool DevicePicture::copy(DevicePicture& from, int32_t x, int32_t y, const Rect& place, bool depth) {
  if (!from.upload() || !upload()) return false;
  from.finish(), finish();
  gpu::Device& gpu = device_->gpu();
  const gpu::Area source = from.inFrame({x, y, place.w, place.h}), to = inFrame(place);
  if (!gpu.copy(*frame_.colour, to.x, to.y, *from.frame_.colour, source)) return false;
  if (depth && !gpu.copy(*frame_.depth, to.x, to.y, *from.frame_.depth, source)) return false;
  painted_ = around(painted_, place);
  return true;
}
