// Creation of the graphics context, and who draws with which back end.

#include "frame/graphics_context.h"

#include <algorithm>
#include <cstdio>

#include "base/decimal_points.h"
#include "draw/view_record.h"
#include "frame/binding.h"
#include "frame/choice.h"
#include "frame/device_state.h"
#include "frame/known_drivers.h"
#include "frame/painting_device.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"
#include "platform/machine.h"
#include "system/log.h"
#include "system/settings.h"
#include "system/startup.h"

namespace {

RDInternalContext* context = nullptr;  // never destroyed: at the exit the driver may go first

// The adapter that a monitor belongs to; the number of adapters when there is none.
size_t adapterOf(MonitorHandle shown) {
  const std::vector<Machine::Adapter>& adapters = machine().adapters;
  const auto shows = [=](const Machine::Adapter& adapter) {
    return shown && std::ranges::find(adapter.monitors, shown, &Machine::Monitor::handle) != adapter.monitors.end();
  };
  return size_t(std::ranges::find_if(adapters, shows) - adapters.begin());
}

// The one that shows a window, else the first.
size_t adapterShowing(HWND window) {
  const size_t showing = adapterOf(monitorOfWindow(window));
  return showing < machine().adapters.size() ? showing : 0;
}

// Which adapters could paint, up to the one that shows the main window.
void logAdapters(MonitorHandle shown, size_t showing) {
  const std::vector<Machine::Adapter>& all = machine().adapters;
  const auto isStrong = [](const Machine::Adapter& adapter) { return adapter.gpu && adapter.gpu->level >= 11; };
  int32_t strong = 0;
  for (size_t i = 0; i < all.size() && i <= showing; ++i) strong += isStrong(all[i]);
  rd_log("%d or more adapters support interface\n", strong);
  if (showing < all.size())
    rd_log("adapter on monitor %x supports interface %d\n", shown, isStrong(all[showing]) ? 10 : 9);
  else if (shown)
    rd_log("no adapter found for monitor %x\n", shown);
  else
    rd_log("no monitor\n");
}

}  // namespace

RDInternalContext::RDInternalContext() : kelvors(RDKelvor::create) {}
RDInternalContext::~RDInternalContext() = default;

void RDInternalContext::useAdapter(size_t adapter) {
  const bool serves = device_ && !startUp().softwareOnly && device_->gpu().loss() == gpu::Loss::None;
  if (serves && adapter == adapter_) return;
  takeAdapter(adapter);
  hadDevice_ = device_ != nullptr;
}

void RDInternalContext::takeAdapter(size_t adapter) {
  adapter_ = adapter;
  device_.reset();
  makeDevice();
  if (!device_ && adapter_) adapter_ = 0, makeDevice();
  if (!device_) adapter_ = adapter;  // that the reports tell of
  if (device_ && settings().glstats) logDevice();
  if (device_ && device_->kind == 11) forgetMatchD11();
  startUp().nearScale = device_ && device_->depthBits < 32 ? 0.0003 : 0x1p-20;
  const gpu::Adapter* const gpu = gpuOfAdapter();
  const DecimalPoints points;
  char text[120];
  if (!device_)
    std::snprintf(text, sizeof text, "%zu: kelvor[%d]  RGBA=24+8, Z=32f, St=8", adapter_, 1);
  else if (device_->kind == 11)
    std::snprintf(text, sizeof text, "%zu: Direct3D11 (%s g%d, featureLevel %.1f - SM%d)", adapter_, "HAL", 4,
                  gpu->featureLevel * 0.1, gpu->shaderModel);
  else
    std::snprintf(text, sizeof text, "%zu: Direct3D9 (%s g%d, vs%d.%d +%d, ps%d.%d %c%d) RGBA=%d+%d, Z=%d, St=%d",
                  adapter_, "HAL", 3, 3, 0, 3, 3, 0, settings().noshader ? '-' : '+', 3, 24, 8, device_->depthBits, 8);
  description = text;
  runtime = !device_ ? "" : !gpu->runtime.empty() ? gpu->runtime : device_->kind == 11 ? "11.0" : "9";
}

const gpu::Adapter* RDInternalContext::gpuOfAdapter() const {
  const std::vector<Machine::Adapter>& all = machine().adapters;
  return adapter_ < all.size() && all[adapter_].gpu ? &*all[adapter_].gpu : nullptr;
}

uint16_t RDInternalContext::driver() const {
  const gpu::Adapter* const gpu = gpuOfAdapter();
  return gpu ? judgeDriver(gpu->name, gpu->driverVersion, gpu->conformant) : uint16_t(Driver::Unknown);
}

void RDInternalContext::makeDevice() {
  const gpu::Adapter* const gpu = gpuOfAdapter();
  if (!gpu || startUp().softwareOnly || driver() & Driver::NotAtAll) return;
  const int32_t version = driver() & Driver::NotDeferred ? 9 : settings().d3dversion;
  device_ = PaintingDevice::create(*gpu, deviceKind(gpu->level, version), options_);
  if (!device_) return;
  ++generation_;
  watchForEnd();
}

