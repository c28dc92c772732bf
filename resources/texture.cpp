#include "resources/texture.h"

#include <algorithm>
#include <bit>

#include "base/restore.h"
#include "platform/gpu/gpu.h"
#include "resources/definitions.h"
#include "resources/texels.h"

namespace {

// By kind.
constexpr TextureSampling samplings[] = {
    {true, true, true, true, 0.01f},       // texture
    {true, true, false, false, 0.01f},     // gradient
    {false, false, false, false, 0.01f},   // transient raster
    {false, true, false, false, 0.01f},    // tile
    {false, true, false, false, 0.01f},    // image tile of two colours
    {true, true, false, false, 0.01f},     // image tile that is a whole level
    {false, true, false, false, 0.01f},    // other image tile
    {false, false, false, false, 0.2f},    // plot backdrop
    {true, true, false, false, 0.2f},      // backdrop
    {false, false, false, false, 0.2f},    // icon
    {true, true, false, false, 0.2f},      // blank
    {true, true, true, false, 0.2f},       // blank, repeating
    {true, true, true, true, 0.2f},        // none
    {true, true, true, true, 0.2f, true},  // geometry
};

}  // namespace

int32_t storageSize(int32_t n) {
  return n < 1 ? 1 : int32_t(std::bit_ceil(uint32_t(std::min(n, TextureRecord::maxSize))));
}

bool TextureRecord::load(const Source& source) {
  const TexelFormat* const known = findTexelFormat(source.format);
  if (!known || source.width < 1 || source.height < 1 || source.storageWidth < 1 || source.storageHeight < 1)
    return false;
  const TexelFormat& format = *known;

  // The new texels are complete before the old ones go.
  const int32_t contentWidth = source.scaleToFit ? source.storageWidth : std::min(source.width, source.storageWidth);
  const int32_t contentHeight =
      source.scaleToFit ? source.storageHeight : std::min(source.height, source.storageHeight);
  size_t offsets[maxLevels] = {}, size = 0;
  uint16_t count = 0;
  for (int32_t w = source.storageWidth, h = source.storageHeight;; w = std::max(w / 2, 1), h = std::max(h / 2, 1)) {
    offsets[count++] = size;
    size += size_t(w) * size_t(h) * format.storedBytes;
    if (!source.makeLevels || (w == 1 && h == 1) || count == maxLevels) break;
  }
  std::vector<uint8_t> texels(size);

  uint16_t newAlphaMode = source.alpha ? format.alphaModeOn : format.alphaMode;
  if (newAlphaMode == 2 && kind == (format.storedBytes == 1 ? TextureKind::Geometry : TextureKind::Icon))
    newAlphaMode = 1;
  if (source.texels) {
    const TexelImage image{static_cast<const uint8_t*>(source.texels),
                           source.rowBytes ? source.rowBytes : ptrdiff_t(source.width) * format.sourceBytes,
                           source.width, source.height};
    if (contentWidth == source.width && contentHeight == source.height) {
      copyTexels(format, image, texels.data(), source.storageWidth);
    } else {
      resampleTexels(format, image, newAlphaMode != 0, texels.data(), contentWidth, contentHeight, source.storageWidth);
    }
    padTexels(texels.data(), format.storedBytes, contentWidth, contentHeight, source.storageWidth,
              source.storageHeight);
  }

  name = source.name ? source.name : "";
  if (kind != TextureKind::Geometry) {
    colorBlock.reset();
  } else if (!colorBlock) {
    colorBlock.emplace();
  }
  if (hasSize()) settle();  // nothing was drawn with a new one
  texels_ = std::move(texels);
  std::fill(std::begin(levels), std::end(levels), nullptr);
  for (size_t i = 0; i < count; ++i) levels[i] = texels_.data() + offsets[i];
  setSize(contentWidth, contentHeight);
  storageWidth = source.storageWidth;
  storageHeight = source.storageHeight;
  bytesPerTexel = format.storedBytes;
  levelCount = count;
  alphaMode = newAlphaMode;
  noteChange({0, 0, storageWidth, storageHeight});
  outline = nullptr;
  if (source.texels) buildLevels();
  return true;
}

void TextureRecord::buildLevels() {
  const TexelJoin join = bytesPerTexel == 1 ? TexelJoin::Grey : alphaMode ? TexelJoin::AlphaWeighted : TexelJoin::Plain;
  for (size_t i = 1; i < levelCount; ++i)
    joinTexels(join, levels[i - 1], levelWidth(i - 1), levelHeight(i - 1), levels[i]);
  for (size_t i = levelCount; join == TexelJoin::AlphaWeighted && i-- > 1;)
    colourNothing(levels[i - 1], levelWidth(i - 1), levelHeight(i - 1), levels[i]);
}

