// What the system says of the graphics devices.

#include "platform/gpu/direct3d/adapters.h"

#include <d3d11_2.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

namespace gpu {
namespace {

using Id = std::array<uint8_t, 16>;

template <class Function>
Function* load(const wchar_t* library, const char* name) {
  const HMODULE module = LoadLibraryExW(library, nullptr, LOAD_LIBRARY_SEARCH_SYSTEM32);
  return module ? reinterpret_cast<Function*>(reinterpret_cast<void*>(GetProcAddress(module, name))) : nullptr;
}

// Wine names some card or other, also where the machine has none and a program draws.
bool hasCard() {
  const bool isWine = GetProcAddress(GetModuleHandleW(L"ntdll.dll"), "wine_get_version");
  return !isWine || GetFileAttributesW(L"\\\\?\\unix\\dev\\dri") != INVALID_FILE_ATTRIBUTES;
}

struct Card {
  Ref<IDXGIAdapter1> adapter;
  DXGI_ADAPTER_DESC1 description{};

  Id id() const {
    Id id{};
    std::memcpy(id.data(), &description.AdapterLuid, sizeof description.AdapterLuid);
    return id;
  }
};

struct Cards {
  std::vector<Card> all;
  bool failed = false, lacksSome = false;  // as Listing has it
};
Cards cards() {
  static auto* const create = load<decltype(CreateDXGIFactory1)>(L"dxgi.dll", "CreateDXGIFactory1");
  Ref<IDXGIFactory1> factory;
  Cards found;
  if (!create || hasLeftDriver()) return found;
  found.failed = FAILED(create(__uuidof(IDXGIFactory1), reinterpret_cast<void**>(factory.out())));
  Card card;
  for (UINT i = 0; !found.failed && SUCCEEDED(factory->EnumAdapters1(i, card.adapter.out())); ++i)
    if (SUCCEEDED(card.adapter->GetDesc1(&card.description)))
      found.all.push_back(card);
    else
      found.lacksSome = true;
  return found;
}

Ref<ID3D11Device> makeDevice(IDXGIAdapter1* adapter) {
  static auto* const create = load<decltype(D3D11CreateDevice)>(L"d3d11.dll", "D3D11CreateDevice");
  constexpr D3D_FEATURE_LEVEL levels[] = {D3D_FEATURE_LEVEL_11_1, D3D_FEATURE_LEVEL_11_0, D3D_FEATURE_LEVEL_10_1,
                                          D3D_FEATURE_LEVEL_10_0};
  Ref<ID3D11Device> made;
  for (const UINT skipped : {0, 1})  // a library that does not know the first one takes none
    if (create &&
        SUCCEEDED(create(adapter, D3D_DRIVER_TYPE_UNKNOWN, nullptr, D3D11_CREATE_DEVICE_BGRA_SUPPORT, levels + skipped,
                         UINT(std::size(levels)) - skipped, D3D11_SDK_VERSION, made.out(), nullptr, nullptr)))
      break;
  return made;
}

// Whether it does all that draws need. Those of level 10 may read records, or not.
bool serves(ID3D11Device& device) {
  D3D11_FEATURE_DATA_D3D10_X_HARDWARE_OPTIONS older{};
  device.CheckFeatureSupport(D3D11_FEATURE_D3D10_X_HARDWARE_OPTIONS, &older, sizeof older);
  return device.GetFeatureLevel() >= D3D_FEATURE_LEVEL_11_0 ||
         older.ComputeShaders_Plus_RawAndStructuredBuffers_Via_Shader_4_x;
}

std::string runtimeOf(const Ref<ID3D11Device>& device) {
  if (device.as<ID3D11Device2>()) return "11.2";
  return device.as<ID3D11Device1>() ? "11.1" : "11.0";
}

// What only a device knows of its card. That takes long to make: so it is made once, and waits for the first who
// paints. A driver that made none may do so later.
struct Answers {
  int32_t featureLevel = 0;
  bool serves = false;
  std::string runtime;
  Ref<ID3D11Device> device;
};
struct Asked {
  std::mutex lock;
  std::map<Id, Answers> cards;

