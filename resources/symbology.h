// Material symbologies: what an element is drawn with. Equal definitions share one record, whose address is the handle.
#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "base/handles.h"

struct ColorTable;
struct ExtSymbology;
struct LineStyle;
struct RenderMaterial;

// RDMatSymb::flags.
namespace symb {
enum : uint32_t {
  Light = 0x1,
  WorldWidth = 0x2,  // the half world widths hold, not the pixel width
  WorldWidthOption = 0x4,
  FillInvisible = 0x8,
  LineTransparent = 0x10,
  FillTransparent = 0x20,
  Blank = 0x40,
  BlankMerged = 0x80,
  LineWhite = 0x100,
  LineTableWhite = 0x200,  // white from a colour table, at another than its exempt index
  FillWhite = 0x400,
  FillTableWhite = 0x800,
  LineIndex = 0x1000,  // the colour is an index
  FillIndex = 0x2000,
  LineOverridden = 0x4000,  // what a merge took from the override
  FillOverridden = 0x8000,
  FillTransparencyOverridden = 0x10000,
  MaterialOverridden = 0x20000,
  WidthDefaulted = 0x100000,
  WireframeOnly = 0x200000,
  Empty = 0x400000,  // merge with the list's current symbology before use
};
}

// What a merge takes from the override.
namespace merge {
enum : uint32_t {
  LineColor = 0x1,
  LineTransparency = 0x2,
  FillColor = 0x4,
  FillTransparency = 0x8,
  Width = 0x10,
  Style = 0x20,
  WorldWidths = 0x40,
  Extended = 0x80,
  Material = 0x100,
  IntoBlank = 0x80000000,
  IntoEmpty = LineColor | LineTransparency | Width | Style | Extended,  // 179: for records marked symb::Empty
};
}

struct RDMatSymb {
  uint32_t flags = 0;
  // Bytes red, green, blue, transparency from the low byte up; an index stands in the low 24 bits.
  uint32_t lineColor = 0, fillColor = 0;
  float lineRgba[4] = {}, fillRgba[4] = {};  // the fourth is the transparency
  int32_t colorIndex = -1;                   // the largest index used
  int32_t width = 0;                         // pixels
  float startHalfWorldWidth = 0, endHalfWorldWidth = 0;
  LineStyle* lineStyle = nullptr;
  GradientFill* fillWord = nullptr;
  ExtSymbology* extSymbology = nullptr;
  RenderMaterial* renderMaterial = nullptr;
  // Made by a merge or a colour table, unknown to the host: forgotten when nothing uses it.
  mutable bool derived = false, used = false;

  constexpr RDMatSymb() = default;
  // One colour for line and fill, one pixel wide.
  static constexpr MatSymb ofColor(uint32_t color);
  // Whether the words that define a symbology are equal; the others follow from them.
  bool operator==(const MatSymb&) const;
};

constexpr MatSymb RDMatSymb::ofColor(uint32_t color) {
  MatSymb s;
  s.lineColor = s.fillColor = color;
  s.flags = color > 0xFFFFFF ? symb::LineTransparent | symb::FillTransparent : 0;
  for (int i = 0; i < 4; ++i) s.lineRgba[i] = s.fillRgba[i] = float(color >> 8 * i & 255) / 255;
  s.width = 1;
  return s;
}

// Stands for no override, and for indices without a table.
extern const MatSymb defaultMatSymb;
// Of the boxes that occlusion queries paint.
extern const MatSymb occlusionMatSymb;
// Takes its looks from the list it is drawn in.
extern const MatSymb emptyMatSymb;

// The shared record that equals the given one, its derived words filled in. Any thread may call it.
const MatSymb* internMatSymb(const MatSymb& record);
// The handle of a symbology that the host gives; null for one from before all definitions were deleted.
const MatSymb* liveMatSymb(const MatSymb* handle);
// The base with what `mode` (merge bits) names taken from the override. Null stands for nothing to merge.
const MatSymb* mergeMatSymb(const MatSymb* base, const MatSymb* override, uint32_t mode);
// The symbology with its colour indices looked up in the table; defaultMatSymb without one.
const MatSymb* makeOverrideMatSymb(const MatSymb* symbology, const ColorTable* table);

// What a host's definition gives; the forms of it leave out different parts.
struct SymbologyArgs {
  enum Form { Full, Blank, Wireframe } form = Full;
  uint32_t lineColor = 0, fillColor = 0;
  int32_t lineIndex = -1, fillIndex = -1;  // negative: the colour is no index
  int32_t width = 1;
  uint32_t style = 0;
  double worldWidth1 = 0, worldWidth2 = 0;
  bool worldOption = false;
  GradientFill* gradient = nullptr;
  uint32_t extended = 0, material = 0;
  bool lineTakesFill = false;  // an invisible line is drawn in the colour of a visible fill
};
const MatSymb* defineSymbology(const SymbologyArgs& args);

void forEachSymbology(FunctionRef<void(const MatSymb&)> visit);
// Forgets all symbologies but the static ones.
void deleteSymbologies();
// When merges and colour tables have made many more than were in use last, forgets those that are not. `visitUsed`
// calls what it is given with each one that somebody holds, or null.
void trimSymbologies(FunctionRef<void(FunctionRef<void(const MatSymb*)>)> visitUsed);
// Forgets everything that the host defined, once no view and no cache is left.
void deleteAllDefinitions();
