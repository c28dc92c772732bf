// Creation of the graphics context, and who draws with which back end.

#include "frame/graphics_context.h"

#include "draw/view_record.h"
#include "frame/binding.h"
#include "frame/choice.h"
#include "frame/device_state.h"
#include "frame/painting_device.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"
#include "platform/machine.h"
#include "system/log.h"
#include "system/settings.h"
#include "system/startup.h"

namespace {

RDInternalContext* context = nullptr;  // never destroyed: at the exit the driver may go first

// Index of the adapter whose monitor shows the window, else 0.
size_t adapterOf(HWND window) {
  const std::vector<Machine::Adapter>& adapters = machine().adapters;
  const HMONITOR shown = MonitorFromWindow(window);
  for (size_t i = 0; shown && i < adapters.size(); ++i)
    for (const Machine::Monitor& monitor : adapters[i].monitors)
      if (monitor.handle == shown) return i;
  return 0;
}

}  // namespace

RDInternalContext::RDInternalContext() : kelvors([this] { return RDKelvor::create(kelvorCaps); }) {}
RDInternalContext::~RDInternalContext() = default;

void RDInternalContext::useAdapter(size_t adapter) {
  adapter_ = adapter;
  device_.reset();
  makeDevice();
  hadDevice_ = device_ != nullptr;
}

void RDInternalContext::makeDevice() {
  const std::vector<Machine::Adapter>& all = machine().adapters;
  if (startUp().softwareOnly || adapter_ >= all.size() || !all[adapter_].gpu) return;
  const gpu::Adapter& gpu = *all[adapter_].gpu;
  device_ = PaintingDevice::create(gpu, deviceKind(gpu.level, settings().d3dversion));
  if (!device_) return;
  device_->glibs.setMode(mode_);
  ++generation_;
}

void RDInternalContext::recoverDevice() {
  if (!hadDevice_ || (device_ && device_->gpu().loss() == gpu::Loss::None) || recentLosses() >= mostLosses) return;
  device_.reset();
  makeDevice();
  if (!device_) noteLoss();
}

void RDInternalContext::setMode(int32_t mode) {
  mode_ = mode;
  kelvors.setMode(mode);
  if (device_) device_->glibs.setMode(mode);
}

void RDInternalContext::forget(const RDWindowContext& user) {
  kelvors.forget(user);
  if (device_) device_->glibs.forget(user);
}

RDInternalContext* graphicsContext() { return context; }

void createGraphicsContext(HWND window) {
  if (!context) {
    context = new RDInternalContext;
    if (settings().glstats) {
      rd_log("\nKelvor Context [%d]:\n", 1);
      rd_log("  Image Format = 8-bit int per band\n");
      rd_log("  Depth Format = 32-bit float\n");
    }
  }
  const size_t adapter = adapterOf(window);
  context->window = window;
  context->bitsPerPixel = machine().adapters.empty() ? 32 : machine().adapters[adapter].bitsPerPixel;
  context->description = std::to_string(adapter) + ": kelvor[1]  RGBA=24+8, Z=32f, St=8";
  context->useAdapter(adapter);
}

const RDDeviceCaps* glibCaps(const RDView& view) {
  const bool bound = view.drawContext.glib || view.windowContext || (view.parent && view.parent->windowContext);
  return bound && context ? &context->kelvorCaps : nullptr;
}
