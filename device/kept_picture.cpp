#include "device/kept_picture.h"

namespace device {

bool KeptPicture::keep(gpu::Device& device, const DeviceFrame& frame, const gpu::Area& area) {
  area_ = area, of_ = frame.colour;
  const auto copy = [&](gpu::Texture& from) {
    gpu::TextureInfo info = gpu::infoOf(from);
    info.width = area.width, info.height = area.height;
    gpu::TextureRef made = device.texture(info);
    return made && device.copy(*made, 0, 0, from, area) ? made : nullptr;
  };
  colour_ = copy(*frame.colour), depth_ = colour_ ? copy(*frame.depth) : nullptr;
  if (!depth_) colour_ = nullptr;
  return !empty();
}

bool KeptPicture::putBack(gpu::Device& device, const DeviceFrame& frame, const gpu::Area& part) const {
  if (empty() || of_.lock() != frame.colour || !device.owns(*colour_)) return false;
  if (part.width < 1 || part.height < 1) return true;
  const gpu::Area from{part.x - area_.x, part.y - area_.y, part.width, part.height};
  return device.copy(*frame.colour, part.x, part.y, *colour_, from) &&
         device.copy(*frame.depth, part.x, part.y, *depth_, from);
}

}  // namespace device
