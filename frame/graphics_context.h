// The process-wide graphics context: its back ends, and the window contexts that use them.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>

#include "frame/painting_device.h"
#include "frame/seats.h"
#include "platform/window.h"
#include "system/system_info.h"

class RDKelvor;

struct RDInternalContext {
  int32_t windowSetups = 0;     // window contexts set up and not yet released
  std::multiset<HWND> windows;  // of those that show in one
  HWND window = 0;              // of the last rd_init
  int32_t bitsPerPixel = 32;    // of the display that shows it
  std::string description;
  std::string runtime;  // of the device: "11.0"
  Seats<RDKelvor> kelvors;

  RDInternalContext();
  ~RDInternalContext();

  // Takes the device of an adapter, its number in the machine; without one Kelvor draws alone.
  void useAdapter(size_t adapter);
  // The device that paints windows, if any. A lost one stays until a frame starts anew.
  const std::shared_ptr<PaintingDevice>& device() const { return device_; }
  // Makes a lost device again.
  void recoverDevice();

  // For the system information: who draws, and why no device does.
  SystemInfo::Library describe(int64_t initTime) const;
  // How fast the device paints; not after a loss.
  DrawSpeed measureSpeed();
  // Of the deferred back end: its answer, or -1 without it.
  int32_t setSceneAntialias(int32_t value);
  bool sceneAntialias() const { return options_.sceneAntialias != 0; }

  // The window context goes.
  void forget(const RDWindowContext& window);
  // One that shows in the window does so no more. With the last one goes what the device keeps for the window.
  void leave(HWND window);

 private:
  // What the driver knows of the adapter in use; null where it has none.
  const gpu::Adapter* gpuOfAdapter() const;
  uint16_t driver() const;           // bits of Driver
  void takeAdapter(size_t adapter);  // with its own device, else that of the first one
  void makeDevice();
  void logDevice() const;

  std::shared_ptr<PaintingDevice> device_;
  size_t adapter_ = 0;
  bool hadDevice_ = false;
  int32_t generation_ = 0;  // of the device
  GlibOptions options_;
};

// Null before rd_init.
RDInternalContext* graphicsContext();
// Makes the context, or moves it to another window.
void createGraphicsContext(HWND window);

// Counts a picture that reached its window. When each window has had one, the report waits no longer.
void countPresent();
