#include "frame/painting_device.h"

#include <utility>

#include "d3d11/d3d11_glib.h"

namespace {

std::unique_ptr<RDGlibD3D> makeGlib(gpu::Device& device, int32_t kind) {
  if (kind == 11) return createD3D11Glib(device);
  return nullptr;
}

}  // namespace

PaintingDevice::PaintingDevice(std::unique_ptr<gpu::Device> device, int32_t itsKind)
    : gpu_(std::move(device)), kind(itsKind), glibs([this] { return makeGlib(*gpu_, kind); }) {}

std::shared_ptr<PaintingDevice> PaintingDevice::create(const gpu::Adapter& adapter, int32_t kind) {
  gpu::Adapter served = adapter;
  served.level = kind;
  std::unique_ptr<gpu::Device> device = gpu::Device::create(served);
  if (!device) return nullptr;
  std::shared_ptr<PaintingDevice> made(new PaintingDevice(std::move(device), kind));
  return made->glibs.idle() ? made : nullptr;
}
