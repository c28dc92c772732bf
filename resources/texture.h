// Textures: texels in storage of powers of two, their levels, and how back ends sample them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/handles.h"
#include "base/settle.h"
#include "base/vec.h"

struct AlphaOutline;

namespace gpu {
class Device;
class Texture;
}  // namespace gpu

// TextureRecord::kind.
namespace TextureKind {
enum : uint16_t {
  Texture = 0,
  Gradient = 1,
  TransientRaster = 2,
  Tile = 3,
  TwoColourImageTile = 4,
  SingleImageTile = 5,
  ImageTile = 6,
  PlotBackdrop = 7,
  Backdrop = 8,
  Icon = 9,
  Geometry = 13,
};
}

// How the texels of a geometry texture are recoloured before they are drawn.
struct ColorBlock {
  // Bits of `blockFlags`, which the host gives.
  enum : uint32_t { Grey = 0x1, Alpha = 0x2 };
  // Bits of `conversionWord`: how white is shown, and what white the drawing has.
  enum : uint32_t { WhiteToBlack = 0x1, HasWhite = 0x2000, HasTableWhite = 0x4000 };

  uint32_t backgroundColor = 0x400000, foregroundColor = 0xC0FFC0;  // the first three bytes replace those of a texel
  uint32_t conversionWord = 0;
  uint32_t blockFlags = 0;
  bool operator==(const ColorBlock&) const = default;
};

// How pixels read the texels.
struct TextureSampling {
  bool magnifyLinear = true, minifyLinear = true;  // they mix them, and levels
  bool repeatU = true, repeatV = true;
  float alphaThreshold = 0.01f;
  bool fewSamples = false;      // also where texels are far higher than wide
  Vec2f intoPixel{0.5f, 0.5f};  // from where faces are seen in a pixel to its middle, to the right and down
};

struct TextureRecord {
  static constexpr int32_t maxSize = 2048;
  static constexpr size_t maxLevels = 16;

  TextureRecord* next = nullptr;  // in the owner's list
  uint32_t id = 0;                // of the host; 0 for the library's own
  uint16_t kind = TextureKind::Texture;
  int32_t width = 0, height = 0;                // content
  int32_t storageWidth = 0, storageHeight = 0;  // powers of two
  uint16_t bytesPerTexel = 0;                   // 4: blue, green, red, alpha; 1: grey, or alpha with an alpha mode
  uint16_t levelCount = 0;
  uint32_t filterMode = 0;
  uint16_t alphaMode = 0;                // 0 opaque, 1 or 2 with alpha
  std::optional<ColorBlock> colorBlock;  // of geometry textures
  std::string name;
  // Rows follow each other without gaps. Draws may still wait to be painted with them: settle() before a change, and
  // tell it afterwards.
  uint8_t* levels[maxLevels] = {};
  std::shared_ptr<AlphaOutline> outline;  // of what is opaque; null until a draw asks for it

  TextureRecord() = default;
  ~TextureRecord() { settle(); }
  TextureRecord(const TextureRecord&) = delete;
  TextureRecord& operator=(const TextureRecord&) = delete;

  bool hasSize() const { return storageWidth != 0 && storageHeight != 0; }
  // The texels say only how much of the line or fill colour is seen.
  bool isAlphaOnly() const { return bytesPerTexel == 1 && alphaMode != 0 && !colorBlock; }
  // Trees and people stand in pictures whose other texels are clear.
  bool cutsOut() const { return alphaMode == 1 && kind == TextureKind::Texture; }
  TextureSampling sampling() const { return samplingAs(kind); }
  // As it is when it serves as something else.
  TextureSampling samplingAs(uint16_t kind) const;
  // The colour of the whole, as far away.
  Vec3f meanColour() const;
  // Of a geometry texture: the drawing covers only a part of it.
  bool hasAlphaChannel() const { return colorBlock && colorBlock->blockFlags & ColorBlock::Alpha; }
  int32_t levelWidth(size_t level) const { return storageWidth >> level ? storageWidth >> level : 1; }
  int32_t levelHeight(size_t level) const { return storageHeight >> level ? storageHeight >> level : 1; }

  // What is loaded, and how. Texels may be null: then all are 0.
  struct Source {
    const char* name = nullptr;
    int32_t rowBytes = 0;  // from one row to the next; 0 for packed rows
    int32_t width = 0, height = 0;
    int32_t storageWidth = 0, storageHeight = 0;
    bool alpha = false;
    uint32_t format = 0;
    const void* texels = nullptr;
    bool scaleToFit = false, makeLevels = false;
  };
  // Replaces the texels. False, with nothing changed, for a format or size that cannot be used.
  bool load(const Source& source);
  // Builds the levels below the first from it.
  void buildLevels();
  // Rises when any texture gets another size: what follows from sizes is to be found anew.
  static uint32_t sizeChanges() { return sizeChanges_; }
  // Texels have changed: an area of the first level, and what lies below it.
  void noteChange(const Rect& area);
  // The texels on a graphics device, as they are now; null without room for them there.
  const gpu::Texture* copyOn(gpu::Device& device);
  // The same: who keeps it has the texels as they are, whatever becomes of the record.
  std::shared_ptr<const gpu::Texture> keptCopy() const { return copy_; }
  // Empties the record; its users keep a texture without texels.
  void release();

 private:
  void setSize(int32_t w, int32_t h) {
    if (w != width || h != height) ++sizeChanges_;
    width = w, height = h;
  }

  static inline uint32_t sizeChanges_ = 0;
  std::vector<uint8_t> texels_;
  std::shared_ptr<gpu::Texture> copy_;
  Rect changed_;  // texels of the first level that the copy does not have
};

// The smallest power of two that is not below n, from 1 to 2048.
int32_t storageSize(int32_t n);

// The record of the host's id, made empty when there is none; it stays the same until all definitions are deleted.
TextureRecord* referToTexture(uint32_t id);
TextureRecord* findTexture(uint32_t id);

// Four bytes a texel.
void loadGradientTexture(TextureRecord& texture, int32_t width, int32_t height);
