#include "frame/painting_device.h"

#include <utility>

#include "d3d11/d3d11_glib.h"
#include "d3d9/d3d9_glib.h"

namespace {

std::unique_ptr<RDGlibD3D> makeGlib(gpu::Device& device, int32_t kind) {
  if (kind == 11) return createD3D11Glib(device);
  return createD3D9Glib(device);
}

}  // namespace

PaintingDevice::PaintingDevice(std::unique_ptr<gpu::Device> device, const gpu::Adapter& adapter,
                               const GlibOptions& options)
    : gpu_(std::move(device)), kind(adapter.level), depthBits(adapter.depthBits), glibs([this, &options] {
        std::unique_ptr<RDGlibD3D> made = makeGlib(*gpu_, kind);
        if (made) made->setMode(options.mode), made->setSceneAntialias(options.sceneAntialias);
        return made;
      }) {}

std::shared_ptr<PaintingDevice> PaintingDevice::create(const gpu::Adapter& adapter, int32_t kind,
                                                       const GlibOptions& options) {
  gpu::Adapter served = adapter;
  served.level = kind;
  std::unique_ptr<gpu::Device> device = gpu::Device::create(served);
  if (!device) return nullptr;
  std::shared_ptr<PaintingDevice> made(new PaintingDevice(std::move(device), served, options));
  return made->glibs.idle() ? made : nullptr;
}