void RDInternalContext::recoverDevice() {
  if (!hadDevice_ || hasEnded() || (device_ && !device_->lossIsKnown) || recentLosses() >= mostLosses) return;
  if (device_) device_->glibs.forgetAll();  // pictures that nobody has painted anew may keep it
  device_.reset();
  // A new driver gives its card another name, and a card that went leaves its windows to others.
  if (isSysInfoComplete()) findDevicesAgain(settings().swdevice);
  takeAdapter(adapterShowing(window));
  if (!device_) noteLoss();
}

void RDInternalContext::logDevice() const {
  const bool both = device_->kind == 11;
  const gpu::Adapter& gpu = *gpuOfAdapter();
  rd_log("\nDirect3D%d Context for hwnd %x on adapter %zu:\n", device_->kind, unsigned(uintptr_t(window)), adapter_);
  if (both) {
    rd_log("  HAL/hardware Device (generation %d)\n", generation_);
    rd_log("  Feature Level %.1f\n", gpu.featureLevel * 0.1);
    rd_log("  Shader Model %d\n", gpu.shaderModel);
  } else {
    rd_log("  HAL/hardware Device, level %d (generation %d)\n", 2, generation_);
    rd_log("  Color Bits = %d\n", 24);
    rd_log("  Alpha Bits = %d\n", 8);
    rd_log("  Depth Bits = %d\n", device_->depthBits);
    rd_log("  Stencil Bits = %d\n", 8);
  }
  rd_log("  Graphics Card Driver from %s\n", makerOf(driver()));
  if (!both) {
    rd_log("  vertex shader version %d.%d - enabled\n", 3, 0);
    rd_log("  pixel shader version %d.%d  - %s\n", 3, 0, settings().noshader ? "disabled" : "enabled");
  }
  constexpr int32_t most = 16;
  rd_log("  maximum number of lights: %d\n", most);
  rd_log("  additional clip planes: %d\n", most);
  rd_log("  largest texture: %d by %d\n", gpu.largestTexture, gpu.largestTexture);
  rd_log("  D3D capabilities:\n");
  for (const char* line : {"      occlusionQuery %d\n", "         scissorTest %d\n", "          uvwSupport %d\n",
                           "           colorMask %d\n"})
    rd_log(line, 1);
}

SystemInfo::Library RDInternalContext::describe(int64_t initTime) const {
  const bool software = startUp().softwareOnly;
  const std::vector<Machine::Adapter>& all = machine().adapters;
  const bool hasCard = std::ranges::any_of(all, [](const Machine::Adapter& a) { return a.gpu || a.vendorId; });
  int32_t state = 0;
  if (software)
    state = 6;
  else if (!hasCard)
    state = 5;
  else if (driver() & Driver::NotAtAll)
    state = 4;
  else if (driver() & Driver::NotDeferred)
    state = 1;
  else if (settings().d3dversion < 11)
    state = 3;
  else if (!device_)
    state = 2;
  return {!device_ ? 1 : device_->kind == 11 ? gpuOfAdapter()->featureLevel : 9, state, runtime, initTime};
}

DrawSpeed RDInternalContext::measureSpeed() {
  if (!device_ || generation_ > 1) return {};
  const std::vector<SystemInfo::Monitor> monitors = listedAdapters().monitors;
  const Rect area = monitors.empty() ? Rect() : monitors.back().area;
  const bool small = area.w < 1280 || area.h < 1024;
  RDGlibD3D* const glib = device_->glibs.idle();
  return glib ? glib->measureSpeed(small ? 1280 : area.w, small ? 1024 : area.h) : DrawSpeed();
}

int32_t RDInternalContext::setSceneAntialias(int32_t value) {
  int32_t status = -1;
  if (device_) device_->glibs.forEach([&](RDGlib& glib) { status = glib.setSceneAntialias(value); });
  if (status == 0) options_.sceneAntialias = value;
  return status;
}

void RDInternalContext::forget(const RDWindowContext& user) {
  kelvors.forget(user);
  kelvors.forEachIdle([](RDKelvor& kelvor) { kelvor.releaseMemory(); });
  if (device_) device_->glibs.forget(user);
}

void RDInternalContext::leave(HWND left) {
  windows.erase(windows.find(left));
  if (device_ && !windows.contains(left)) device_->gpu().forget(uintptr_t(left));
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
  const MonitorHandle shown = monitorOfWindow(window);
  if (settings().glstats && !startUp().softwareOnly) logAdapters(shown, adapterOf(shown));
  const size_t adapter = adapterShowing(window);
  context->window = window;
  context->bitsPerPixel = machine().adapters.empty() ? 32 : machine().adapters[adapter].bitsPerPixel;
  context->useAdapter(adapter);
}
