#include "frame/tdr_report.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "frame/window_context.h"
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/floats.h"
#include "platform/os.h"
#include "system/log.h"
#include "system/settings.h"
#include "system/startup.h"
#include "system/system_info.h"
#include "system/system_report.h"

namespace {

constexpr const char* host = "corvale.dll";
constexpr int longest = 512;

// The host's functions; models and windows are pointers of its own.
using CopyVariable = int(char16_t*, int, const char16_t*);
using VersionNumbers = void(uint16_t*, int);
using SetFunction = void(int, void (*)(void*, int));
using GetActiveModel = void*();
using CopyModelText = int(void*, char16_t*, int);
using FirstWindow = void*();
using NextWindow = void*(void*);
using IsView = int(int32_t*, void*);
using WindowHandle = HWND(void*);

struct Run {
  std::string hostVersion, began;
  std::atomic<int64_t> lastChange = 0;  // the host may tell from any thread
};
Run& run() {
  static auto& state = *new Run;
  return state;
}

void onHostSystemEvent(void*, int event) {
  constexpr int modelChanged = 5;
  if (event == modelChanged) run().lastChange = now();
}

std::string utf8(const char16_t* text) {
  std::string out;
  for (int i = 0; i < longest && text[i]; ++i) {
    uint32_t c = text[i];
    if (c >> 10 == 0x36 && i + 1 < longest && text[i + 1] >> 10 == 0x37)  // two halves of one character
      c = 0x10000 + ((c & 0x3FF) << 10 | (text[++i] & 0x3FF));
    const int more = c < 0x80 ? 0 : c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    out += char(more ? (0xFF00 >> (more + 1) & 0xFF) | c >> 6 * more : c);
    for (int k = more - 1; k >= 0; --k) out += char(0x80 | (c >> 6 * k & 0x3F));
  }
  return out;
}

std::string modelText(const char* name, void* model) {
  CopyModelText* const copy = model ? findHostFunction<CopyModelText>(host, name) : nullptr;
  char16_t text[longest] = {};
  return copy && callHost(copy, model, text, longest) == 0 ? utf8(text) : "Unknown";
}

class TdrLog {
 public:
  TdrLog() {
    using Use = TextFile::Use;
    if (const auto name = environmentVariable("RD_TDRFILE"); name && open(*name, Use::Add)) return;
    char16_t folder[longest] = {};
    CopyVariable* const copy = findHostFunction<CopyVariable>(host, "cvlSystem_copyCfgVar");
    if (copy && callHost(copy, folder, longest, u"_CRVL_OUT") == 0 && open(utf8(folder) + fileName, Use::Add)) return;
    open(temporaryFolder() + "/" + fileName, Use::AddOwn);
  }

  explicit operator bool() const { return bool(file_); }
  const char* path() const { return path_.c_str(); }

  RD_PRINTF(2, 3) void add(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    file_.writeLines(formatText(format, arguments));
    va_end(arguments);
  }

 private:
  static constexpr const char* fileName = "CorvaleTDR.log";

  bool open(std::string path, TextFile::Use use) {
    if (path.size() >= longest || !file_.open(path, use)) return false;
    path_ = std::move(path);
    return true;
  }

