#include "platform/gpu/direct3d/swap_chains.h"

namespace gpu {

constexpr Format shownFormat = Format::BGRA8;

// Of the kind that copies into the window, where the host may go on to draw with its device context.
Ref<IDXGISwapChain> SwapChains::make(HWND window, int32_t width, int32_t height) {
  Ref<IDXGIAdapter> adapter;
  Ref<IDXGIFactory> factory;
  Ref<IDXGISwapChain> made;
  const Ref<IDXGIDevice> device = core_.device.as<IDXGIDevice>();
  if (!device || FAILED(device->GetAdapter(adapter.out())) ||
      FAILED(adapter->GetParent(__uuidof(IDXGIFactory), reinterpret_cast<void**>(factory.out()))))
    return made;
  DXGI_SWAP_CHAIN_DESC info{};
  info.BufferDesc.Width = UINT(width), info.BufferDesc.Height = UINT(height);
  info.BufferDesc.Format = row(shownFormat).direct3d;
  info.SampleDesc = {1, 0};
  info.BufferUsage = DXGI_USAGE_RENDER_TARGET_OUTPUT;
  info.BufferCount = 1;
  info.OutputWindow = window;
  info.Windowed = true;
  info.SwapEffect = DXGI_SWAP_EFFECT_DISCARD;
  if (core_.good(factory->CreateSwapChain(core_.device.get(), &info, made.out())))
    factory->MakeWindowAssociation(window, DXGI_MWA_NO_WINDOW_CHANGES | DXGI_MWA_NO_ALT_ENTER);
  return made;
}

IDXGISwapChain* SwapChains::find(HWND window, int32_t width, int32_t height) {
  std::erase_if(chains_, [](const auto& pair) { return !IsWindow(pair.first); });
  // A chain of another size would be stretched, and one for a part of the window would cover the rest.
  RECT inside{};
  if (!GetClientRect(window, &inside) || inside.right != width || inside.bottom != height) return nullptr;
  Chain& found = chains_[window];
  if (found.width != width || found.height != height) {
    if (!found.chain || !core_.good(found.chain->ResizeBuffers(0, UINT(width), UINT(height), DXGI_FORMAT_UNKNOWN, 0)))
      found.chain = {}, found.chain = make(window, width, height);
    found.width = width, found.height = height;
  }
  return found.chain.get();
}

bool SwapChains::present(const Texture& texture, const Area& picture, HWND window, bool waits) {
  if (texture.info.format != shownFormat) return false;
  IDXGISwapChain* const chain = find(window, picture.width, picture.height);
  Ref<ID3D11Texture2D> back;
  if (!chain || !core_.good(chain->GetBuffer(0, __uuidof(ID3D11Texture2D), reinterpret_cast<void**>(back.out()))))
    return false;
  const D3D11_BOX box{
      UINT(picture.x), UINT(picture.y), 0, UINT(picture.x + picture.width), UINT(picture.y + picture.height), 1};
  core_.context->CopySubresourceRegion(back.get(), 0, 0, 0, 0, texture.texture.get(), 0, &box);
  // Windows that are shown by turns move together: only the first one of each round waits.
  const bool isFirst = waits && !shown_.insert(window).second;
  if (isFirst) shown_ = {window};
  const HRESULT result = chain->Present(isFirst, 0);
  // Other answers than S_OK tell of a desktop that is not seen: then the window keeps its old pixels.
  return core_.good(result) && result == S_OK;
}

}  // namespace gpu
