// The frame that a back end draws on, with the device's scratch textures beside it.
#pragma once

#include <initializer_list>
#include <utility>

#include "device/scratch.h"
#include "device/turns.h"
#include "device/views.h"
#include "draw/rdglib_d3d.h"

namespace device {

class Frame {
 public:
  explicit Frame(const Turn& device) : device_(device) {}

  void bind(DeviceFrame* frame) { frame_ = frame, lacksDraws_ = false; }
  explicit operator bool() const { return frame_ != nullptr; }
  DeviceFrame& operator*() const { return *frame_; }
  DeviceFrame* operator->() const { return frame_; }

  gpu::Area all() const { return {0, 0, frame_->width, frame_->height}; }
  gpu::Area common(const gpu::Area& a, const Rect& b) const;  // what of it both have
  // What of it an area of the page covers.
  gpu::Area partIn(const Rect& area) const;
  // Where the page ends: a tile there may be smaller than the frame.
  Vec2<int32_t> endOfPage() const;

  // A draw into the view, viewport and area of a look.
  gpu::Draw drawIn(Views& views, const DrawKind& kind) const;

  // Makes scratch textures large enough. Without the memory something will be missing.
  bool grow(std::initializer_list<DeviceScratch::Use> uses);
  gpu::Texture* scratch(DeviceScratch::Use use) const { return frame_->scratch->on(*device_, use); }
  // One of the picture as it is now, for draws that read what they change. Null without the memory for it.
  gpu::Texture* copyOf(gpu::Texture& picture, DeviceScratch::Use use);
  // Keeps what they hold while another back end has the device.
  void putScratchAway() { away_ = std::exchange(*frame_->scratch, {}); }
  void bringScratchBack() { *frame_->scratch = std::exchange(away_, {}); }

  // Whether something is missing in it.
  bool lacksDraws() const { return lacksDraws_; }
  void missDraw() { lacksDraws_ = true; }
  // It is when the device has refused something since the last call. What it refused others does not count.
  void noteRefusals();
  void forgetRefusals() { refusals_ = device_->totals().refusals; }

 private:
  const Turn device_;
  DeviceFrame* frame_ = nullptr;
  DeviceScratch away_;
  uint64_t refusals_ = 0;
  bool lacksDraws_ = false;
};

}  // namespace device
