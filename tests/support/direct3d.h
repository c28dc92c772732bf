// Stands between the library and Direct3D.
#pragma once

#include <cstddef>

#include "platform/gpu/direct3d/com.h"

// With its device; null where Direct3D is missing.
inline gpu::Ref<IDXGISwapChain> anySwapChain() {
  const HWND window = CreateWindowExW(0, L"Static", L"", WS_POPUP, 0, 0, 8, 8, nullptr, nullptr, nullptr, nullptr);
  const auto create = reinterpret_cast<decltype(&D3D11CreateDeviceAndSwapChain)>(
      reinterpret_cast<void*>(GetProcAddress(LoadLibraryW(L"d3d11.dll"), "D3D11CreateDeviceAndSwapChain")));
  DXGI_SWAP_CHAIN_DESC info{};
  info.BufferDesc.Format = DXGI_FORMAT_B8G8R8A8_UNORM;
  info.SampleDesc.Count = info.BufferCount = 1;
  info.BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT;
  info.OutputWindow = window, info.Windowed = true;
  gpu::Ref<IDXGISwapChain> made;
  if (create)
    create(nullptr, D3D_DRIVER_TYPE_HARDWARE, nullptr, 0, nullptr, 0, D3D11_SDK_VERSION, &info, made.out(), nullptr,
           nullptr, nullptr);
  return made;
}

// While it lives, all objects of a kind have the test's own function at a place of their table.
template <class Function>
class Instead {
 public:
  Instead(void* object, size_t place, Function* own)
      : place_(*static_cast<Function***>(object) + place), original(put(own)) {}
  ~Instead() { put(original); }
  Instead(const Instead&) = delete;

 private:
  Function** const place_;

  Function* put(Function* function) {
    DWORD before = 0;
    VirtualProtect(place_, sizeof *place_, PAGE_READWRITE, &before);
    Function* const last = std::exchange(*place_, function);
    VirtualProtect(place_, sizeof *place_, before, &before);
    return last;
  }

 public:
  Function* const original;
};