  TextFile file_;
  std::string path_;
};

// The number of the host's view in a window, from 1; 0 when it has none there.
int32_t viewIn(HWND window) {
  FirstWindow* const first = findHostFunction<FirstWindow>(host, "cvlWindow_getFirst");
  NextWindow* const next = findHostFunction<NextWindow>(host, "cvlWindow_getNext");
  IsView* const isView = findHostFunction<IsView>(host, "cvlWindow_isView");
  WindowHandle* const handle = findHostFunction<WindowHandle>(host, "win32NativeWindow_getWindowHandle");
  if (!first || !next || !isView || !handle) return 0;
  for (void* each = callHost(first); each; each = callHost(next, each))
    if (int32_t number = 0; callHost(isView, &number, each) && callHost(handle, each) == window) return number + 1;
  return 0;
}

void addUpdates(TdrLog& log, std::span<const UpdateRecord> updates) {
  if (updates.empty()) return;
  log.add("    Info on last %d updates:\n", int(updates.size()));
  const auto row = [&](const char* name, auto value) {
    log.add("        %s", name);
    for (const UpdateRecord& u : updates) value(u);
    log.add("\n");
  };
  const auto times = [&](const char* name, double UpdateRecord::*time) {
    row(name, [&](const UpdateRecord& u) { log.add(" %s ms", formatThousands("%11.3f", u.*time).c_str()); });
  };
  const auto counts = [&](const char* name, auto count) {
    row(name, [&](const UpdateRecord& u) {
      log.add("%15s", formatThousands("%llu", static_cast<unsigned long long>(count(u))).c_str());
    });
  };
  const bool queries = !settings().noupdquery;
  times("CPU Time         ", &UpdateRecord::cpuTime);
  times("Time (from CPU)  ", &UpdateRecord::timeFromCpu);
  if (queries) times("Time (from Query)", &UpdateRecord::timeFromQuery);
  row("Current RT size  ", [&](const UpdateRecord& u) { log.add("     %4d x%4d", u.targetWidth, u.targetHeight); });
  row("Current view size", [&](const UpdateRecord& u) { log.add("     %4d x%4d", u.viewWidth, u.viewHeight); });
  row("Current viewport ", [&](const UpdateRecord& u) {
    log.add(" %d,%d %4d x%4d", u.viewport.x, u.viewport.y, u.viewport.w, u.viewport.h);
  });
  row("Update Type      ", [&](const UpdateRecord& u) { log.add("%15s", updateTypeNames[u.type]); });
  counts("Paint Prims      ", [](const UpdateRecord& u) { return u.paintPrimitives; });
  counts("Paint FlushPrims ", [](const UpdateRecord& u) { return u.flushedPrimitives; });
  counts("Operation Prims  ", [](const UpdateRecord& u) { return u.operationPrimitives; });
  counts("Num D3D Flushes  ", [](const UpdateRecord& u) { return u.flushes; });
  counts("Occl Num Draws   ", [](const UpdateRecord& u) { return u.occlusion.draws; });
  counts("Occl Prims       ", [](const UpdateRecord& u) { return u.occlusion.primitives; });
  counts("Occl VB Bytes    ", [](const UpdateRecord& u) { return u.occlusion.vertexBytes; });
  counts("Occl IB Bytes    ", [](const UpdateRecord& u) { return u.occlusion.indexBytes; });
  counts("Total Num Draws  ", [](const UpdateRecord& u) { return u.total.draws; });
  counts("Total Prims      ", [](const UpdateRecord& u) { return u.total.primitives; });
  counts("Total VB Bytes   ", [](const UpdateRecord& u) { return u.total.vertexBytes; });
  counts("Total IB Bytes   ", [](const UpdateRecord& u) { return u.total.indexBytes; });
  constexpr std::pair<const char*, uint64_t gpu::Work::*> work[] = {
      {"IA   Verts In    ", &gpu::Work::vertices},           {"IA   Prims In    ", &gpu::Work::primitives},
      {"GS   Prims Out   ", &gpu::Work::geometryPrimitives}, {"Rast Prims In    ", &gpu::Work::rasterIn},
      {"Rast Prims Out   ", &gpu::Work::rasterOut},          {"VS runs          ", &gpu::Work::vertexRuns},
      {"GS runs          ", &gpu::Work::geometryRuns},       {"PS runs          ", &gpu::Work::pixelRuns},
      {"CS runs          ", &gpu::Work::computeRuns},        {"HS runs          ", &gpu::Work::hullRuns},
      {"DS runs          ", &gpu::Work::domainRuns}};
  for (const auto& [name, member] : work)
    if (queries) counts(name, [m = member](const UpdateRecord& u) { return u.work ? (*u.work).*m : 0; });
}

}  // namespace

