#include "resources/geometry_texture.h"

#include <algorithm>
#include <cstring>

#include "resources/texture.h"

namespace {

constexpr uint32_t rgb = 0xFFFFFF;

}  // namespace

DrawingSize sizeOfDrawing(double width, double height) {
  const double ratio = std::min(width, height) / std::max(width, height);
  int shift = 0;
  for (double side = 1; shift < 10 && ratio < 0.7 * side; side /= 2) ++shift;
  DrawingSize size;
  (width <= height ? size.width : size.height) >>= shift;
  return size;
}

void recolourTexels(const ColorBlock& colours, size_t bytesPerTexel, const uint8_t* from, size_t count, uint8_t* to) {
  const uint32_t ground = colours.backgroundColor & rgb, ink = colours.foregroundColor & rgb;
  const auto fill = [&](auto texel) {
    for (size_t i = 0; i < count; ++i) {
      const uint32_t out = texel(i);
      std::memcpy(to + 4 * i, &out, 4);
    }
  };
  const auto source = [from](size_t i) {
    uint32_t texel;
    std::memcpy(&texel, from + 4 * i, 4);
    return texel;
  };
  const auto over = [&](uint32_t texel, uint32_t colour) {
    const uint32_t alpha = texel & ~rgb;
    return (alpha ? colour : ground) | alpha;
  };
  if (bytesPerTexel == 1)
    fill([&](size_t i) { return (from[i] ? ink : ground) | uint32_t(from[i]) << 24; });
  else if (colours.foregroundColor & ~rgb)
    fill([&](size_t i) { return over(source(i), ink); });
  else if (!(colours.conversionWord & ColorBlock::WhiteToBlack))
    fill([&](size_t i) { return over(source(i), source(i) & rgb); });
  else
    fill([&](size_t i) { return over(source(i), (source(i) & rgb) == rgb ? 0 : source(i) & rgb); });
}

TextureRecord::Texels TextureRecord::drawn() const {
  const bool own = recoloured_.empty();
  Texels texels{own ? bytesPerTexel : uint16_t(4), {}};
  const uint8_t* level = recoloured_.data();
  for (size_t i = 0; i < levelCount; ++i) {
    texels.levels[i] = own ? levels[i] : level;
    level += own ? 0 : size_t(levelWidth(i)) * size_t(levelHeight(i)) * 4;
  }
  return texels;
}

void TextureRecord::recolour() {
  if (!colorBlock || !(state & Changed)) return;
  settle();
  size_t count = 0;
  for (size_t i = 0; i < levelCount; ++i) count += size_t(levelWidth(i)) * size_t(levelHeight(i));
  recoloured_.resize(4 * count);
  uint8_t* to = recoloured_.data();
  for (size_t i = 0; i < levelCount; ++i) {
    const size_t texels = size_t(levelWidth(i)) * size_t(levelHeight(i));
    recolourTexels(*colorBlock, bytesPerTexel, levels[i], texels, to);
    to += 4 * texels;
  }
  state &= uint16_t(~Changed);
}
