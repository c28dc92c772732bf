#include "system/startup.h"

#include "platform/os.h"
#include "rendara/frame.h"
#include "system/system_info.h"
#include "system/system_report.h"

StartUp& startUp() {
  static auto& state = *new StartUp;  // a host's own objects may call until the program ends
  return state;
}

void logPendingReport() {
  constexpr int64_t longest = 7 * ticksPerSecond;
  if (startUp().reportPending && (isSysInfoComplete() || counter() - startUp().started > longest))
    logSysInfoReport(answerSysInfo(0));  // a paint does not wait
}

const char* rd_getVersion() { return "03.40.18 - 26.Nov.2014"; }