void TextureRecord::release() {
  settle();
  kind = 0;
  setSize(0, 0);
  storageWidth = storageHeight = 0;
  bytesPerTexel = levelCount = alphaMode = 0;
  name.clear();
  std::fill(std::begin(levels), std::end(levels), nullptr);
  texels_ = std::vector<uint8_t>();  // {} would keep the memory
  copy_ = nullptr;
  outline = nullptr;
}

void TextureRecord::noteChange(const Rect& area) {
  const bool first = changed_.w <= 0;
  const int32_t x = first ? area.x : std::min(area.x, changed_.x), y = first ? area.y : std::min(area.y, changed_.y);
  const int32_t right = std::max(area.x + area.w, first ? 0 : changed_.x + changed_.w);
  const int32_t bottom = std::max(area.y + area.h, first ? 0 : changed_.y + changed_.h);
  changed_ = {x, y, right - x, bottom - y};
}

const gpu::Texture* TextureRecord::copyOn(gpu::Device& device) {
  if (!levelCount || !levels[0]) return nullptr;
  const gpu::TextureInfo info{.format = bytesPerTexel == 1 ? gpu::Format::R8 : gpu::Format::BGRA8,
                              .width = storageWidth,
                              .height = storageHeight,
                              .levels = levelCount};
  const auto fits = [&](const gpu::TextureInfo& has) {
    return has.format == info.format && has.width == info.width && has.height == info.height &&
           has.levels == info.levels;
  };
  const bool isKept = changed_.w > 0 && copy_.use_count() > 1;  // by draws that came before the change
  if (!copy_ || isKept || !device.owns(*copy_) || !fits(gpu::infoOf(*copy_))) {
    copy_ = device.texture(info);
    if (!copy_) return nullptr;
    changed_ = {0, 0, storageWidth, storageHeight};
  }
  if (changed_.w <= 0) return copy_.get();
  for (int32_t level = 0; level < int32_t(levelCount); ++level) {
    const int32_t left = changed_.x >> level, top = changed_.y >> level;
    const auto end = [&](int32_t last, int32_t size) { return std::min((last >> level) + 1, size); };
    const int32_t right = end(changed_.x + changed_.w - 1, levelWidth(size_t(level)));
    const int32_t bottom = end(changed_.y + changed_.h - 1, levelHeight(size_t(level)));
    if (right <= left || bottom <= top) continue;  // the last row of a long texture may end before
    const size_t pitch = size_t(levelWidth(size_t(level))) * bytesPerTexel;
    const uint8_t* const from = levels[level] + size_t(top) * pitch + size_t(left) * bytesPerTexel;
    if (!device.write(*copy_, {left, top, right - left, bottom - top}, from, pitch, {.level = level})) return nullptr;
  }
  changed_ = {};
  return copy_.get();
}

Vec3f TextureRecord::meanColour() const {
  const uint8_t* texel = levelCount ? levels[levelCount - 1] : nullptr;
  if (!texel) return {1, 1, 1};
  const size_t green = bytesPerTexel == 4 ? 1 : 0;
  return Vec3f{float(texel[2 * green]), float(texel[green]), float(texel[0])} * (1 / 255.0f);
}

TextureSampling TextureRecord::samplingAs(uint16_t as) const {
  TextureSampling sampling = samplings[std::min(size_t(as), std::size(samplings) - 1)];
  if (as >= TextureKind::Tile && as <= TextureKind::ImageTile) {
    if (filterMode) {
      sampling.minifyLinear = filterMode % 2 == 0;
    } else if (as == TextureKind::TwoColourImageTile) {
      sampling.minifyLinear = false;
    }
  }
  return sampling;
}

TextureRecord* referToTexture(uint32_t id) { return definitions<TextureRecord>().refer(id); }
TextureRecord* findTexture(uint32_t id) { return definitions<TextureRecord>().find(id); }

void loadGradientTexture(TextureRecord& texture, int32_t width, int32_t height) {
  texture.kind = TextureKind::Gradient;
  texture.load({.width = width,
                .height = height,
                .storageWidth = storageSize(width),
                .storageHeight = storageSize(height),
                .format = 1,
                .makeLevels = true});
}
