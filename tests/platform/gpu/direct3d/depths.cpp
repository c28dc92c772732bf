// Direct3D copies depths only whole, and on old cards not at all: the rest has to be drawn, which takes longer.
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

TEST_F(GpuTest, DepthsAreDrawnOnlyWhereTheyCannotBeCopied) {
  Ref<ID3D11Device> any;
  Ref<ID3D11DeviceContext> context;
  anySwapChain()->GetDevice(__uuidof(ID3D11Device), reinterpret_cast<void**>(any.out()));
  any->GetImmediateContext(context.out());
  const Instead<DrawCall> watched(context.get(), 13, countDraw);
  drawNow = watched.original;

  for (const int32_t level : {100, 101}) {
    Adapter adapter = adapters(true).back();
    adapter.featureLevel = level;
    start(adapter);
    const TextureRef copy = target(Format::DepthStencil);
    const auto drawsFor = [&](const Area& area) {
      draws = 0;
      EXPECT_TRUE(device->copy(*copy, 0, 0, *depth, area));
      return draws;
    };
    const Area part{0, 0, size / 2, size};
    EXPECT_EQ(drawsFor(whole), level == 100 ? 1 : 0);
    EXPECT_EQ(drawsFor(part), 1);
    Draw mark = shape(rectangle(-1, -1, 1, 1, red));
    mark.depth = {.stencil = true, .front = {.pass = StencilOp::Replace}, .reference = 5};
    EXPECT_TRUE(device->draw(mark));
    EXPECT_EQ(drawsFor(part), 3) << "one more for each bit that is marked";
  }
}

}  // namespace
}  // namespace gpu
