// Colour tables, which give the colours of indices, and the palettes of colour-index images.
#pragma once

#include <cstdint>
#include <vector>

struct ColorTable {
  uint32_t id = 0;
  bool defined = false;          // a deleted table stays, empty, for the views that selected it
  std::vector<uint32_t> colors;  // bytes red, green, blue, transparency
  int32_t exemptIndex = -1;      // white at this index stays white in vector output
  uint32_t changes = 0;          // how many there were
};

// Null for an id that is not defined.
ColorTable* findColorTable(uint32_t id);

// The palette of colour-index images. Colours are 0xAARRGGBB.
struct CIFormat {
  int32_t kind = 1;  // 2: run lengths of two colours
  uint32_t minOpacity = 0, maxOpacity = 0;
  bool binaryOpacity = true;  // every colour is opaque or invisible
  std::vector<uint32_t> colors;
  bool operator==(const CIFormat&) const = default;
};

// Gives the negative index that names the format; 0 for a kind or count that cannot be.
int32_t defineCIFormat(int32_t kind, int32_t count, const uint32_t* colors);
// By the negative index that names it; null for any other number.
const CIFormat* findCIFormat(int32_t index);
void deleteCIFormats();
