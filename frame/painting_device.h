// A graphics device that paints windows, with its back ends.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <utility>

#include "device/turns.h"
#include "draw/rdglib_d3d.h"
#include "frame/seats.h"

// Options of its back ends.
struct GlibOptions {
  int32_t sceneAntialias = 0;
};

class PaintingDevice : public std::enable_shared_from_this<PaintingDevice> {
 public:
  // `kind` is 11, or 9 for the forward back end. Null when the driver makes no device or a shader fails.
  static std::shared_ptr<PaintingDevice> create(const gpu::Adapter& adapter, int32_t kind, const GlibOptions& options);

  gpu::Device& gpu() { return *gpu_; }
  // What its windows of a size share: it goes with the last of them.
  std::shared_ptr<DeviceScratch> scratch(int32_t width, int32_t height);

 private:
  PaintingDevice(std::unique_ptr<gpu::Device> device, const gpu::Adapter& adapter, const GlibOptions& options);
  std::unique_ptr<gpu::Device> gpu_;
  device::Turns turns_;
  std::map<std::pair<int32_t, int32_t>, std::weak_ptr<DeviceScratch>> scratch_;

 public:
  const int32_t kind;
  const int32_t depthBits;
  bool lossIsKnown = false;  // somebody has counted it
  Seats<RDGlibD3D> glibs;    // they go before the device
};
