// Direct3D copies depths only whole, and on old cards not at all. The rest is drawn, or where the driver is a program,
// which draws slowly, copied in several steps.
#include "tests/platform/gpu/fixture.h"

// Last, for its macros are plain words.
#include "tests/support/direct3d.h"

namespace gpu {
namespace {

using DrawCall = void STDMETHODCALLTYPE(ID3D11DeviceContext*, UINT count, UINT first);
DrawCall* drawNow;
int draws;
void STDMETHODCALLTYPE countDraw(ID3D11DeviceContext* context, UINT count, UINT first) {
  ++draws, drawNow(context, count, first);
}

TEST_F(GpuTest, DepthsAreDrawnOnlyWhereCopiesAreMissingOrSlower) {
  Ref<ID3D11Device> any;
  Ref<ID3D11DeviceContext> context;
  anySwapChain()->GetDevice(__uuidof(ID3D11Device), reinterpret_cast<void**>(any.out()));
  any->GetImmediateContext(context.out());
  const Instead<DrawCall> watched(context.get(), 13, countDraw);
  drawNow = watched.original;

  struct Case {
    int32_t level;
    bool isProgram;
    int forAll, forPart;
  };
  for (const auto& [level, isProgram, forAll, forPart] :
       {Case{100, true, 1, 1}, {101, false, 0, 1}, {101, true, 0, 0}}) {
    Adapter adapter = adapters(true).back();
    adapter.featureLevel = level, adapter.software = isProgram;
    start(adapter);
    const TextureRef copy = target(Format::DepthStencil);
    const auto drawsFor = [&](const Area& area) {
      draws = 0;
      EXPECT_TRUE(device->copy(*copy, 0, 0, *depth, area));
      return draws;
    };
    const Area part{0, 0, size / 2, size};
    EXPECT_EQ(drawsFor(whole), forAll);
    EXPECT_EQ(drawsFor({0, 0, 1, size}), 1);
    EXPECT_EQ(drawsFor(part), forPart);
    Draw mark = shape(rectangle(-1, -1, 1, 1, red));
    mark.depth = {.stencil = true, .front = {.pass = StencilOp::Replace}, .reference = 5};
    EXPECT_TRUE(device->draw(mark));
    EXPECT_EQ(drawsFor(part), 3 * forPart) << "one more for each bit that is marked";
  }
  const TextureInfo large{Format::DepthStencil, 2048, 2048, 1, 0, true};  // 32 MB
  const TextureRef from = device->texture(large), to = device->texture(large);
  device->limitMemory(100 << 20);
  draws = 0;
  EXPECT_TRUE(device->copy(*to, 1, 0, *from, {0, 0, 2047, 2048}));
  EXPECT_EQ(draws, 1) << "without the memory for several steps";
}

}  // namespace
}  // namespace gpu