void probeHostEntryPoints(int64_t start) {
  run().began = formatTimeText(start);
  run().lastChange = now();
  run().hostVersion.clear();
  if (!startUp().hostIntegration || !hostModule(host)) return;
  if (VersionNumbers* const numbers = findHostFunction<VersionNumbers>(host, "cvlVersion_getVersionNumbers")) {
    uint16_t v[4] = {};
    callHost(numbers, v, 0);
    char text[40];
    std::snprintf(text, sizeof text, "%02d.%02d.%02d.%02d", v[0], v[1], v[2], v[3]);
    run().hostVersion = text;
  }
  constexpr int systemEvents = 52;
  if (SetFunction* const set = findHostFunction<SetFunction>(host, "cvlSystem_setFunction"))
    callHost(set, systemEvents, onHostSystemEvent);
}

void writeTdrReport(const RDWindowContext& window, const TdrFailure& failure, std::span<const UpdateRecord> updates) {
  TdrLog log;
  if (!log) return;
  if (settings().glstats) rd_log("TDR logged in log file %s\n", log.path());
  const Run& state = run();
  log.add("\nTDR detected at %s,  run began at %s\n    ", formatTimeText(0).c_str(), state.began.c_str());
  if (!state.hostVersion.empty()) log.add("v%s,  ", state.hostVersion.c_str());
  log.add("Rendara version %s\n", rd_getVersion());
  log.add("    %s failed, error: %s, removed reason: %s", failure.operation, nameOfError(failure.error).c_str(),
          nameOfError(failure.reason).c_str());
  const DeviceLosses& losses = window.losses;
  log.add("\n    Reset count sequential%s: %d", losses.shadows ? " shadow" : "",
          losses.shadows ? losses.withShadows : losses.sequential);
  log.add("  run total: %d\n", failure.total);
  GetActiveModel* const active = findHostFunction<GetActiveModel>(host, "cvlModelRef_getActive");
  void* const model = active ? callHost(active) : nullptr;
  log.add("    Active Model: %s, last changed at %s\n", modelText("cvlModelRef_getModelName", model).c_str(),
          formatTimeText(state.lastChange).c_str());
  log.add("    Plan: %s\n", modelText("cvlModelRef_getFileName", model).c_str());
  if (const int32_t view = viewIn(window.window)) log.add("    Drawing to View: %d\n", view);
  log.add("    Num good presents: %d\n", losses.goodPresents);
  addUpdates(log, updates);
  log.add("%s", formatSysInfoReport(waitSysInfo(0), "    ").c_str());
}

std::string nameOfError(uint32_t code) {
  static constexpr struct {
    uint32_t code;
    const char* name;
  } names[] = {{0x887A0001, "INVALID_CALL"},
               {0x887A0002, "NOT_FOUND"},
               {0x887A0003, "MORE_DATA"},
               {0x887A0004, "UNSUPPORTED"},
               {0x887A0005, "DEVICE_REMOVED"},
               {0x887A0006, "DEVICE_HUNG"},
               {0x887A0007, "DEVICE_RESET"},
               {0x887A000A, "WAS_STILL_DRAWING"},
               {0x887A000B, "FRAME_STATISTICS_DISJOINT"},
               {0x887A000C, "GRAPHICS_VIDPN_SOURCE_IN_USE"},
               {0x887A0020, "DRIVER_INTERNAL_ERROR"},
               {0x887A0021, "NONEXCLUSIVE"},
               {0x887A0022, "NOT_CURRENTLY_AVAILABLE"},
               {0x887A0023, "REMOTE_CLIENT_DISCONNECTED"},
               {0x887A0024, "REMOTE_OUTOFMEMORY"}};
  for (const auto& [known, name] : names)
    if (known == code) return std::string("DXGI_ERROR_") + name;
  if (code == 0x8007000E) return "E_OUTOFMEMORY";
  char text[20];
  std::snprintf(text, sizeof text, "0x%.8x", code);
  return text;
}

void logTdrEvent(const char* text) {
  TdrLog log;
  if (log) log.add("%s at %s\n", text, formatTimeText(0).c_str());
}
