// Windows that show pictures of the device.
#pragma once

#include <map>
#include <set>

#include "platform/gpu/direct3d/textures.h"

namespace gpu {

class SwapChains {
 public:
  explicit SwapChains(Core& of) : core_(of) {}
  // As Device::present.
  bool present(const Texture& texture, const Area& picture, HWND window, bool waits);
  void forget(HWND window) { chains_.erase(window), shown_.erase(window); }

 private:
  struct Chain {
    Ref<IDXGISwapChain> chain;  // null where the window takes none
    int32_t width = 0, height = 0;
  };
  Core& core_;
  std::map<HWND, Chain> chains_;
  std::set<HWND> shown_;  // since the last one that waited

  Ref<IDXGISwapChain> make(HWND window, int32_t width, int32_t height);
  // A window's chain; null where that has another size or takes none.
  IDXGISwapChain* find(HWND window, int32_t width, int32_t height);
};

}  // namespace gpu
