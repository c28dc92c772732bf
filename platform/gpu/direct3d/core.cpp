#include "platform/gpu/direct3d/core.h"

#include "platform/gpu/direct3d/adapters.h"

namespace gpu {
namespace {

constexpr uint64_t longestWait = 60'000;  // ms

std::atomic<bool> ends = false;

// Once the system ends the process, its other threads are gone, with those of drivers.
bool isProcessOver() {
  using Function = BOOLEAN WINAPI();
  static auto* const ask = reinterpret_cast<Function*>(
      reinterpret_cast<void*>(GetProcAddress(GetModuleHandleW(L"ntdll.dll"), "RtlDllShutdownInProgress")));
  return ask && ask();
}

}  // namespace

void leaveDriver() { ends = true; }
bool hasLeftDriver() { return ends; }

bool Core::start(const Adapter& adapter) {
  device = deviceOf(adapter);
  if (!device) return false;
  const bool isNew = device->GetFeatureLevel() >= D3D_FEATURE_LEVEL_11_0;
  const uint32_t viewport = isNew ? D3D11_VIEWPORT_BOUNDS_MAX : D3D10_VIEWPORT_BOUNDS_MAX;
  limits = {.viewportWidth = viewport,
            .viewportHeight = viewport,
            .viewportFrom = float(isNew ? D3D11_VIEWPORT_BOUNDS_MIN : D3D10_VIEWPORT_BOUNDS_MIN),
            .viewportTo = float(viewport),
            .records = D3D11_REQ_RESOURCE_SIZE_IN_MEGABYTES_EXPRESSION_A_TERM << 20,
            .constants = D3D11_REQ_CONSTANT_BUFFER_ELEMENT_COUNT * 16,
            .texture = isNew ? D3D11_REQ_TEXTURE2D_U_OR_V_DIMENSION : D3D10_REQ_TEXTURE2D_U_OR_V_DIMENSION,
            .slices = isNew ? D3D11_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION : D3D10_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION};
  targetCount = adapter.level >= 11 ? 4 : 1;
  D3D11_FEATURE_DATA_D3D11_OPTIONS options{};
  device->CheckFeatureSupport(D3D11_FEATURE_D3D11_OPTIONS, &options, sizeof options);
  recordsGrow = options.MapNoOverwriteOnDynamicBufferSRV;
  copiesDepth = adapter.featureLevel > 100;
  copiesParts = copiesDepth && adapter.software;
  compilesAhead = !adapter.software;
  device->GetImmediateContext(context.out());
  return works();
}

bool Core::lost() {
  if (ends) loss = Loss::Removed;
  return loss != Loss::None;
}

bool Core::good(HRESULT result) {
  if (SUCCEEDED(result)) return true;
  failure = result;
  if (loss == Loss::None) loss = Loss(device->GetDeviceRemovedReason());
  return false;
}

bool Core::submit() {
  context->Flush();
  ++submitted;
  return good(device->GetDeviceRemovedReason());
}

// What tells how far it is may hold the GPU up: so nothing does before somebody asks.
bool Core::watch() {
  Ref<ID3D11Query> end;
  if (!spare_.empty()) {
    end = std::move(spare_.back());
    spare_.pop_back();
  } else {
    const D3D11_QUERY_DESC query{D3D11_QUERY_EVENT, 0};
    if (!good(device->CreateQuery(&query, end.out()))) return false;
  }
  context->End(end.get());
  context->Flush();
  underWay_.push_back({submitted, std::move(end)});
  return true;
}

bool Core::isThrough(uint64_t submission) {
  const uint64_t watched = underWay_.empty() ? through : underWay_.back().number;
  if (submission > watched && submission <= submitted && !watch()) return false;
  while (submission > through && !underWay_.empty()) {
    Submission& next = underWay_.front();
    const HRESULT result = context->GetData(next.end.get(), nullptr, 0, D3D11_ASYNC_GETDATA_DONOTFLUSH);
    if (!good(result) || result != S_OK) break;
    through = next.number;
    spare_.push_back(std::move(next.end));
    underWay_.pop_front();
  }
  return submission <= through;
}

bool Core::wait(uint64_t submission) {
  const uint64_t start = GetTickCount64();
  for (uint32_t tries = 0; !lost() && !isThrough(submission); ++tries) {
    if (GetTickCount64() - start > longestWait) stuck = true, loss = Loss::Hung;
    constexpr uint32_t quick = 1000;  // the system may sleep for long
    if (tries < quick)
      SwitchToThread();
    else
      Sleep(1);
  }
  return !lost();
}

bool Core::settle() {
  if (isProcessOver()) leaveDriver();
  if (ends) return false;
  background.stop();
  if (stuck) return false;
  loss = Loss::None;  // one that a test provoked
  wait(submitted);
  return !stuck;
}

}  // namespace gpu
