// A copy of what a device has painted, to which a picture can return.
#pragma once

#include "draw/rdglib_d3d.h"
#include "platform/gpu/gpu.h"

namespace device {

class KeptPicture {
 public:
  // False without the memory for it.
  bool keep(gpu::Device& device, const DeviceFrame& frame, const gpu::Area& area);
  // Puts a part of it back, unless the window has another picture now.
  bool putBack(gpu::Device& device, const DeviceFrame& frame, const gpu::Area& part) const;
  const gpu::Area& area() const { return area_; }
  bool empty() const { return !colour_; }

 private:
  gpu::Area area_;
  gpu::TextureRef colour_, depth_;
  std::weak_ptr<gpu::Texture> of_;
};

}  // namespace device
