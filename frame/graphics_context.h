// The process-wide graphics context: its back ends, what they can do, and the window contexts that use them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "draw/device_caps.h"
#include "platform/window.h"

class RDKelvor;
struct RDWindowContext;

struct RDInternalContext {
  int32_t windowSetups = 0, windowSetupsWithHandle = 0;  // window contexts set up and not yet released
  HWND window = 0;                                       // of the last rd_init
  int32_t bitsPerPixel = 32;                             // of the display that shows it
  std::string description;
  RDDeviceCaps kelvorCaps;

  RDInternalContext();
  ~RDInternalContext();

  // The back end that draws the window. One whose frame is open keeps its own; the others share.
  RDKelvor& kelvorFor(const RDWindowContext& window);
  // One that draws no open frame, for a measurement.
  RDKelvor& idleKelvor();
  // Drawing options of all back ends, also of those to come.
  void setMode(int32_t mode);
  // The window context goes.
  void forget(const RDWindowContext& window);

 private:
  struct Seat {
    std::unique_ptr<RDKelvor> kelvor;
    const RDWindowContext* user = nullptr;
  };
  Seat& idleSeat();
  std::vector<Seat> seats_;
  int32_t mode_ = 0;
};

// Null before rd_init.
RDInternalContext* graphicsContext();
// Makes the context, or moves it to another window.
void createGraphicsContext(HWND window);

// Counts a picture that reached its window. When each window has had one, the report waits no longer.
void countPresent();
