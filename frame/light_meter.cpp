#include "frame/light_meter.h"

#include <utility>
#include <vector>

#include "device/scratch.h"
#include "frame/device_picture.h"
#include "frame/painting_device.h"

LightMeter::LightMeter(std::shared_ptr<PaintingDevice> device, DeviceFrame frame)
    : device_(std::move(device)), frame_(std::move(frame)) {}
LightMeter::~LightMeter() {
  if (painter_) painter_->finish();
}

std::shared_ptr<LightMeter> LightMeter::make(std::shared_ptr<PaintingDevice> device, const Rect& area, int32_t width,
                                             int32_t height) {
  const auto target = [&](gpu::Format format) {
    return makeEmpty(device->gpu(), {.format = format, .width = area.w, .height = area.h, .target = true});
  };
  DeviceFrame frame{area.w, area.h, target(gpu::Format::RGBA32F), target(gpu::Format::DepthStencil),
                    device->scratch(area.w, area.h)};
  if (!frame.colour || !frame.depth) return nullptr;
  frame.x = area.x, frame.y = area.y, frame.pageWidth = width, frame.pageHeight = height;
  return std::shared_ptr<LightMeter>(new LightMeter(std::move(device), std::move(frame)));
}

bool LightMeter::begin(RDGlibD3D& painter) {
  painter_ = painter.bind(frame_) ? &painter : nullptr;
  return painter_ != nullptr;
}

std::optional<LuminanceStats> LightMeter::measure(DevicePicture& own) {
  const size_t width = size_t(frame_.width), count = width * size_t(frame_.height);
  std::vector<float> light(4 * count);
  painter_->finish();
  const gpu::Area all{0, 0, frame_.width, frame_.height};
  const bool isThere = device_->gpu().read(*frame_.colour, all, light.data(), 4 * sizeof(float) * width);
  own.beginPaint(*std::exchange(painter_, nullptr));
  if (!isThere) return std::nullopt;
  for (size_t i = 0; i < count; ++i)
    for (size_t k = 0; k < 3; ++k) light[3 * i + k] = light[4 * i + k];
  return calcLuminanceStats(frame_.width, frame_.height, width, light.data());
}
