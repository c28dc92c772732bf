// What a metered paint draws on a device: the light of the scene without tones, beside the window's own picture.
#pragma once

#include <memory>
#include <optional>

#include "base/vec.h"
#include "draw/rdglib_d3d.h"
#include "resources/tone.h"

class DevicePicture;
class PaintingDevice;

class LightMeter {
 public:
  // For an area of a window. Null without the memory for it.
  static std::shared_ptr<LightMeter> make(std::shared_ptr<PaintingDevice> device, const Rect& area, int32_t width,
                                          int32_t height);
  ~LightMeter();
  LightMeter(const LightMeter&) = delete;
  LightMeter& operator=(const LightMeter&) = delete;

  // The back end draws here from now on, until it is bound to something else. False when it can't.
  bool begin(RDGlibD3D& painter);
  // Of what was drawn; nothing when the device does not give it. The back end goes back to the window's picture.
  std::optional<LuminanceStats> measure(DevicePicture& own);

 private:
  LightMeter(std::shared_ptr<PaintingDevice> device, DeviceFrame frame);

  const std::shared_ptr<PaintingDevice> device_;
  DeviceFrame frame_;
  RDGlibD3D* painter_ = nullptr;
};
