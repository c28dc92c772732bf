#include "frame/painting_device.h"

#include <algorithm>
#include <utility>

#include "d3d11/d3d11_glib.h"
#include "d3d9/d3d9_glib.h"
#include "device/scratch.h"
#include "frame/device_state.h"

namespace {

std::unique_ptr<RDGlibD3D> makeGlib(device::Turns& turns, int32_t kind) {
  if (kind == 11) return createD3D11Glib(turns);
  return createD3D9Glib(turns);
}

}  // namespace

PaintingDevice::PaintingDevice(std::unique_ptr<gpu::Device> device, const gpu::Adapter& adapter,
                               const GlibOptions& options)
    : gpu_(std::move(device)),
      turns_(*gpu_),
      kind(adapter.level),
      depthBits(adapter.depthBits),
      glibs([this, &options] {
        std::unique_ptr<RDGlibD3D> made = makeGlib(turns_, kind);
        if (made) made->setSceneAntialias(options.sceneAntialias);
        return made;
      }) {}

std::shared_ptr<PaintingDevice> PaintingDevice::create(const gpu::Adapter& adapter, int32_t kind,
                                                       const GlibOptions& options) {
  gpu::Adapter served = adapter;
  served.level = kind;
  std::unique_ptr<gpu::Device> device = gpu::Device::create(served);
  if (!device) return nullptr;
  // One that hung gets its work in smaller portions.
  device->setPortion(device->portion() >> std::min(hangs(), 4));
  std::shared_ptr<PaintingDevice> made(new PaintingDevice(std::move(device), served, options));
  RDGlibD3D* const glib = made->glibs.idle();
  if (!glib) return nullptr;
  glib->prepare();
  return made;
}

std::shared_ptr<DeviceScratch> PaintingDevice::scratch(int32_t width, int32_t height) {
  std::erase_if(scratch_, [](const auto& each) { return each.second.expired(); });
  std::weak_ptr<DeviceScratch>& known = scratch_[{width, height}];
  std::shared_ptr<DeviceScratch> shared = known.lock();
  if (!shared) known = shared = std::make_shared<DeviceScratch>();
  return shared;
}