  static Asked& all() {
    static Asked& one = *new Asked;
    return one;
  }
  const Answers& ask(const Card& card) {
    Answers& answers = cards[card.id()];
    if (answers.featureLevel) return answers;
    answers.device = makeDevice(card.adapter.get());
    if (!answers.device) return answers;
    answers.serves = serves(*answers.device.get());
    const int32_t level = answers.device->GetFeatureLevel();
    answers.featureLevel = (level >> 12) * 10 + (level >> 8 & 15);
    answers.runtime = runtimeOf(answers.device);
    if (!answers.serves) answers.device = {};
    return answers;
  }
};

std::string narrow(const wchar_t* text) {
  std::string name(size_t(WideCharToMultiByte(CP_UTF8, 0, text, -1, nullptr, 0, nullptr, nullptr)), 0);
  WideCharToMultiByte(CP_UTF8, 0, text, -1, name.data(), int(name.size()), nullptr, nullptr);
  while (!name.empty() && !name.back()) name.pop_back();
  return name;
}

std::string driverVersion(IDXGIAdapter1* adapter) {
  LARGE_INTEGER version{};
  if (FAILED(adapter->CheckInterfaceSupport(__uuidof(IDXGIDevice), &version))) return {};
  std::string text;
  for (int shift = 48; shift >= 0; shift -= 16)
    text += (text.empty() ? "" : ".") + std::to_string(version.QuadPart >> shift & 0xFFFF);
  return text;
}

std::vector<uint32_t> monitorsOf(IDXGIAdapter1* adapter) {
  std::vector<uint32_t> shown;
  Ref<IDXGIOutput> output;
  DXGI_OUTPUT_DESC description{};
  for (UINT i = 0; SUCCEEDED(adapter->EnumOutputs(i, output.out())); ++i)
    if (SUCCEEDED(output->GetDesc(&description)) && description.AttachedToDesktop)
      shown.push_back(uint32_t(uintptr_t(description.Monitor)));
  return shown;
}

Adapter describe(const Card& card, const Answers& answers, bool isProgram) {
  const bool isNew = answers.featureLevel >= 110;
  const int32_t level = isNew ? 11 : 9;
  const DXGI_ADAPTER_DESC1& d = card.description;
  return {.name = narrow(d.Description),
          .driver = "Direct3D 11",
          .driverVersion = driverVersion(card.adapter.get()),
          .vendor = d.VendorId,
          .device = d.DeviceId,
          .subsystem = d.SubSysId,
          .revision = d.Revision,
          .memory = d.DedicatedVideoMemory,
          .software = isProgram,
          .conformant = true,
          .level = answers.serves ? level : 0,
          .depthBits = 32,
          .featureLevel = answers.featureLevel,
          .shaderModel = isNew ? 5 : 4,
          .runtime = answers.runtime,
          .largestTexture = isNew ? D3D11_REQ_TEXTURE2D_U_OR_V_DIMENSION : D3D10_REQ_TEXTURE2D_U_OR_V_DIMENSION,
          .monitors = monitorsOf(card.adapter.get()),
          .id = card.id()};
}

}  // namespace

// Windows' own shows the desktop where a card has no driver, and does not call itself software there.
bool isSoftware(const DXGI_ADAPTER_DESC1& adapter) {
  constexpr UINT microsoft = 0x1414, renderer = 0x8C;
  return adapter.Flags & DXGI_ADAPTER_FLAG_SOFTWARE || (adapter.VendorId == microsoft && adapter.DeviceId == renderer);
}

Listing listAdapters() {
  const Cards here = cards();
  Listing listing{{}, here.failed, here.lacksSome};
  Asked& asked = Asked::all();
  const std::lock_guard hold(asked.lock);
  for (const Card& card : here.all) {
    if (monitorsOf(card.adapter.get()).empty()) continue;
    const bool isNew = !asked.cards[card.id()].featureLevel;
    listing.adapters.push_back(describe(card, asked.ask(card), isSoftware(card.description)));
    if (isNew) asked.cards[card.id()].device = {};  // nobody paints with it
  }
  return listing;
}

std::vector<Adapter> adapters(bool software) {
  std::vector<Adapter> found;
  const bool allArePrograms = !hasCard();
  if (allArePrograms && !software) return found;
  const std::lock_guard hold(Asked::all().lock);
  const Cards here = cards();
  for (const Card& card : here.all) {
    const bool isProgram = allArePrograms || isSoftware(card.description);
    if (isProgram && !software) continue;
    if (Adapter adapter = describe(card, Asked::all().ask(card), isProgram); adapter.level)
      found.push_back(std::move(adapter));
  }
  std::ranges::stable_sort(found, [](const Adapter& a, const Adapter& b) {
    return a.software != b.software ? b.software : a.memory > b.memory;
  });
  return found;
}

Ref<ID3D11Device> deviceOf(const Adapter& adapter) {
  const std::lock_guard hold(Asked::all().lock);
  Ref<ID3D11Device> made;
  for (auto& [id, answers] : Asked::all().cards) {  // the others paint nothing
    if (id == adapter.id) made = std::move(answers.device);
    answers.device = {};
  }
  if (made && made->GetDeviceRemovedReason() == S_OK) return made;
  const Cards here = cards();
  for (const Card& card : here.all)
    if (card.id() == adapter.id) return makeDevice(card.adapter.get());
  return {};
}

}  // namespace gpu
