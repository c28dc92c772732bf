// Gives the commands to Direct3D, and sets only what a draw changes.
#pragma once

#include "platform/gpu/bindings.h"
#include "platform/gpu/direct3d/queries.h"
#include "platform/gpu/direct3d/swap_chains.h"
#include "platform/gpu/pipelines.h"
#include "platform/gpu/rooms.h"

namespace gpu {

class Recording {
 public:
  Recording(Core& core, Rooms& rooms, Textures& textures, Pipelines& pipelines, Queries& queries)
      : core_(core), rooms_(rooms), textures_(textures), pipelines_(pipelines), queries_(queries) {}
  bool start();
  void end() {}

  // False when the device is lost.
  bool open();
  bool submit();

  bool write(Texture& to, const Area& area, Part part, const void* pixels, size_t pitch);
  bool copy(Texture& to, int32_t x, int32_t y, Part toPart, Texture& from, const Area& area, Part fromPart);
  // The pixels come with `fetch`, after the next submission.
  bool read(Texture& from, const Area& area, Part part);
  bool fetch(void* pixels, size_t pitch);
  bool present(Texture& texture, const Area& picture, uintptr_t window, bool waits);
  void forget(uintptr_t window) { chains_.forget(HWND(window)); }
  void fill(Texture& texture);  // with the pattern
  bool clear(const Targets& targets, const Area& area, std::span<const std::array<uint32_t, 4>> colours,
             std::optional<float> depth, std::optional<uint8_t> stencil);
  bool draw(const Draw& draw, const Pipeline& pipeline);
  uint32_t mark();
  bool countWork(bool on);

 private:
  enum Stage : uint8_t { Vertex, Pixel, Stages };
  // What this class draws itself.
  enum Own : uint8_t { Colour, Numbers, DepthAlone, CopyDepth, CopyStencil, Owns };

  Core& core_;
  Rooms& rooms_;
  Textures& textures_;
  Pipelines& pipelines_;
  Queries& queries_;
  SwapChains chains_{core_};
  std::array<TextureRef, 4> zeros_;  // stand for what a draw leaves empty; whole numbers 1, arrays 2
  std::array<Pipeline, Owns> own_;
  std::array<Ref<ID3D11RasterizerState>, 2> rasters_;  // the second yields
  std::vector<std::pair<DepthStencil, Ref<ID3D11DepthStencilState>>> depths_;

  // What is read.
  struct Back {
    Ref<ID3D11Texture2D> texture;
    DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;
    int32_t width = 0, height = 0;
    Area area;  // of it, that was asked for
    size_t texel = 0;
    bool isDepth = false;
  } back_;

  // One for each binding, and what it holds.
  struct Constants {
    Ref<ID3D11Buffer> buffer;
    uint32_t size = 0;
    std::optional<Slice> held;
  };
  std::array<Constants, constantCount> constants_;

  // What is set until the next submission. Direct3D holds it, so that nothing else comes to have its address.
  struct Areas {
    Area viewport, scissor;
    std::array<float, 2> depths;
    bool operator==(const Areas&) const = default;
  };
  struct Rendered {
    std::array<ID3D11RenderTargetView*, 4> colours;
    ID3D11DepthStencilView* depth;
    bool operator==(const Rendered&) const = default;
  };
  struct Slots {
    std::array<ID3D11Buffer*, constantCount> constants;
    std::array<ID3D11ShaderResourceView*, bindingCount> views;
    std::array<ID3D11SamplerState*, bindingCount> samplers;
  };
  struct Set {
    const Pipeline* pipeline = nullptr;
    Rendered rendered{};
    std::array<Slots, Stages> slots{};
    std::optional<DepthStencil> depth;
    std::optional<Areas> areas;
  } set_;

  void render(const Targets& targets);
  bool sendConstants(Constants& to, const Slice& slice);
  bool bind(const Draw& draw, const Pipeline& pipeline, Stage stage, uint32_t bindings);
  bool bindTextures(const Draw& draw, const Pipeline& pipeline, Stage stage, uint32_t bindings);
  void setView(Stage stage, uint32_t place, ID3D11ShaderResourceView* view);
  bool setDepth(const DepthStencil& depth);
  void setAreas(const Draw& draw);
  bool setVertices(const Draw& draw);
  const Pipeline* own(Own kind);
  // One that covers an area of the targets.
  bool drawOwn(Own kind, Draw draw, const Area& area, const std::array<uint32_t, 4>& constants);
  bool copyDepth(Texture& to, int32_t x, int32_t y, Texture& from, const Area& area);
  bool copyByTwins(Texture& to, int32_t x, int32_t y, Texture& from, const Area& area);
};

}  // namespace gpu
