// Creation of the graphics context, and who draws with which back end.

#include "frame/graphics_context.h"
#include "frame/binding.h"

#include "draw/view_record.h"
#include "frame/window_context.h"
#include "kelvor/rdkelvor.h"
#include "platform/machine.h"
#include "system/log.h"
#include "system/settings.h"

namespace {

std::unique_ptr<RDInternalContext> context;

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

RDInternalContext::RDInternalContext() = default;
RDInternalContext::~RDInternalContext() = default;

RDInternalContext::Seat& RDInternalContext::idleSeat() {
  for (Seat& seat : seats_)
    if (!seat.user || !seat.user->frameKind) return seat;
  seats_.push_back({RDKelvor::create(kelvorCaps), nullptr});
  seats_.back().kelvor->setMode(mode_);
  return seats_.back();
}

RDKelvor& RDInternalContext::kelvorFor(const RDWindowContext& user) {
  for (const Seat& seat : seats_)
    if (seat.user == &user) return *seat.kelvor;
  Seat& seat = idleSeat();
  seat.user = &user;
  return *seat.kelvor;
}

RDKelvor& RDInternalContext::idleKelvor() {
  Seat& seat = idleSeat();
  seat.user = nullptr;
  return *seat.kelvor;
}

void RDInternalContext::setMode(int32_t mode) {
  mode_ = mode;
  for (const Seat& seat : seats_) seat.kelvor->setMode(mode);
}

void RDInternalContext::forget(const RDWindowContext& user) {
  for (Seat& seat : seats_)
    if (seat.user == &user) seat.user = nullptr;
}

RDInternalContext* graphicsContext() { return context.get(); }

void createGraphicsContext(HWND window) {
  if (!context) {
    context = std::make_unique<RDInternalContext>();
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
}

const RDDeviceCaps* glibCaps(const RDView& view) {
  const bool bound = view.drawContext.glib || view.windowContext || (view.parent && view.parent->windowContext);
  return bound && context ? &context->kelvorCaps : nullptr;
}
