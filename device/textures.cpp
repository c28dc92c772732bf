#include "device/textures.h"

#include <algorithm>
#include <bit>

#include "kelvor/raster/texture.h"
#include "resources/texture.h"

namespace device {

static void widen(int32_t rgb, float* out) {
  for (int i = 0; i < 3; ++i) out[i] = float(rgb >> (16 - 8 * i) & 255) / 255;
}

Reading readingOf(const Look& look) {
  TextureRecord& t = *look.texture;
  Reading reading;
  reading.texture = &t;
  gpu::Sampler& s = reading.sampler;
  s.magnify = s.minify = s.levels = look.mixesTexels();
  s.wrapU = look.sampling.repeatU, s.wrapV = look.sampling.repeatV;
  TextureConstants& c = reading.constants;
  c.alpha = look.alphaMode != 0, c.grey = t.bytesPerTexel == 1, c.linear = s.magnify;
  // As in kelvor/faces.h, from where faces lie on the device.
  constexpr float aside = 1.0f / 256;
  c.inside = look.sampling.intoPixel * (s.magnify ? 1 : 1.0f / 32) - Vec2f{aside, aside};
  const int32_t side = std::min(t.storageWidth, t.storageHeight), last = t.levelCount - 2;
  c.lastLevel = float(side > 2 ? std::min(int32_t(std::bit_width(uint32_t(side))) - 2, last) : last);
  c.mostSamples = look.sampling.fewSamples ? 4 : 16;
  if (!t.colorBlock) return reading;
  const kelvor::SampledTexture::Recolouring colours =
      kelvor::SampledTexture(t, look.sampling, false, &look.drawing).recolouring;
  reading.recoloured = true;
  c.oneInk = colours.oneInk, c.whiteToBlack = colours.whiteToBlack;
  widen(colours.ground, reading.colours.ground), widen(colours.ink, reading.colours.ink);
  return reading;
}

}  // namespace device
