// The system information as hosts receive it: the current record, and those of older versions.

#include <cstddef>
#include <cstring>
#include <map>
#include <string>

#include "platform/os.h"
#include "rendara/frame.h"
#include "system/startup.h"
#include "system/system_info.h"

static_assert(sizeof(RDSysInfoAdapter) == 88 && offsetof(RDSysInfoAdapter, memoryMB) == 24);
static_assert(sizeof(RDSysInfoMonitor) == 44 && sizeof(RDSysInfo) == 1128);
static_assert(offsetof(RDSysInfo, adapters) == 56 && offsetof(RDSysInfo, monitors) == 588);
static_assert(offsetof(RDSysInfo, windowMonitor) == 1028 && offsetof(RDSysInfo, initTime) == 1088);

namespace {

constexpr size_t longestText = 159;

// Texts for 4-byte addresses. They stay for the life of the process, equal ones once.
class TextStore {
 public:
  RDText operator()(const std::string& text) {
    const std::string kept = text.substr(0, longestText);
    RDText& address = texts_[kept];
    if (!address) address = store(kept);
    return address;
  }

 private:
  static constexpr size_t chunk = 1 << 16;
  std::map<std::string, RDText> texts_;
  char* free_ = nullptr;
  size_t left_ = 0;

  RDText store(const std::string& text) {
    if (left_ < text.size() + 1) {
      free_ = static_cast<char*>(lowMemory(chunk));
      left_ = free_ ? chunk : 0;
      if (!free_) return 0;
    }
    char* const place = free_;
    std::memcpy(place, text.c_str(), text.size() + 1);
    free_ += text.size() + 1, left_ -= text.size() + 1;
    return RDText(reinterpret_cast<uintptr_t>(place));
  }
};

RDSysInfo makeRecord(const SystemInfo& info, TextStore& text) {
  RDSysInfo record{};
  record.version = 3;
  record.computerName = text(info.computerName);
  record.manufacturer = text(info.manufacturer);
  record.model = text(info.model);
  record.osName = text(info.osName);
  record.osArchitecture = text(info.osArchitecture);
  record.osVersion = text(info.osVersion);
  record.servicePack = text(info.servicePack);
  record.memoryGB = info.memoryGB;
  record.processorName = text(info.processorName);
  record.addressWidth = info.addressWidth;
  record.coreCount = info.coreCount;

  for (RDSysInfoAdapter& a : record.adapters)
    a.description = a.modeText = a.drivers = a.driverVersion = a.driverDate = a.pciIdText = text("");
  for (const SystemInfo::Adapter& from : info.adapters)
    record.adapters[record.adapterCount++] = {text(from.description),
                                              from.width,
                                              from.height,
                                              from.bitsPerPixel,
                                              from.refreshRate,
                                              text(from.modeText),
                                              from.memoryMB,
                                              text(from.drivers),
                                              text(from.driverVersion),
                                              text(from.driverDate),
                                              from.featureLevel,
                                              text(from.pciIdText),
                                              from.vendorId,
                                              from.deviceId,
                                              from.subsysId,
                                              from.revision,
                                              from.rasterizerBits,
                                              from.acpBits,
                                              {}};
  for (RDSysInfoMonitor& m : record.monitors) m.name = text("");
  for (const SystemInfo::Monitor& from : info.monitors)
    record.monitors[record.monitorCount++] = {text(from.name), from.adapter, from.area.x, from.area.y, from.area.w,
                                              from.area.h,     from.ppiX,    from.ppiY,   from.handle, {}};

  record.windowMonitor = info.windowMonitor;
  record.windowX = info.window.x, record.windowY = info.window.y;
  record.windowWidth = info.window.w, record.windowHeight = info.window.h;
  record.timeZone = text(info.timeZone);
  record.d3dRuntime = text(info.library.runtime);
  record.libraryVersion = text(rd_getVersion());
  record.runtimeBits = info.library.bits;
  record.rasterizer = info.library.rasterizer;
  record.rasterizerState = info.library.rasterizerState;
  record.pixDrawSpeed = info.speed.pixels, record.pixShdwVolSpeed = info.speed.shadowVolumes;
  record.speedWidth = info.speed.width, record.speedHeight = info.speed.height;
  record.initTime = info.library.initTime;
  record.initDone = info.library.initTime != 0;
  record.status = info.status;
  record.errors = info.errors;
  return record;
}

// Older records are pieces of the current one. A piece may repeat, in steps of both records.
struct Piece {
  size_t from, to, bytes, count = 1, fromStep = 0, toStep = 0;
};
constexpr Piece record928[] = {
    {4, 4, 52}, {56, 56, 72, 6, 88, 72}, {584, 488, 4}, {588, 492, 36, 10, 44, 36}, {1028, 852, 72}};
constexpr Piece record648[] = {{4, 0, 12},
                               {16, 12, 4},
                               {24, 16, 32},
                               {56, 48, 72, 4, 88, 72},
                               {584, 336, 4},
                               {588, 340, 24, 10, 44, 28},
                               {620, 364, 4, 10, 44, 28},
                               {1028, 620, 28}};
// `adapters` is moved so that it begins with the one that shows the host's window.
constexpr Piece record104[] = {{4, 0, 12}, {16, 12, 4}, {24, 16, 28}, {56, 44, 24}, {80, 72, 20}, {1048, 92, 8}};

template <size_t n>
void copyPieces(const RDSysInfo& from, const Piece (&pieces)[n], char* to) {
  const auto* const bytes = reinterpret_cast<const char*>(&from);
  for (const Piece& piece : pieces)
    for (size_t i = 0; i < piece.count; ++i)
      std::memcpy(to + piece.to + i * piece.toStep, bytes + piece.from + i * piece.fromStep, piece.bytes);
}

}  // namespace

const RDSysInfo* rd_getSysInfo(int32_t size) {
  static auto& texts = *new TextStore;
  static RDSysInfo current;
  alignas(8) static char older[3][928];
  if (!startUp().started) return nullptr;
  const SystemInfo info = answerSysInfo();
  current = makeRecord(info, texts);
  if (size == sizeof current) return &current;

  char* const record = older[size == 928 ? 0 : size == 648 ? 1 : 2];
  if (size == 928) {
    const uint32_t version = 2;
    std::memcpy(record, &version, sizeof version);
    copyPieces(current, record928, record);
  } else if (size == 648) {
    copyPieces(current, record648, record);
  } else {
    RDSysInfo judged = current;
    judged.adapters[0] = current.adapters[info.judgedAdapter()];
    copyPieces(judged, record104, record);
  }
  return reinterpret_cast<const RDSysInfo*>(record);
}
