// rd_init and the small functions of the library as a whole.

#include "system/startup.h"

#include "displaylist/cache.h"
#include "frame/graphics_context.h"
#include "frame/tdr_report.h"
#include "platform/floats.h"
#include "platform/machine.h"
#include "resources/symbology.h"
#include "system/log.h"
#include "system/settings.h"
#include "system/system_info.h"
#include "system/system_report.h"

namespace {

RDMilestoneCallback milestone = nullptr;

}

void countPresent() {
  static int32_t presents = 0;
  ++presents;
  if (startUp().reportPending && presents >= int32_t(graphicsContext()->windows.size()))
    logSysInfoReport(answerSysInfo());
}

uint32_t rd_init(HWND window, uint32_t flags) {
  if (milestone) callHost(milestone, reinterpret_cast<const uint16_t*>(u"rd_init"));
  StartUp& state = startUp();
  constexpr uint32_t upper = 0xFFFF0000;
  if (const RDInternalContext* const context = graphicsContext()) {
    waitSysInfo();  // nothing is being gathered when the main window changes
    if (state.started && context->window == window && (state.softwareOnly & upper) == (flags & upper)) return 0;
    if (context->windowSetups) return 56;
  }
  state.softwareOnly = (state.softwareOnly & ~upper) | (flags & upper);
  if (flags & RD_INIT_HOST) state.hostIntegration = true;
  prepareLog();
  if (flags & RD_INIT_COMPATIBLE) setCompatible();
  if (flags & RD_INIT_IMMEDIATE) state.immediate = true;
  if (flags & RD_INIT_SOFTWARE || settings().swrasterizer || settings().d3dversion < 9) state.softwareOnly = 1;
  gatherSystemInfo(window, !state.softwareOnly);

  if (!listedAdapters().hasDisplay()) return 1;
  state.started = 0;  // when memory runs out now, the next call tries it again
  createGraphicsContext(window);
  const RDInternalContext& context = *graphicsContext();
  probeHostEntryPoints(now());
  recordInit(context.describe(now()), [] { return graphicsContext()->measureSpeed(); });
  state.started = counter();
  state.reportPending = settings().glstats != 0;
  if (settings().glstats > 1) logSysInfoReport(answerSysInfo());
  return 0;
}

RDMilestoneCallback rd_defineMilestoneCB(uint32_t flags, RDMilestoneCallback callback) {
  return milestone = flags & 1 ? callback : nullptr;
}

int32_t rd_isDisplayTrueColor(int32_t sameFormatOnAll) {
  const RDInternalContext* const context = graphicsContext();
  if (!context) return -1;
  logPendingReport();
  if (context->bitsPerPixel == 32) return sameFormatOnAll ? machine().sameFormatOnAll : 1;
  return machine().remoteSession ? -1 : 0;
}

const char* rd_getDirectXVersion() {
  RDInternalContext* const context = graphicsContext();
  if (!context) return nullptr;
  if (context->runtime.empty()) context->runtime = waitSysInfo().library.runtime;
  return context->runtime.empty() ? nullptr : context->runtime.c_str();
}

int32_t rd_setInternalFlags(int32_t what, uint32_t value) {
  RDInternalContext* const context = graphicsContext();
  if (what == 101 && context) return context->setSceneAntialias(int32_t(value));
  return what == 102 && context ? 0 : -1;
}

// Hosts may call these; there is nothing to do.
int32_t rd_getContextDrawBuffer() { return 12; }
void rd_trimResources() {}
void rd_addBezierOrder3Mesh(...) {}
void rd_overlayElement(...) {}
void rd_setRemoteShare(...) {}
void rdi_restoreViewDisplayMode(...) {}
